/*
 * Holds the en-US wording for the project list, the project settings and the creation form, in the
 * shape that the zh-CN table sets.
 */
import type { Texts } from "../texts.ts";
import type { projects as zh } from "../zh-CN/projects.ts";

/**
 * Go by the text and not by the key: moveToCategory reads "Move to project". The detail group is
 * nested, so its subtitle doesn't clash with the one above.
 */
export const projects: Texts<typeof zh> = {
  title: "Projects",
  subtitle: "Manage all your canvases",
  emptyTitle: "No projects yet",
  emptyDescription: "Start a new canvas from the composer.",
  moveToCategory: "Move to project",
  notFound: "Project not found",
  more: "More project actions",
  settings: "Project settings",
  settingsTabAppearance: "Appearance",
  delete: "Delete project",
  create: "New project",
  namePlaceholder: "Project name",
  iconLabel: "Icon",
  colorLabel: "Color",
  confirm: "Create",
  detail: { subtitle: "Canvases in this project" },
};
