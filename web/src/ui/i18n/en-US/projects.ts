/*
 * Holds the English wording for managing projects, and for the cases in which their data cannot be
 * saved or read. The latter tell the user what was kept, what may be lost and what to do.
 */
import type { Texts } from "../texts.ts";
import type { projects as zh } from "../zh-CN/projects.ts";

/**
 * The texts under `saving` are not interchangeable. `failed` concerns writing and `unreadable`
 * reading, both while retrying; `locked` asks for access rights and a restart; `restored` and
 * `aside` both report a recovery from a backup, but only `aside` says where the old database is.
 * Under `files`, each text ends with the path of a list that is left untouched, so `path` has to
 * be passed for all three. `moveToCategory` reads "Move to project" despite its key.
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
  saving: {
    failed: "Your latest changes aren't saved yet. Retrying… Check your disk space and keep this window open.",
    unreadable: "Your projects can't be read right now. Retrying… Until that works, new changes aren't saved.",
    locked:
      "The project database can't be read, and your user account may not change its folder, so your work can't be restored yet. A backup is there. Give yourself write access to this folder and everything in it, then restart the app: {{path}}",
    damaged: "Some project data is damaged and can't be read. The original was set aside and won't be overwritten.",
    restored:
      "The project database was damaged, so your projects were restored from a backup. Changes from the last minute before that may be missing.",
    aside:
      "The project database can't be read, so your work was restored from a backup. Changes from the last minute may be missing. The old database is kept in {{path}}",
  },
  files: {
    damaged: "This project's files can't be shown, because their list is damaged. It won't be overwritten: {{path}}",
    unsupported:
      "This project's files can't be shown, because their list is from another version of the app. It won't be overwritten: {{path}}",
    ofOtherProject:
      "This project's files can't be shown, because their list belongs to another project. It won't be overwritten: {{path}}",
  },
  detail: { subtitle: "Canvases in this project" },
};
