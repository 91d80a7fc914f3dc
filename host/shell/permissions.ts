import type { DevtoolsSession } from "./devtools.ts";

/**
 * What a page may ask the browser for. Writing text to the clipboard is missing on purpose: it works without a grant,
 * and any rule for it would block it.
 */
const PERMISSIONS = [
  "accelerometer",
  "background-fetch",
  "background-sync",
  "camera",
  "captured-surface-control",
  "clipboard-read",
  "display-capture",
  "fullscreen",
  "geolocation",
  "gyroscope",
  "idle-detection",
  "keyboard-lock",
  "local-fonts",
  "magnetometer",
  "microphone",
  "midi",
  "nfc",
  "notifications",
  "payment-handler",
  "periodic-background-sync",
  "persistent-storage",
  "pointer-lock",
  "screen-wake-lock",
  "speaker-selection",
  "storage-access",
  "window-management",
];

/** Older and newer browsers know some of these under no name: those can't be asked for there either. */
export async function applyPermissionRule(browser: DevtoolsSession, allow: (name: string) => boolean): Promise<void> {
  await Promise.allSettled(
    PERMISSIONS.map((name) =>
      browser.send("Browser.setPermission", { permission: { name }, setting: allow(name) ? "granted" : "denied" }),
    ),
  );
}
