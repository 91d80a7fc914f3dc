import { CHIP_CHARACTER, type MarkerOf, readNodes } from "./box-text.ts";

/** The type under which text with chips goes from box to box. Everybody else gets it as plain text. */
export const CARRIED_TEXT = "application/x-lumavane-text";

const PART = `([^${CHIP_CHARACTER}]*)${CHIP_CHARACTER}`;
const CHIPS = new RegExp(`${CHIP_CHARACTER}${PART}${PART}`, "g");

/** The nodes as text in which each chip has its marker and its name. */
export const packText = (nodes: Node, markerOf: MarkerOf, nameOf: (chip: HTMLElement) => string): string =>
  readNodes(nodes, (element) => {
    const marker = markerOf(element);
    return marker === undefined ? undefined : ["", marker, nameOf(element), ""].join(CHIP_CHARACTER);
  });

/** The same text with markers for the chips that a box knows, and names for the others. */
export const unpackText = (packed: string, isKnown: (marker: string, name: string) => boolean): string =>
  packed.replace(CHIPS, (_, marker: string, name: string) => (isKnown(marker, name) ? marker : name));
