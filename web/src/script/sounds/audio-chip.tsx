/*
 * Shows one sound of a shot as a small pill that plays or pauses on a click and, when the caller
 * passes a handler, can be removed. A click turns the stored reference into an address and hands
 * it to the shared player. Whether the chip counts as playing is read back from that player's
 * store by comparing addresses, so a chip falls back to Play by itself once another sound starts
 * or its own ends.
 */
import { CircleAlert, Pause, Play, X } from "lucide-react";
import { useEffect, useState } from "react";
import { resolveCanvasAssetUrl } from "../../project/media/project-assets.ts";
import type { ShotAudioRef } from "../../types/script.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { playSound, stopSound, usePlayingSound } from "./shared-player.ts";

function clock(ms: number): string {
  // Rounded before it is split, so that seconds never show as 60: 119600 ms become 120 and then
  // "2:00".
  const seconds = Math.round(ms / 1000);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

/** A sound of a shot that can be heard. Only one plays at a time. */
export function AudioChip({ audio, onRemove }: { audio: ShotAudioRef; onRemove?: () => void }) {
  const { t } = useTranslation();
  const { name, assetRef, storageKey, durationMs } = audio;
  const [url, setUrl] = useState("");
  const [isBroken, setBroken] = useState(false);
  const isPlaying = usePlayingSound((state) => url !== "" && state.url === url);
  // Nobody can stop a sound whose chip is gone.
  useEffect(() => () => stopSound(url), [url]);

  const toggle = async () => {
    if (isPlaying) {
      // The shared player drops its element here, so the next click starts from the beginning.
      stopSound(url);
      return;
    }
    // A full reference wins; a bare storage key is looked up in the browser's database.
    const ref = assetRef ?? (storageKey ? { backend: "indexeddb" as const, storageKey } : undefined);
    const found = await resolveCanvasAssetUrl(ref).catch(() => "");
    setUrl(found);
    const isHeard =
      found !== "" &&
      (await playSound(found).then(
        () => true,
        () => false,
      ));
    // Being displaced by another sound before the start counts as heard, because `playSound`
    // resolves then. A later click that works clears the mark.
    setBroken(!isHeard);
  };
  const Icon = isBroken ? CircleAlert : isPlaying ? Pause : Play;
  const label = isBroken
    ? t("canvas.scriptStudio.audioInvalid")
    : t(isPlaying ? "canvas.scriptStudio.audioPause" : "canvas.scriptStudio.audioPlay", { name });
  return (
    <span className="inline-flex h-7 min-w-0 max-w-full items-center rounded-lg bg-item-hover text-xs">
      <button
        type="button"
        aria-label={label}
        title={isBroken ? label : name}
        className={cn(
          "flex h-full min-w-0 items-center gap-1.5 rounded-lg px-2 transition-colors hover:bg-item-active",
          isBroken && "text-danger",
          FOCUS_RING,
        )}
        onClick={() => void toggle()}
      >
        <Icon className="size-3.5 shrink-0" aria-hidden />
        <span className="truncate">{name}</span>
        {Boolean(durationMs) && <span className="text-muted-foreground tabular-nums">{clock(durationMs ?? 0)}</span>}
      </button>
      {onRemove && (
        <IconButton icon={X} size="sm" label={t("canvas.scriptStudio.audioRemove", { name })} onClick={onRemove} />
      )}
    </span>
  );
}
