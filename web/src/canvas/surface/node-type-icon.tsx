import {
  AudioLines,
  Box,
  Clapperboard,
  FileText,
  Group,
  Image,
  type LucideIcon,
  Puzzle,
  SlidersHorizontal,
  Type,
  Video,
} from "lucide-react";
import { getNodeTypeDefinition } from "../../project/model/node-registry.ts";

const ICONS: Readonly<Record<string, LucideIcon>> = {
  text: Type,
  image: Image,
  video: Video,
  audio: AudioLines,
  config: SlidersHorizontal,
  file: FileText,
  group: Group,
  script: Clapperboard,
  "3d": Box,
};

/** The icon that a node type brings, or the canvas's own for it. */
export function NodeTypeIcon({ type, className = "size-4" }: { type: string; className?: string }) {
  const icon = getNodeTypeDefinition(type)?.icon;
  // An emoji without an element of its own would stick to the words beside it.
  if (icon) return typeof icon === "string" ? <span aria-hidden>{icon}</span> : icon;
  const Icon = ICONS[type] ?? Puzzle;
  return <Icon className={className} aria-hidden />;
}
