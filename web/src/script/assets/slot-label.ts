import type { EntityRefSlot } from "../../types/script.ts";
import type { MessageKey } from "../../ui/i18n/runtime.ts";

const KNOWN: Readonly<Record<string, MessageKey>> = {
  sheet: "canvas.scriptAssets.slotLabelSheet",
  portrait: "canvas.scriptAssets.slotLabelPortrait",
};

/** Slots that every character has are named in the user's language, any other as it was called. */
export const slotLabel = ({ label }: EntityRefSlot, t: (key: MessageKey) => string): string =>
  KNOWN[label] ? t(KNOWN[label]) : label;
