/*
 * Holds the icon, the label and the chip colours for each group of script entities, in a record
 * that won't compile if a group is left out.
 */
import { type LucideIcon, MapPin, Package, UserRound } from "lucide-react";
import type { ScriptEntityGroup } from "../../types/script.ts";
import type { MessageKey } from "../../ui/i18n/runtime.ts";

/**
 * The label is a key, to be translated where it is shown. Chip classes have to be written out
 * whole, since Tailwind finds them by reading the source.
 */
interface GroupLook {
  icon: LucideIcon;
  label: MessageKey;
  /** The colours of its chips. */
  chip: string;
}

/** How characters, scenes and props are told apart. */
export const ENTITY_GROUPS: Readonly<Record<ScriptEntityGroup, GroupLook>> = {
  character: {
    icon: UserRound,
    label: "canvas.scriptAssets.groupCharacter",
    chip: "bg-sky-500/14 text-sky-700 dark:text-sky-300",
  },
  scene: {
    icon: MapPin,
    label: "canvas.scriptAssets.groupScene",
    chip: "bg-emerald-500/14 text-emerald-700 dark:text-emerald-300",
  },
  item: {
    icon: Package,
    label: "canvas.scriptAssets.groupItem",
    chip: "bg-amber-500/16 text-amber-700 dark:text-amber-300",
  },
};
