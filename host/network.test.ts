import { execFile } from "node:child_process";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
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

test("a certificate that the system trusts is trusted by the first request already, which waits for the window", async () => {
  const run = promisify(execFile);
  const folder = await mkdtemp(join(tmpdir(), "trust-"));
  const [key, certificate] = [join(folder, "key"), join(folder, "certificate")];
  const wanted = "-x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -noenc -subj /CN=localhost".split(" ");
  const names = ["-addext", "subjectAltName=DNS:localhost"];
  await run("openssl", ["req", ...wanted, ...names, "-keyout", key, "-out", certificate]);
  const server = createSecureServer({ key: await readFile(key), cert: await readFile(certificate) }, (_, response) =>
    response.end("there"),
  );
  const { port } = new URL(await listen(server));
  const program = `
    import { sendTrustingSystem } from ${JSON.stringify(new URL("./network.ts", import.meta.url))};
    let isThere = false;
    sendTrustingSystem(new Promise((resolve) => setTimeout(resolve, 50)).then(() => { isThere = true; }));
    const answer = await fetch("https://localhost:${port}/");
    console.log(isThere, await answer.text());`;
  try {
    const env = { ...process.env, SSL_CERT_FILE: certificate };
    const { stdout } = await run(process.execPath, ["--input-type=module", "--eval", program], { env });
    expect(stdout).toBe("true there\n");
  } finally {
    server.close();
    await rm(folder, { recursive: true });
  }
});
