import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, test } from "vitest";
import { followProxySettings, withoutSilenceLimit } from "./network.ts";

async function listen(server: Server): Promise<string> {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test("requests go through the environment's proxy, but not those to this machine", async () => {
  const proxy = createServer((request, response) => response.end(`proxy for ${request.headers.host}`));
  proxy.on("connect", (_request, socket) => {
    socket.write("HTTP/1.1 200 OK\r\n\r\n");
    proxy.emit("connection", socket);
  });
  const local = createServer((_request, response) => response.end("local"));
  const undo = followProxySettings({ http_proxy: await listen(proxy) });
  const send = withoutSilenceLimit(fetch);
  const get = async (url: string) => (await send(url)).text();
  try {
    expect(await get(await listen(local))).toBe("local");
    expect(await get("http://models.test/")).toBe("proxy for models.test");
  } finally {
    undo();
    proxy.close();
    local.close();
  }
});
