import type { AssetCandidate } from "../../generation/library/use-library-references.ts";
import { assetToken, nodeToken } from "../../project/graph/mention-tokens.ts";
import type { ComposerReference } from "../../project/graph/references.ts";
import { resolveCanvasAssetUrl } from "../../project/media/project-assets.ts";
import type { AssetRef } from "../../types/media.ts";
import { cn } from "../../ui/controls/cn.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import type { ReferenceInput } from "../generation/reference-input.ts";
import { coverOf } from "../open/view/covers.ts";

const CHIP = "mx-0.5 inline-flex items-center align-middle select-all cursor-default";
const TEXT_CHIP = "h-6 rounded-md border border-(--canvas-border) bg-item-hover px-1.5 text-xs";

const element = (tag: "span" | "img", className: string, text = "") => {
  const made = document.createElement(tag);
  made.className = className;
  made.textContent = text;
  return made;
};

function chip(className: string, tooltip: string, ...content: Node[]): HTMLElement {
  const made = element("span", cn(CHIP, className));
  made.contentEditable = "false";
  made.title = tooltip;
  made.append(...content);
  return made;
}

function thumbnail(url: string, alt: string, className = "size-6 rounded-md"): HTMLElement {
  const image = element("img", cn("shrink-0 cursor-zoom-in object-cover", className)) as HTMLImageElement;
  if (url) image.src = url;
  image.alt = alt;
  image.draggable = false;
  return image;
}

const textChip = (text: string, tooltip: string, className = "") =>
  chip(cn(TEXT_CHIP, "max-w-40", className), tooltip, element("span", "truncate", text));

/** A reference by its label, as in "Image 1". */
export function referenceLabelChip({ kind, label, title, text, previewUrl }: ComposerReference): HTMLElement {
  const made =
    kind === "image" && previewUrl
      ? chip("", title, thumbnail(previewUrl, title))
      : textChip(kind === "text" ? text || title : label, text || title);
  made.dataset.refLabel = label;
  return made;
}

export const inputPreviewUrl = (input: ReferenceInput): string | undefined =>
  input.type === "image" ? input.images.map(({ dataUrl, url }) => dataUrl || url).find(Boolean) : undefined;

/** A node that a configuration node takes in. */
export function referenceNodeChip(input: ReferenceInput): HTMLElement {
  const { nodeId, title } = input;
  const url = inputPreviewUrl(input);
  const text = input.type === "text" ? input.text : "";
  const count = input.type === "image" ? input.images.length : 0;
  const made = url
    ? chip(
        "gap-0.5 text-xs",
        count > 1 ? `${title} ×${count}` : title,
        thumbnail(url, title),
        ...(count > 1 ? [element("span", "pr-0.5", String(count))] : []),
      )
    : textChip(text || title, text || title, "h-7");
  made.dataset.referenceNodeId = nodeId;
  return made;
}

/** The files of pictures that are shown by a small copy. */
const wholeFiles = new WeakMap<HTMLImageElement, AssetRef>();

/** The address of a chip's picture as it is when it is looked at. */
export async function wholePicture(image: HTMLImageElement): Promise<string> {
  return resolveCanvasAssetUrl(wholeFiles.get(image), image.src);
}

/** What stands for the asset: its picture comes when it is read, and a film or a lost file has none. */
function assetThumbnail({ title, coverUrl, kind, assetRef }: AssetCandidate): HTMLElement[] {
  const look = "size-5 rounded";
  if (coverUrl) return [thumbnail(coverUrl, title, look)];
  if (!assetRef) return [];
  const made = thumbnail("", "", cn(look, "bg-item-hover")) as HTMLImageElement;
  if (kind === "image") wholeFiles.set(made, assetRef);
  void coverOf({ kind, assetRef }).then((url) => {
    if (url) made.src = url;
    else made.remove();
  });
  return [made];
}

/** An asset of the library; one that has left it keeps its place. */
export function assetMentionChip(assetId: string, asset: AssetCandidate | undefined): HTMLElement {
  const unknown = translate("canvas.composer.assetUnknown");
  const made = asset
    ? chip(
        cn(TEXT_CHIP, "max-w-44 gap-1 pl-0.5"),
        asset.title,
        ...assetThumbnail(asset),
        element("span", "shrink-0 text-(--canvas-muted)", translate(`canvas.composer.assetTag.${asset.kind}`)),
        element("span", "truncate", asset.title),
      )
    : textChip(unknown, unknown, "border-dashed opacity-70");
  made.dataset.assetId = assetId;
  return made;
}

/** How a chip of a prompt reads outside of the program. */
export const promptNameOf = ({ dataset, title }: HTMLElement): string => dataset.refLabel ?? title;

/** What a chip of a prompt stands for in its text. */
export function promptMarkerOf({ dataset }: HTMLElement): string | undefined {
  if (dataset.referenceNodeId) return nodeToken(dataset.referenceNodeId);
  return dataset.assetId ? assetToken(dataset.assetId) : dataset.refLabel;
}
