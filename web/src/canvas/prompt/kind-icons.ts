/*
 * Gives each type of reference its icon; the Record type makes one without an icon fail to
 * compile.
 */
import { AudioLines, FileText, Group, Image, type LucideIcon, Video } from "lucide-react";
import type { ReferenceInput } from "../generation/reference-input.ts";

export const KIND_ICONS: Readonly<Record<ReferenceInput["type"], LucideIcon>> = {
  image: Image,
  video: Video,
  audio: AudioLines,
  text: FileText,
  group: Group,
};
