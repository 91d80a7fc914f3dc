/*
 * Keeps which toolbar entries are shown, and whether with labels, as JSON under one storage key.
 * Loading parses the text and hands it to readQuickToolsSetting, which keeps what it recognises
 * and fills in defaults for the rest. Both the dialog's changes and stored lists go through
 * canonicalToolbarIds, so ids have one order whatever order they were chosen in.
 */
import { type Settings, settings } from "../../../lib/storage/settings.ts";

export const QUICK_TOOLS_STORAGE_KEY = "canvas-image-quick-tools-v7";

/** Stand ahead of the quick tools and take part in the same choice. */
export const FIXED_NODE_TOOLBAR_IDS = ["info", "delete", "saveAsset", "download"] as const;
export const QUICK_TOOL_IDS = [
  "copyPrompt",
  "reversePrompt",
  "replace",
  "resize",
  "maskEdit",
  "crop",
  "split",
  "upscale",
  "superResolve",
  "angle",
  "view",
] as const;
export type QuickToolId = (typeof QUICK_TOOL_IDS)[number];

const HIDDEN_AT_FIRST: readonly string[] = ["resize", "superResolve", "angle"];
const CANONICAL_IDS: readonly string[] = [...FIXED_NODE_TOOLBAR_IDS, ...QUICK_TOOL_IDS];
/**
 * Twelve of the fifteen ids; the three hidden ones can still be ticked.
 */
export const DEFAULT_NODE_TOOLBAR_IDS: readonly string[] = CANONICAL_IDS.filter((id) => !HIDDEN_AT_FIRST.includes(id));

export interface QuickToolsSetting {
  ids: readonly string[];
  showLabels: boolean;
}
const DEFAULT: QuickToolsSetting = { ids: DEFAULT_NODE_TOOLBAR_IDS, showLabels: false };

/**
 * Walks the canonical list and not the input, so unknown values and duplicates fall out: "crop",
 * 7, "info", "crop" becomes "info", "crop".
 */
export const canonicalToolbarIds = (ids: readonly unknown[]): string[] =>
  CANONICAL_IDS.filter((id) => ids.includes(id));

/** Reads what was stored; an older form held the ids alone. */
export function readQuickToolsSetting(value: unknown): QuickToolsSetting {
  if (Array.isArray(value)) return { ids: canonicalToolbarIds(value), showLabels: false };
  if (typeof value !== "object" || value === null) return DEFAULT;
  const { ids, showLabels } = value as { ids?: unknown; showLabels?: unknown };
  // An empty stored list stays empty, since the user may have unticked everything; the defaults
  // stand in just for ids that are no array.
  return {
    ids: Array.isArray(ids) ? canonicalToolbarIds(ids) : DEFAULT_NODE_TOOLBAR_IDS,
    showLabels: showLabels === true,
  };
}

export function loadQuickToolsSetting(storage: Omit<Settings, "kept"> = settings): QuickToolsSetting {
  const text = storage.getItem(QUICK_TOOLS_STORAGE_KEY);
  if (text === null) return DEFAULT;
  try {
    return readQuickToolsSetting(JSON.parse(text));
  } catch {
    // Text that can't be parsed would fail again at every load, so it goes.
    storage.removeItem(QUICK_TOOLS_STORAGE_KEY);
    return DEFAULT;
  }
}

export const saveQuickToolsSetting = (
  { ids, showLabels }: QuickToolsSetting,
  storage: Omit<Settings, "kept"> = settings,
): void => storage.setItem(QUICK_TOOLS_STORAGE_KEY, JSON.stringify({ ids, showLabels }));
