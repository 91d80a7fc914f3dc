/*
 * Starts a proxy and a plain server on this machine, turns the proxy settings on and checks which
 * of two fetches passes through the proxy. The settings hold for the whole process, so they are
 * undone even when a check fails.
 */
import { once } from "node:events";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import { followProxySettings } from "./proxy.ts";

async function listen(server: Server): Promise<string> {
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test("requests go through the environment's proxy, those to this machine don't", async () => {
  const asked: string[] = [];
  const proxy = createServer().on("connect", (request, socket) => {
    asked.push(request.url ?? "");
    // Refusing the tunnel is enough: the name asked for has already been noted, and nothing needs
    // to resolve it.
    socket.end("HTTP/1.1 502 Bad Gateway\r\n\r\n");
  });
  const local = createServer((_request, response) => response.end("direct"));
  const undo = followProxySettings({ http_proxy: `http://${await listen(proxy)}`, NO_PROXY: "example.com" });
  try {
    await expect(fetch("http://models.invalid/")).rejects.toThrow();
    expect(await (await fetch(`http://${await listen(local)}/`)).text()).toBe("direct");
    // A single entry also proves that the local request went past the proxy, though NO_PROXY named
    // only another host.
    expect(asked).toEqual(["models.invalid:80"]);
  } finally {
    undo();
    proxy.close();
    local.close();
  }
});
