import type { NodeMetadata } from "../../types/canvas.ts";

export interface ImageSettingsDialogProps {
  title: string;
  hint: string;
  /** What the settings begin with; what is missing is as in the user's settings. */
  settings: NodeMetadata;
  promptPreview?: string;
  /** Makes one picture, whatever the settings say of their number. */
  isSingle?: boolean;
  /** Gets all settings that were shown. */
  onConfirm(settings: NodeMetadata): void;
  onClose(): void;
}

/** How pictures are to be made, asked before they are paid for. */
export function ImageSettingsDialog(_props: ImageSettingsDialogProps) {
  return null;
}
