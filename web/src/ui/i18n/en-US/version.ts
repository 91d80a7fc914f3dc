/*
 * Holds the English wording for the app's version, its release notes and its updates, both the
 * optional ones and those that are required to go on.
 */
import type { Texts } from "../texts.ts";
import type { version as zh } from "../zh-CN/version.ts";

/**
 * `forceBody` needs three values: with `local` 1.2.0, `min` 1.4.0 and `latest` 1.6.0 it says that
 * 1.2.0 is below 1.4.0 and asks for 1.6.0. `goDownload` and `downloadLatest` read the same here
 * but are separate keys, so a change to one leaves the other as it is.
 */
export const version: Texts<typeof zh> = {
  viewUpdates: "View updates",
  forceTitle: "Update required",
  forceBody:
    "Version {{local}} is below the minimum supported version {{min}}. Please update to {{latest}} to continue.",
  goDownload: "Download update",
  snooze: "Remind me later",
  newVersionPill: "New version",
  downloadLatest: "Download update",
  notesLabel: "Release notes",
  title: "Release updates",
  currentVersion: "Current version",
  latestVersion: "Latest version",
  checking: "Checking...",
  checkUpdates: "Check for updates",
  unreleased: "Unreleased",
  latest: "Latest",
  current: "Current",
  readFailed: "Failed to read version information",
  changelogFailed: "Failed to load the changelog",
  updated: "Latest version information loaded",
  updateFailed: "Failed to load the latest version information",
  types: { added: "Added", fixed: "Fixed", changed: "Changed", optimized: "Optimized", docs: "Docs" },
};
