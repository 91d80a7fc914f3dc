/*
 * Picks an icon for a tool by its name. Prefixes are cut off first, so the same tool gets the same
 * icon whichever server or namespace offers it; unknown names get a wrench.
 */
import {
  CircleHelp,
  FilePen,
  FilePlus,
  FileSearch,
  FileText,
  Folder,
  FolderSearch,
  Frame,
  Gauge,
  Globe,
  Image,
  Images,
  ImageUp,
  type LucideIcon,
  ScrollText,
  Search,
  SquareTerminal,
  Timer,
  Wrench,
} from "lucide-react";

const ICONS: Record<string, LucideIcon> = {
  wait: Timer,
  view_image: Frame,
  read: FileText,
  local_file_read: FileText,
  local_folder_list: Folder,
  ls: Folder,
  imagegen: Image,
  generate_chatgpt_image: Image,
  exec: SquareTerminal,
  exec_command: SquareTerminal,
  bash: SquareTerminal,
  bashExecution: SquareTerminal,
  write: FilePlus,
  apply_patch: FilePen,
  edit: FilePen,
  grep: FileSearch,
  find: FolderSearch,
  search: Search,
  web_search: Globe,
  site_navigate: Globe,
  skill_read: ScrollText,
  ask_user_question: CircleHelp,
  assets_list: Images,
  assets_add: ImageUp,
  generation_get_status: Gauge,
};

export function toolIcon(name: string): LucideIcon {
  // Must come before the split, which would leave only `run`.
  if (/(^|__)web__run$/.test(name)) return Globe;
  // The last part counts: `files__read` and `files.read` both give `read`.
  const own = name.split(/__|\./).at(-1) ?? "";
  if (own.startsWith("canvas_")) return Frame;
  // Asks for own keys only, as a tool named `constructor` would otherwise find what every object
  // inherits.
  return (Object.hasOwn(ICONS, own) ? ICONS[own] : undefined) ?? Wrench;
}
