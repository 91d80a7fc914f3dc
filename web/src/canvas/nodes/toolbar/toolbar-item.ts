import type { LucideIcon } from "lucide-react";
import type { MessageKey } from "../../../ui/i18n/runtime.ts";

export interface ToolbarItem {
  id: string;
  /** The tooltip. */
  title: MessageKey;
  label: MessageKey;
  icon: LucideIcon;
  active?: boolean;
  danger?: boolean;
  /** A double click does it once, not twice. */
  once?: true;
  onClick(): void;
}
