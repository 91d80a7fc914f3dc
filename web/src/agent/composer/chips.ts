/*
 * Builds the DOM nodes that stand for nodes and commands inside the editable text. A prompt is cut
 * into segments, and each becomes plain text or a chip that carries its marker in a data
 * attribute, from which the prompt can be read back.
 */
import type { ComposerReference } from "../../project/graph/references.ts";
import { type ComposerSegment, commandMarker, referenceMarker, segmentComposerValue } from "./composer-value.ts";

const CHIP =
  "mx-0.5 inline-flex max-w-48 select-all items-center gap-1 rounded-md bg-item-active px-1.5 align-bottom text-[0.95em] leading-5";

/**
 * Sets textContent, not HTML, so a label with angle brackets shows as it is written.
 */
const element = (tag: "span" | "img", className: string, text = "") => {
  const made = document.createElement(tag);
  made.className = className;
  made.textContent = text;
  return made;
};

function chip(marker: string, kind: "resource" | "skill", ...content: Node[]): HTMLElement {
  const made = element("span", CHIP);
  // Keeps the caret out of the chip, so its text can't be edited apart from its marker.
  made.contentEditable = "false";
  made.dataset.agentToken = marker;
  made.dataset.agentTokenKind = kind;
  made.append(...content);
  return made;
}

export function referenceChip(reference: ComposerReference): HTMLElement {
  const { nodeId, kind, title, previewUrl } = reference;
  const name = element("span", "truncate", referenceMarker(reference));
  const made = chip(referenceMarker(reference), "resource", name);
  made.dataset.nodeId = nodeId;
  made.title = title;
  if (kind === "image" && previewUrl) {
    const picture = element("img", "size-4 rounded-sm object-cover") as HTMLImageElement;
    picture.src = previewUrl;
    picture.alt = "";
    picture.draggable = false;
    // The name is already in the chip by now, so the picture is put in front of it.
    name.before(picture);
  }
  return made;
}

export const commandChip = (name: string): HTMLElement =>
  chip(commandMarker(name), "skill", element("span", "opacity-50", "/"), element("span", "truncate", name));

/** What a chip stands for in the prompt. */
export const chipMarker = ({ dataset }: HTMLElement): string | undefined => dataset.agentToken;

const drawSegment = (segment: ComposerSegment): string | Node => {
  if (segment.type === "text") return segment.value;
  return segment.type === "reference" ? referenceChip(segment.reference) : commandChip(segment.name);
};

/**
 * Takes the known names first and the prompt later, so one drawer can serve many values.
 */
export const drawComposer =
  (references: readonly ComposerReference[], commands: readonly string[]) =>
  (value: string): (string | Node)[] =>
    segmentComposerValue(value, references, commands).map(drawSegment);
