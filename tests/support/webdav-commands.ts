/*
 * Keeps each running WebDAV server under its URL, so that a test in a page can start one and later
 * stop it by that address alone.
 */
import { startWebdavServer, WEBDAV_USER, type WebdavServer } from "./webdav-server.ts";

const servers = new Map<string, WebdavServer>();

/** For tests that run in a page. */
export async function startWebdav(): Promise<typeof WEBDAV_USER & { url: string }> {
  const server = await startWebdavServer();
  servers.set(server.url, server);
  return { ...WEBDAV_USER, url: server.url };
}

export async function stopWebdav(_context: unknown, url: string): Promise<void> {
  await servers.get(url)?.stop();
  servers.delete(url);
}
