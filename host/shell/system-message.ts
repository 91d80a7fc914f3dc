import { execFile } from "node:child_process";
import { promisify } from "node:util";

type Command = [command: string, ...args: string[]];

const TOOLS: Partial<Record<NodeJS.Platform, (title: string, text: string) => Command[]>> = {
  linux: (title, text) => [
    ["zenity", "--error", "--no-markup", `--title=${title}`, `--text=${text}`],
    ["kdialog", "--title", title, "--error", text],
  ],
  darwin: (title, text) => [
    [
      "osascript",
      ...["on run argv", "display alert (item 1 of argv) message (item 2 of argv) as critical", "end run"].flatMap(
        (line) => ["-e", line],
      ),
      title,
      text,
    ],
  ],
  // The words go by the environment: in the command they would be part of its script.
  win32: () => [
    [
      "powershell",
      "-NoProfile",
      "-Command",
      "Add-Type -AssemblyName System.Windows.Forms; $owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }; [System.Windows.Forms.MessageBox]::Show($owner, $env:LUMAVANE_TEXT, $env:LUMAVANE_TITLE, 'OK', 'Error')",
    ],
  ],
};

/** Tells something in a window of the system's own, for when the browser shows none. */
export async function showSystemMessage(title: string, text: string, platform = process.platform): Promise<void> {
  const env = { ...process.env, LUMAVANE_TITLE: title, LUMAVANE_TEXT: text };
  for (const [command, ...args] of TOOLS[platform]?.(title, text) ?? []) {
    try {
      await promisify(execFile)(command, args, { env, windowsHide: true });
      return;
    } catch (error) {
      // Some end with a code of their own when they are closed; only a tool that isn't there leaves it to the next.
      if ((error as { code?: unknown }).code !== "ENOENT") return;
    }
  }
}
