/*
 * Edits one kind of sound of a shot: the words for it in an input, and optionally an audio file.
 * The two are separate fields of the shot and change independently. A file is either picked from
 * the audio nodes of the canvas or uploaded, and both ways end in the same function, which patches
 * the shot, closes the list and returns the focus to the input. An upload is stored first, so the
 * shot is patched with what the storage returned, and a failure leaves it unchanged.
 */
import { Check, Music, Plus, Upload } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { chooseFiles } from "../../canvas/open/actions/choose-files.ts";
import { useCanvas } from "../../canvas/open/canvas-context.ts";
import { assetTarget } from "../../canvas/open/gestures/asset-target.ts";
import { SOUND_SLOTS, type SoundSlot } from "../../canvas/script/shot-sounds.ts";
import { composed } from "../../lib/composed.ts";
import { storeCanvasMedia } from "../../project/media/project-assets.ts";
import type { ScriptShot, ShotAudioRef } from "../../types/script.ts";
import { AnchoredPopover } from "../../ui/controls/anchored-popover.tsx";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Input } from "../../ui/controls/input.tsx";
import { Z_LAYERS } from "../../ui/controls/layers.ts";
import { walkRows } from "../../ui/controls/walk-rows.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { AudioChip } from "../sounds/audio-chip.tsx";
import { useStudio } from "../studio-context.ts";
import { editShot } from "./edit-shots.ts";

/** The sounds that stand on the canvas, as a shot keeps them. */
function useCanvasSounds(): () => ShotAudioRef[] {
  // The function returned reads the nodes when it is called and doesn't subscribe to them. A node
  // added while the list is open appears at its next render.
  const { board } = useCanvas();
  return () =>
    board.getState().nodes.flatMap(({ id, type, title, metadata: { storageKey, assetRef, mimeType, durationMs } }) => {
      // Other nodes, and audio nodes that have no stored file yet, give an empty array, which
      // flatMap drops.
      if (type !== "audio" || !(storageKey || assetRef)) return [];
      // The node id is kept with the sound, so that the list can mark it as chosen later.
      return [{ name: title, storageKey, assetRef, mimeType, durationMs, audioNodeId: id }];
    });
}

interface SoundListProps {
  /**
   * The node id of the sound the shot has. It is undefined without a sound and for an uploaded
   * one, and then no row is marked.
   */
  chosen: string | undefined;
  isUploading: boolean;
  onChoose(sound: ShotAudioRef): void;
  onUpload(): void;
}

function SoundList({ chosen, isUploading, onChoose, onUpload }: SoundListProps) {
  const { t } = useTranslation();
  // Called at once, so the sounds are read anew on each render of the list.
  const sounds = useCanvasSounds()();
  const list = useRef<HTMLDivElement>(null);
  // It lies at the end of the page, where Tab would hardly come to.
  useEffect(() => {
    // The upload button comes last in this order, so it gets the focus when the canvas has no
    // sounds. Otherwise the chosen row gets it, or the first one. preventScroll keeps the page
    // from jumping to the popover.
    const rows = [...(list.current?.querySelectorAll("button") ?? [])];
    (rows.find((row) => row.ariaPressed === "true") ?? rows[0])?.focus({ preventScroll: true });
  }, []);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons have the focus
    <div ref={list} className="grid gap-1" onKeyDown={walkRows}>
      {sounds.length === 0 && (
        <p className="px-2 py-3 text-center text-xs">
          <span className="block font-medium">{t("canvas.scriptStudio.audioPickerEmpty")}</span>
          <span className="text-muted-foreground">{t("canvas.scriptStudio.audioPickerEmptyHint")}</span>
        </p>
      )}
      <div className="max-h-50 overflow-y-auto">
        {sounds.map((sound) => (
          <button
            key={sound.audioNodeId}
            type="button"
            data-row
            aria-pressed={sound.audioNodeId === chosen}
            className={cn(
              "flex w-full items-center gap-2 rounded-lg px-2 py-1.5 text-left text-[13px] ring-inset hover:bg-item-hover",
              FOCUS_RING,
            )}
            onClick={() => onChoose(sound)}
          >
            <Music className="size-3.5 shrink-0 text-muted-foreground" aria-hidden />
            <span className="min-w-0 flex-1 truncate">{sound.name}</span>
            {sound.audioNodeId === chosen && <Check className="size-3.5 shrink-0" aria-hidden />}
          </button>
        ))}
      </div>
      <Button data-row variant="secondary" size="sm" loading={isUploading} onClick={onUpload}>
        {!isUploading && <Upload aria-hidden />}
        {t(isUploading ? "canvas.scriptStudio.audioUploading" : "canvas.scriptStudio.audioUpload")}
      </Button>
    </div>
  );
}

