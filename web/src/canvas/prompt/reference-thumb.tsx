/*
 * Draws one small square tile for a canvas node, with a larger preview on hover and a corner
 * button that calls back to take it out. The node is looked up by its id, then one hook settles
 * which kind and url stand for it. Tile and preview both work from that same pair. Where the url
 * is empty or the kind has no element to show it, the tile falls back to an icon and the preview
 * to text.
 */
import { File, X } from "lucide-react";
import { HoverCard } from "radix-ui";
import { nodeImageUrl, referenceKindOf, referenceTextOf } from "../../project/graph/references.ts";
import { storedModel3dViews } from "../../project/media/model3d-views.ts";
import { keptRef } from "../../project/media/project-assets.ts";
import { useAssetUrl } from "../../project/media/use-asset-url.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { Z_LAYERS } from "../../ui/controls/layers.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { useNode } from "../open/canvas-context.ts";
import { useCover } from "../open/view/use-cover.ts";
import { KIND_ICONS } from "./kind-icons.ts";

/**
 * Milliseconds, for opening and closing alike. The wait before closing lets the pointer cross the
 * gap to the card, where media controls and selectable text can be reached.
 */
const HOVER_DELAY = 150;

interface Shown {
  /**
   * Undefined when the node has no kind to tell; the tile then takes the plain file icon.
   */
  kind: keyof typeof KIND_ICONS | undefined;
  /**
   * May be empty, so tile and preview test it before they hand it to a media element.
   */
  url: string;
}

function useShown(node: CanvasNode): Shown {
  const { type, metadata } = node;
  // For these three the node type is itself the kind; for other nodes referenceKindOf decides. If
  // that says "image" and there is a url, a node of another type is drawn as a picture too.
  const isMedium = type === "image" || type === "video" || type === "audio";
  // A model that isn't shown at the moment has no picture at hand, but the one that was stored.
  const [view] = storedModel3dViews(node);
  // The node's own assetRef comes first, and only without one does the first stored view count.
  // With no stored views, view is undefined and keptRef isn't called.
  const { url } = useAssetUrl(metadata.assetRef ?? (view && keptRef(view)), nodeImageUrl(node) ?? "");
  return { kind: isMedium ? type : referenceKindOf(node), url };
}

/** A photograph itself would hold the whole page while it is drawn this small. */
function SmallPicture({ title, url }: { title: string; url: string }) {
  const cover = useCover({ kind: "image", url });
  // Nothing is drawn until there is a cover. The tile doesn't jump meanwhile, because its size
  // comes from the box around it.
  return cover && <img src={cover} alt={title} draggable={false} className="size-full object-cover" />;
}

interface ThumbProps {
  /** How many pictures of it go out. */
  pictures: number;
  /**
   * The tile doesn't know which connection it stands for, so the caller has to bind that in here.
   */
  onDisconnect: () => void;
}

/** One reference of a node: what it is, whole when the pointer rests on it, and the way to take it out. */
export function ReferenceThumb({ nodeId, ...props }: ThumbProps & { nodeId: string }) {
  const node = useNode(nodeId);
  // The node may be gone while its id is still listed, and then there is no tile. The lookup
  // stands apart from Thumb so that the hooks there can count on a node; they couldn't follow an
  // early return.
  return node ? <Thumb node={node} {...props} /> : null;
}

function Thumb({ node, pictures, onDisconnect }: ThumbProps & { node: CanvasNode }) {
  const { t } = useTranslation();
  const shown = useShown(node);
  const { kind, url } = shown;
  const Icon = kind ? KIND_ICONS[kind] : File;
  return (
    <HoverCard.Root openDelay={HOVER_DELAY} closeDelay={HOVER_DELAY}>
      <HoverCard.Trigger asChild>
        <div className="group relative size-12 shrink-0" data-reference-thumb={node.id}>
          <div className="flex size-full items-center justify-center overflow-hidden rounded-xl border border-(--canvas-border) bg-item-hover">
            {url && kind === "image" ? (
              <SmallPicture title={node.title} url={url} />
            ) : url && kind === "video" ? (
              <video src={url} muted preload="metadata" className="size-full object-cover" />
            ) : (
              <Icon className="size-5 opacity-60" aria-label={node.title} />
            )}
            {pictures > 1 && (
              <span className="absolute inset-x-px bottom-px rounded-b-[11px] bg-black/60 text-center text-[10px] text-white leading-4">
                {t("canvas.references.imageCount", { count: pictures })}
              </span>
            )}
          </div>
          <button
            type="button"
            aria-label={t("canvas.references.disconnect")}
            title={t("canvas.references.disconnect")}
            className={cn(
              "absolute -top-1 -right-1 flex size-4 items-center justify-center rounded-full bg-foreground text-background opacity-0 transition-opacity after:absolute after:-inset-1 focus-visible:opacity-100 group-hover:opacity-100",
              FOCUS_RING,
            )}
            onClick={onDisconnect}
          >
            <X className="size-3" aria-hidden />
          </button>
        </div>
      </HoverCard.Trigger>
      <HoverCard.Portal>
        <HoverCard.Content
          side="top"
          align="start"
          sideOffset={8}
          collisionPadding={12}
          data-canvas-no-zoom
          className="floats w-72 overflow-hidden rounded-2xl border border-(--canvas-border) bg-(--canvas-surface) p-1.5 text-(--canvas-text) shadow-overlay"
          style={{ zIndex: Z_LAYERS.dropdown }}
        >
          <HoverPreview node={node} {...shown} />
        </HoverCard.Content>
      </HoverCard.Portal>
    </HoverCard.Root>
  );
}

function HoverPreview({ node, kind, url }: Shown & { node: CanvasNode }) {
  const { t } = useTranslation();
  const media = "max-h-52 w-full rounded-xl object-contain";
  // The preview loads the picture itself, not the small cover that the tile uses.
  if (url && kind === "image") return <img src={url} alt={node.title} className={media} />;
  // biome-ignore lint/a11y/useMediaCaption: what users make has no captions.
  if (url && kind === "audio") return <audio src={url} controls className="w-full" />;
  if (url && kind === "video") return <video src={url} controls muted className={media} />;
  const { content, prompt } = node.metadata;
  // The first text that isn't empty wins, as || also passes over empty strings. A text node
  // without reference text but with the content "Hello" shows "Hello"; an image node without a url
  // but with the prompt "a cat" shows "a cat". Content counts for the kind "text" alone, and the
  // title comes last.
  const text = referenceTextOf(node) || (kind === "text" && content) || prompt || node.title;
  return (
    <p className="max-h-52 select-text overflow-y-auto whitespace-pre-wrap break-words px-2 py-1.5 text-[13px] leading-relaxed">
      {text || t("canvas.references.empty")}
    </p>
  );
}
