import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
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

/** What the desktop entry format wants quoted or doubled. */
const ODD = /[\s"'`\\$%*?~#&|;<>()]/;

/** Makes the system start the program for links of a scheme. macOS learns it from an installed package alone. */
export async function registerScheme(scheme: string, command: string[], home: string): Promise<void> {
  if (process.platform === "win32") return registerOnWindows(scheme, command);
  if (process.platform !== "linux") return;
  const folder = process.env.XDG_DATA_HOME || join(home, ".local", "share");
  const entry = join(folder, "applications", "lumavane.desktop");
  const script = join(folder, "lumavane", "start.sh");
  // On desktops without an opener of their own `xdg-open` divides the line at its blanks and knows no quotes: from a
  // folder with such a name a script starts the program.
  const isPlain = !command.some((part) => ODD.test(part));
  const files = {
    ...(!isPlain && { [script]: `exec ${command.map(quoteForShell).join(" ")} "$@"\n` }),
    [entry]: `[Desktop Entry]
Type=Application
Name=lumavane
Exec=${(isPlain ? command : ["/bin/sh", script]).map(quote).join(" ")} %u
StartupWMClass=lumavane
Terminal=false
MimeType=x-scheme-handler/${scheme};
`,
  };
  if (Object.entries(files).every(([file, text]) => readText(file) === text)) return;
  for (const [file, text] of Object.entries(files)) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
  try {
    await promisify(execFile)("xdg-mime", ["default", "lumavane.desktop", `x-scheme-handler/${scheme}`]);
  } catch (error) {
    // The next start tries again.
    rmSync(entry, { force: true });
    throw error;
  }
}

/** For this user alone, which needs no administrator. */
async function registerOnWindows(scheme: string, command: string[]): Promise<void> {
  const reg = (...args: string[]) => promisify(execFile)("reg", args, { windowsHide: true });
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const opener = `${key}\\shell\\open\\command`;
  const line = [...command, "%1"].map((part) => `"${part}"`).join(" ");
  const { stdout } = await reg("query", opener, "/ve").catch(() => ({ stdout: "" }));
  if (stdout.includes(line)) return;
  await reg("add", key, "/ve", "/d", "URL:lumavane", "/f");
  await reg("add", key, "/v", "URL Protocol", "/d", "", "/f");
  await reg("add", opener, "/ve", "/d", line, "/f");
}

const quoteForShell = (part: string) => `'${part.replaceAll("'", "'\\''")}'`;

/** Special characters are escaped twice: the file has escapes of its own. */
function quote(part: string): string {
  if (!ODD.test(part)) return part;
  const quoted = part.replaceAll(/[\\"`$]/g, "\\$&").replaceAll("\\", "\\\\");
  return `"${quoted.replaceAll("%", "%%")}"`;
}

function readText(file: string): string | null {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return null;
  }
}
