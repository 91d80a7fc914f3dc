import { execFile } from "node:child_process";
import { BlockList, isIPv4 } from "node:net";
import { promisify } from "node:util";

export interface ProxySettings {
  http?: string;
  https?: string;
  /** Hosts that are asked directly, as the system writes them. */
  exceptions: readonly string[];
}

const INTERNET_SETTINGS = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings";

/** What the user, or his proxy's own program, has entered in the system's settings: browsers follow it by themselves. */
export async function findSystemProxy(platform = process.platform): Promise<ProxySettings | undefined> {
  const ask = async (command: string, ...args: string[]) =>
    (await promisify(execFile)(command, args, { timeout: 5000, windowsHide: true })).stdout;
  if (platform === "win32") return readWindowsProxy(await ask("reg", "query", INTERNET_SETTINGS));
  if (platform === "darwin") return readMacProxy(await ask("scutil", "--proxy"));
  return undefined;
}

/** From the answer of `reg query`. */
export function readWindowsProxy(text: string): ProxySettings | undefined {
  const value = (name: string) => new RegExp(`^ *${name} +REG_\\w+ +(.*?)\\s*$`, "m").exec(text)?.[1] ?? "";
  if (Number(value("ProxyEnable")) !== 1) return undefined;
  const server = value("ProxyServer");
  // One for everything, or one for each kind: "http=…;https=…;socks=…".
  const isForAll = !server.includes("=");
  const servers = new Map(server.split(";").map((part) => part.trim().split("=", 2) as [string, string]));
  const find = (kind: string) => addressOf(isForAll ? server : servers.get(kind));
  return settings(find("http"), find("https"), value("ProxyOverride").split(";"));
}

/** From the answer of `scutil --proxy`. */
export function readMacProxy(text: string): ProxySettings | undefined {
  const value = (name: string) => new RegExp(`^\\s*${name} : (.*?)\\s*$`, "m").exec(text)?.[1] ?? "";
  const find = (kind: string) =>
    value(`${kind}Enable`) === "1" ? addressOf(`${value(`${kind}Proxy`)}:${value(`${kind}Port`)}`) : undefined;
  const list = /ExceptionsList : <array> \{(.*?)\}/s.exec(text)?.[1] ?? "";
  const exceptions = [...list.matchAll(/^\s*\d+ : (.*?)\s*$/gm)].map(([, host = ""]) => host);
  if (value("ExcludeSimpleHostnames") === "1") exceptions.push(SIMPLE_NAMES);
  return settings(find("HTTP"), find("HTTPS"), exceptions);
}

function settings(http: string | undefined, https: string | undefined, exceptions: string[]) {
  if (!http && !https) return undefined;
  return {
    ...(http && { http }),
    ...(https && { https }),
    exceptions: exceptions.map((one) => one.trim()).filter(Boolean),
  };
}

function addressOf(server = ""): string | undefined {
  const address = server.includes("://") ? server : `http://${server}`;
  // Node knows no other kind.
  return server && /^https?:/i.test(address) && URL.canParse(address) ? new URL(address).origin : undefined;
}

/** All names without a dot: machines of the own network. */
const SIMPLE_NAMES = "<local>";

export const isException = (host: string, exceptions: readonly string[]): boolean =>
  exceptions.some((exception) => {
    if (exception === SIMPLE_NAMES) return !/[.:]/.test(host);
    const [network = "", bits] = exception.split("/");
    if (bits) return isIPv4(host) && isInNetwork(host, network, Number(bits));
    const pattern = exception.replaceAll(/[^\w*]/g, "\\$&").replaceAll("*", ".*");
    return new RegExp(`^${pattern}$`, "i").test(host);
  });

/** macOS leaves out the zeros at the end: "169.254/16". */
function isInNetwork(host: string, network: string, bits: number): boolean {
  const address = [...network.split("."), "0", "0", "0"].slice(0, 4).join(".");
  if (!isIPv4(address) || !(bits >= 0 && bits <= 32)) return false;
  const list = new BlockList();
  list.addSubnet(address, bits);
  return list.check(host);
}