/** What is heard in a shot: in words, and as a file when there is one. */
export function SoundField({ shot, slot, label }: { shot: ScriptShot; slot: SoundSlot; label: string }) {
  const { t } = useTranslation();
  const { projectId, canvasId } = useCanvas();
  const { host, nodeId, update } = useStudio();
  const anchor = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [isUploading, setUploading] = useState(false);
  const { shotId } = shot;
  // The slot itself names the field with the words, and this names the field with the file.
  const kept = SOUND_SLOTS[slot];
  const sound = shot[kept];

  // Sets the file, or removes it when given undefined, because editShot deletes fields patched
  // with undefined. Unlike typing in the input, it passes no key to update.
  const keep = (next: ShotAudioRef | undefined) => {
    update(editShot(shotId, { [kept]: next }));
    setOpen(false);
    // The element that had the focus, a row of the list or the chip's button, may be gone after
    // this change.
    field.current?.focus();
  };
  const upload = async () => {
    const [file] = await chooseFiles("audio/*");
    // Without a file nothing changes, and the list stays open.
    if (!file) return;
    // Set after the choice, so the button doesn't show an upload while the file dialog is open.
    setUploading(true);
    try {
      // Names the script node, the shot and the slot the file is meant for. "as const" keeps the
      // type a literal instead of a plain string.
      const source = { type: "canvas-import", scriptNodeId: nodeId, shotId, role: slot } as const;
      const target = assetTarget({ projectId, canvasId }, source, { name: file.name, mimeType: file.type });
      // This can take a while. The shot id belongs to the render that started the upload, so the
      // file still goes to that shot if another has been selected meanwhile.
      const { storageKey, assetRef, mimeType, durationMs } = await storeCanvasMedia(file, target);
      // Has no audioNodeId, as the file comes from the disk and not from a node.
      keep({ name: composed(file.name), storageKey, assetRef, mimeType, durationMs });
    } catch {
      // The shot keeps the sound it had, since the patch comes after storing.
      host.notify("error", t("canvas.scriptStudio.audioUploadFailed"));
      setOpen(false);
    } finally {
      // Runs after success and failure alike. Without it the button would go on loading after an
      // error.
      setUploading(false);
    }
  };
  // The popover is anchored to the box around the input and its button, so it opens below both.
  // The placeholder that says there is nothing is left out when a file is attached, even if the
  // words are empty.
  return (
    <div className="grid content-start gap-1.5">
      <span className="font-medium text-[13px]">{label}</span>
      <div ref={anchor} className="group relative">
        <Input
          ref={field}
          aria-label={label}
          placeholder={sound ? undefined : t("canvas.scriptStudio.nonePlaceholder")}
          value={shot[slot]}
          className="pr-8"
          onChange={({ target }) => update(editShot(shotId, { [slot]: target.value }), `${shotId}:${slot}`)}
        />
        <IconButton
          icon={Plus}
          size="sm"
          label={t("canvas.scriptStudio.audioAdd")}
          aria-expanded={isOpen}
          className="absolute inset-y-1 right-1 text-muted-foreground"
          onClick={() => setOpen(!isOpen)}
        />
      </div>
      {sound && (
        <div className="flex min-w-0">
          <AudioChip audio={sound} onRemove={() => keep(undefined)} />
        </div>
      )}
      <AnchoredPopover
        open={isOpen}
        anchorRef={anchor}
        placement="bottomLeft"
        width={260}
        padding={8}
        z={Z_LAYERS.dropdown}
        variant="page"
        ariaLabel={t("canvas.scriptStudio.audioAdd")}
        onOpenChange={(open) => {
          setOpen(open);
          // On closing, the focus returns to the input. On opening it is left to the list, which
          // takes it when mounted.
          if (!open) field.current?.focus();
        }}
      >
        <SoundList
          chosen={sound?.audioNodeId}
          isUploading={isUploading}
          onChoose={keep}
          onUpload={() => void upload()}
        />
      </AnchoredPopover>
    </div>
  );
}
