import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";

/** The platform's folder for a program's own data. */
export function userDataFolder(
  home: string,
  env: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
): string {
  if (platform === "darwin") return join(home, "Library", "Application Support", "lumavane");
  if (platform === "win32") return join(env.APPDATA || join(home, "AppData", "Roaming"), "lumavane");
  return join(env.XDG_CONFIG_HOME || join(home, ".config"), "lumavane");
}

const OPENERS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
};

/** Opens an address in the system's browser. It is one argument of a command, never part of a command line. */
export async function openExternal(address: string): Promise<void> {
  const url = new URL(address);
  if (url.protocol !== "https:" && url.protocol !== "http:") throw new Error("Only web addresses open in the browser");
  const [command = "xdg-open", ...args] = OPENERS[process.platform] ?? ["xdg-open"];
  const child = spawn(command, [...args, url.href], { stdio: "ignore", detached: true });
  await once(child, "spawn");
  child.unref();
}

/** Makes the system start the program for links of a scheme. macOS and Windows learn it from the installed package. */
export async function registerScheme(scheme: string, command: string[], home: string): Promise<void> {
  if (process.platform !== "linux") return;
  const folder = join(process.env.XDG_DATA_HOME || join(home, ".local", "share"), "applications");
  const file = join(folder, "lumavane.desktop");
  const text = `[Desktop Entry]
Type=Application
Name=lumavane
Exec=${command.map(quote).join(" ")} %u
StartupWMClass=lumavane
Terminal=false
MimeType=x-scheme-handler/${scheme};
`;
  if (readText(file) === text) return;
  mkdirSync(folder, { recursive: true });
  writeFileSync(file, text);
  await promisify(execFile)("xdg-mime", ["default", "lumavane.desktop", `x-scheme-handler/${scheme}`]);
}

/** As the desktop entry format asks: quoted, special characters escaped (twice: the file has escapes of its own). */
const quote = (part: string) => `"${part.replaceAll(/[\\"`$]/g, "\\\\$&").replaceAll("%", "%%")}"`;

function readText(file: string): string | null {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return null;
  }
}
