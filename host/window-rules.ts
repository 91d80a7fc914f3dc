import { CONFIRMED_LINK } from "#lib/confirmed-link.ts";
import type { ShellPage, ShellWindow, WantedWindow } from "./shell/types.ts";

const LOOPBACK_HOSTS = ["localhost", "127.0.0.1", "[::1]"];

/** Every window that the host made, by the id of its page. */
export type AppWindows = ReadonlyMap<number, ShellWindow>;

export const isLoopback = (url: URL): boolean => LOOPBACK_HOSTS.includes(url.hostname);
export const hasCredentials = (url: URL): boolean => url.username !== "" || url.password !== "";

/** Whether an address that the page asks for may go to the system's browser. */
export function isAllowedExternalUrl(
  rawUrl: string,
  allowedOrigins: ReadonlySet<string>,
  { allowLocalHttp = false } = {},
): boolean {
  const url = URL.parse(rawUrl);
  if (!url || hasCredentials(url) || !allowedOrigins.has(url.origin)) return false;
  return url.protocol === "https:" || (allowLocalHttp && url.protocol === "http:" && isLoopback(url));
}

/** Whether the user has just agreed to open this address. The page shows it to him first, whole. */
export function isConfirmedLink({ url: rawUrl, name, userGesture }: WantedWindow): boolean {
  const url = URL.parse(rawUrl);
  if (!url || name !== CONFIRMED_LINK || !userGesture) return false;
  return ["http:", "https:"].includes(url.protocol) && !hasCredentials(url);
}

export interface NavigationRule {
  development: boolean;
  devRendererUrl: string;
  /** The packaged page has an origin of its own. */
  productionEntryUrl: string;
}

/** Whether the window may go to an address: the program's own page, and nothing else. */
export function isTrustedRendererNavigation(rawUrl: string, rule: NavigationRule): boolean {
  const url = URL.parse(rawUrl);
  const own = URL.parse(rule.development ? rule.devRendererUrl : rule.productionEntryUrl);
  if (!url || !own || hasCredentials(url) || url.origin !== own.origin) return false;
  return rule.development || url.pathname === own.pathname;
}

/** Whether a message comes from the live page of a window that the host made. */
export function isTrustedTaskCountSender(sender: ShellPage, owners: AppWindows): boolean {
  const window = owners.get(sender.id);
  return window !== undefined && !window.isDestroyed() && window.page === sender;
}

export function isSafeDownloadUrl(rawUrl: string): boolean {
  const url = URL.parse(rawUrl);
  return url?.protocol === "https:" && !hasCredentials(url);
}

/** Without the storage one the browser may delete every project when the disk runs low. */
export const isGrantedPermission = (name: string): boolean => name === "fullscreen" || name === "persistent-storage";
