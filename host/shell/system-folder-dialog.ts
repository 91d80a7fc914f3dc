import { execFile } from "node:child_process";
import { promisify } from "node:util";

const run = promisify(execFile);

const TOOLS: Partial<Record<NodeJS.Platform, (home: string) => [command: string, ...args: string[]][]>> = {
  linux: (home) => [
    ["zenity", "--file-selection", "--directory", `--filename=${home}/`],
    ["kdialog", "--getexistingdirectory", home],
  ],
  darwin: () => [["osascript", "-e", "POSIX path of (choose folder)"]],
  win32: () => [
    [
      "powershell",
      "-NoProfile",
      "-STA",
      "-Command",
      // Without an owner on top it may open behind the window.
      "Add-Type -AssemblyName System.Windows.Forms; $owner = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }; $d = New-Object System.Windows.Forms.FolderBrowserDialog; if ($d.ShowDialog($owner) -eq 'OK') { [Console]::OutputEncoding = [Text.Encoding]::UTF8; $d.SelectedPath }",
    ],
  ],
};

/** The folder that the user chose in the system's own dialog, null when it was cancelled, undefined without a tool. */
export async function pickWithSystemTool(home: string): Promise<string | null | undefined> {
  for (const [command, ...args] of TOOLS[process.platform]?.(home) ?? []) {
    try {
      const { stdout } = await run(command, args);
      return stdout.replace(/\r?\n$/, "") || null;
    } catch (error) {
      // These tools end with 1 when the user cancels; any other failure means that the tool can't be used here.
      if ((error as { code?: unknown }).code === 1) return null;
    }
  }
  return undefined;
}
