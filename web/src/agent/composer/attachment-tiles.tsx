/*
 * Shows one tile for each attachment, pictures as a preview and other kinds as an icon with the
 * name. Beside the drawing, an effect measures each new picture and has the owner remove those
 * that fail. The attachments stay the owner's, so a refused tile goes only when the owner passes a
 * shorter list.
 */
import { Box, File as FileIcon, Video, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { measureImage } from "../../canvas/images/image-work.ts";
import { tellNotShown } from "../../canvas/images/not-shown.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { PromptAttachment } from "../state/panel-store.ts";

/** Takes pictures away that can't be used, and tells of those that came together at once. */
function useRefusal(attachments: readonly PromptAttachment[], onRemove?: (id: string) => void): void {
  // Keyed by the file itself, so a picture isn't measured again each time the list changes. Being
  // weak, the set doesn't keep removed files in memory.
  const seen = useRef(new WeakSet<Blob>());
  // Measuring can outlast several renders; the ref lets it call the newest callback without making
  // the effect depend on it.
  const remove = useRef(onRemove);
  remove.current = onRemove;
  useEffect(() => {
    const fresh = attachments.filter(({ kind, file }) => kind === "image" && !seen.current.has(file));
    // Marked before the measuring starts, so a list that changes meanwhile doesn't start it twice
    // for the same file.
    for (const { file } of fresh) seen.current.add(file);
    const look = async () => {
      const refused: string[] = [];
      // Not all at once: a photo takes up to two hundred megabytes until it is measured.
      for (const { id, name, file } of fresh) {
        // A failure is caught for each picture, so the loop goes on: if the second of three fails,
        // it is removed at once and the third is still measured.
        await measureImage(file).catch(() => {
          remove.current?.(id);
          refused.push(name);
        });
      }
      // After the loop, so that several refused pictures make one message.
      tellNotShown(refused);
    };
    void look();
  }, [attachments]);
}

/** The files that go along with a prompt. */
export function AttachmentTiles({
  attachments,
  onRemove,
}: {
  attachments: readonly PromptAttachment[];
  onRemove?: (id: string) => void;
}) {
  useRefusal(attachments, onRemove);
  return (
    <ul className="flex gap-2 overflow-x-auto px-1 pt-1 pb-2">
      {attachments.map((attachment) => (
        <Tile key={attachment.id} attachment={attachment} onRemove={onRemove && (() => onRemove(attachment.id))} />
      ))}
    </ul>
  );
}

function Tile({ attachment: { name, kind, file }, onRemove }: { attachment: PromptAttachment; onRemove?: () => void }) {
  const { t } = useTranslation();
  const url = useObjectUrl(kind === "image" ? file : undefined);
  // Audio, text and documents share the plain file icon.
  const Icon = kind === "video" ? Video : kind === "glb" ? Box : FileIcon;
  return (
    <li title={name} className="group relative shrink-0">
      <div className="flex size-14 flex-col items-center justify-center gap-1 overflow-hidden rounded-xl border border-border bg-item-hover text-muted-foreground">
        {url ? (
          <img src={url} alt={name} draggable={false} className="size-full object-cover" />
        ) : (
          <>
            <Icon className="size-4.5" aria-hidden />
            <span className="w-full truncate px-1 text-center text-[10px]">{name}</span>
          </>
        )}
      </div>
      {onRemove && (
        <button
          type="button"
          aria-label={t("agent.composer.removeAttachment")}
          onClick={onRemove}
          className={`-top-1 -right-1 absolute flex size-4.5 items-center justify-center rounded-full bg-foreground text-background opacity-0 focus-visible:opacity-100 group-hover:opacity-100 ${FOCUS_RING}`}
        >
          <X className="size-3" aria-hidden />
        </button>
      )}
    </li>
  );
}

function useObjectUrl(file: Blob | undefined): string {
  const [url, setUrl] = useState("");
  useEffect(() => {
    if (!file) return;
    const made = URL.createObjectURL(file);
    setUrl(made);
    // Runs when the file changes or the tile goes; without it the browser would hold the file's
    // data until the page is left.
    return () => URL.revokeObjectURL(made);
  }, [file]);
  return url;
}
