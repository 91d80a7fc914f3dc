/*
 * Builds new project and canvas records with their defaults, and looks projects up by id or
 * category. A new project passes its title and time on to its first canvas, so the two agree from
 * the start. Categories go through one normalising step wherever they are compared, and times are
 * kept as text that can be sorted.
 */
import { randomId } from "../../lib/ids.ts";
import type { Canvas, Project } from "../../types/canvas.ts";

/** Holds the canvases that were started from the home page; lists of projects leave it out. */
export const HOME_PROJECT_ID = "lumavane-home";

export const DEFAULT_CATEGORY = "uncategorized";
/**
 * Trims a string; a blank one or any other type gives the default, so " film " becomes "film"
 * while "  " and 5 become "uncategorized".
 */
export const normalizeCategory = (value: unknown): string =>
  (typeof value === "string" && value.trim()) || DEFAULT_CATEGORY;

export const PROJECT_ICON_IDS = [
  "folder",
  "image",
  "video",
  "music",
  "pen",
  "sparkles",
  "film",
  "palette",
  "book",
  "star",
  "briefcase",
  "globe",
  "camera",
  "layers",
  "rocket",
  "bot",
] as const;
export const PROJECT_COLORS = [
  "#6366f1",
  "#8b5cf6",
  "#0ea5e9",
  "#10b981",
  "#f59e0b",
  "#ef4444",
  "#ec4899",
  "#14b8a6",
  "#f97316",
  "#a855f7",
] as const;
export const DEFAULT_PROJECT_ICON = "folder";
export const DEFAULT_PROJECT_COLOR = PROJECT_COLORS[0];

export interface ProjectAppearance {
  icon?: string;
  color?: string;
}

/**
 * Always UTC and of fixed width for present-day dates, which is why compareByUpdatedAt can order
 * these times as plain strings.
 */
export const isoNow = (): string => new Date().toISOString();

export const createCanvasRecord = (title: string, time = isoNow()): Canvas => ({
  id: randomId(),
  title,
  createdAt: time,
  updatedAt: time,
  nodes: [],
  connections: [],
  chatSessions: [],
  activeChatId: null,
  backgroundMode: "lines",
  showImageInfo: false,
  viewport: { x: 0, y: 0, k: 1 },
});

/**
 * An empty icon or colour counts as missing, since `||` and not `??` picks the default.
 */
export const createProjectRecord = (
  title: string,
  time = isoNow(),
  { icon, color }: ProjectAppearance = {},
): Project => ({
  id: randomId(),
  title,
  category: DEFAULT_CATEGORY,
  icon: icon || DEFAULT_PROJECT_ICON,
  color: color || DEFAULT_PROJECT_COLOR,
  createdAt: time,
  updatedAt: time,
  canvases: [createCanvasRecord(title, time)],
});

export const findProjectById = (projects: readonly Project[], id: string): Project | null =>
  projects.find((project) => project.id === id) ?? null;

export function filterProjectsByCategory(projects: readonly Project[], category: unknown): Project[] {
  // Both sides are normalised, so asking for undefined or a blank category finds the projects that
  // have none.
  const wanted = normalizeCategory(category);
  return projects.filter((project) => normalizeCategory(project.category) === wanted);
}

/** Newest first. */
export const compareByUpdatedAt = (a: { updatedAt: string }, b: { updatedAt: string }): number =>
  a.updatedAt === b.updatedAt ? 0 : a.updatedAt < b.updatedAt ? 1 : -1;
