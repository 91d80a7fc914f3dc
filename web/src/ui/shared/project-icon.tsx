/*
 * Finds the icon for a project by its name and draws it on a rounded square tinted in the
 * project's colour. ProjectIcon takes its glyph from projectIconComponent, which gives a folder
 * for names that the table doesn't have.
 */
import {
  BookOpen,
  Bot,
  Briefcase,
  Camera,
  Film,
  Folder,
  Globe,
  Image,
  Layers,
  type LucideIcon,
  Music,
  Palette,
  PenLine,
  Rocket,
  Sparkles,
  Star,
  Video,
} from "lucide-react";
import { cn } from "../controls/cn.ts";

export const PROJECT_ICONS: Readonly<Record<string, LucideIcon>> = {
  folder: Folder,
  image: Image,
  video: Video,
  music: Music,
  pen: PenLine,
  sparkles: Sparkles,
  film: Film,
  palette: Palette,
  book: BookOpen,
  star: Star,
  briefcase: Briefcase,
  globe: Globe,
  camera: Camera,
  layers: Layers,
  rocket: Rocket,
  bot: Bot,
};

/**
 * Without hasOwn a name such as "constructor" would find a function that every object inherits,
 * and React would get that instead of an icon.
 */
export const projectIconComponent = (name: string): LucideIcon =>
  (Object.hasOwn(PROJECT_ICONS, name) && PROJECT_ICONS[name]) || Folder;

export function ProjectIcon({
  icon,
  color,
  size = 22,
  className,
}: {
  icon: string;
  /** "#" and six hexadecimal digits. */
  color: string;
  size?: number;
  className?: string;
}) {
  const Glyph = projectIconComponent(icon);
  // The two digits added to the colour are its opacity: "#336699" becomes "#3366991f", about 12
  // percent. At the default size of 22 the glyph measures 14.
  return (
    <span
      data-slot="project-icon"
      className={cn("inline-flex shrink-0 items-center justify-center", className)}
      style={{ width: size, height: size, borderRadius: size * 0.28, color, backgroundColor: `${color}1f` }}
    >
      <Glyph size={Math.round(size * 0.62)} aria-hidden />
    </span>
  );
}
