/*
 * Draws film and sound nodes with the browser's own controls. Both bodies take their address from
 * useShownMedium and decide in the same order: a placeholder without content, the notice for a
 * missing file, then the player.
 */
import { AudioLines, Video } from "lucide-react";
import type { CanvasNode } from "../../../types/canvas.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { MissingFile, useShownMedium } from "./canvas-image.tsx";
import { Face } from "./face.tsx";

export function VideoBody({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const { url, isMissing, onError } = useShownMedium(node.metadata);
  if (!node.metadata.content) return <Face icon={Video}>{t("canvas.node.emptyVideo")}</Face>;
  if (isMissing) return <MissingFile />;
  // While there is no address the attribute is left out, as an empty one would count as a source
  // that fails. A failed address goes back through onError, and the notice replaces the player
  // once the reference is ready.
  return (
    // biome-ignore lint/a11y/useMediaCaption: films made here have no captions.
    <video
      src={url || undefined}
      controls
      playsInline
      preload="metadata"
      onError={onError}
      aria-label={node.title}
      data-canvas-media
      data-canvas-video={node.id}
      className="node-face bg-black object-contain"
    />
  );
}

export function AudioBody({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const { url, isMissing, onError } = useShownMedium(node.metadata);
  // Asked before the missing file, so a node that was never filled isn't reported as having lost
  // something.
  if (!node.metadata.content) return <Face icon={AudioLines}>{t("canvas.node.emptyAudio")}</Face>;
  if (isMissing) return <MissingFile />;
  return (
    <div className="flex size-full flex-col justify-center gap-2.5 p-4">
      <p className="flex items-center gap-2 text-(--node-placeholder) text-xs">
        <AudioLines className="size-4 shrink-0" aria-hidden />
        {t("canvas.node.audio")}
      </p>
      {/* biome-ignore lint/a11y/useMediaCaption: speech made here comes from a text that the user has. */}
      <audio
        src={url || undefined}
        controls
        preload="metadata"
        onError={onError}
        aria-label={node.title}
        data-canvas-media
        className="h-10 w-full"
      />
    </div>
  );
}
