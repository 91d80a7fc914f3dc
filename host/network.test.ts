/*
 * Tests the network module in child processes of Node, because it replaces settings of the whole
 * process: the proxy, `fetch` and the trusted certificates. Each test starts small servers here,
 * passes a program as text to the child and compares what it prints. The child thus starts with
 * fresh state, and the test runner keeps its own.
 */
import { execFile } from "node:child_process";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, test } from "vitest";

const run = promisify(execFile);

async function listen(server: Server, host = "127.0.0.1"): Promise<string> {
  await new Promise<void>((resolve) => server.listen(0, host, resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test("requests go through the proxy, but not those to this machine and to hosts that the system leaves out", async () => {
  // Names the host that was asked for, so the printed answer shows whether a request came through
  // here.
  const proxy = createServer((request, response) => response.end(`proxy for ${request.headers.host}`));
  // A client may ask for a tunnel first. Its socket is handed back to this same server as a new
  // connection, so the request inside the tunnel gets the answer above too.
  proxy.on("connect", (_request, socket) => {
    socket.write("HTTP/1.1 200 OK\r\n\r\n");
    proxy.emit("connection", socket);
  });
  const local = createServer((_request, response) => response.end("local"));
  const [through, { port }] = [await listen(proxy), new URL(await listen(local, "0.0.0.0"))];
  const ask = async (env: object, system: object) => {
    // Asks each address by `fetch` and by `get`, which makes six lines. `get` needs prepareRequest
    // before it, as it doesn't pass through the replaced `fetch`.
    const program = `
      import { get } from "node:http";
      import { text } from "node:stream/consumers";
      import { followProxy, prepareRequest, sendTrustingSystem, withoutSilenceLimit } from ${JSON.stringify(new URL("./network.ts", import.meta.url))};
      followProxy(${JSON.stringify(env)}, async () => (${JSON.stringify(system)}));
      sendTrustingSystem(Promise.resolve());
      for (const url of ["http://127.0.0.1:${port}/", "http://127.0.0.2:${port}/", "http://models.test/"]) {
        console.log(await (await withoutSilenceLimit(fetch)(url)).text());
        await prepareRequest(url);
        console.log(await new Promise((resolve) => get(url, (answer) => resolve(text(answer)))));
      }
      process.exit();`;
    const { stdout } = await run(process.execPath, ["--input-type=module", "--eval", program]);
    // The last line break leaves an empty string at the end, which is dropped.
    return stdout.split("\n").slice(0, -1);
  };
  const twice = (...answers: string[]) => answers.flatMap((answer) => [answer, answer]);
  try {
    const far = "proxy for models.test";
    expect(await ask({}, { http: through, exceptions: ["127.*"] })).toEqual(twice("local", "local", far));
    expect(await ask({ http_proxy: through, no_proxy: "a.test" }, { http: "http://nowhere.test" })).toEqual(
      twice("local", `proxy for 127.0.0.2:${port}`, far),
    );
  } finally {
    proxy.close();
    local.close();
  }
});

test("a certificate that the system trusts is trusted by the first request already, which waits for the window", async () => {
  const folder = await mkdtemp(join(tmpdir(), "trust-"));
  const [key, certificate] = [join(folder, "key"), join(folder, "certificate")];
  const wanted = "-x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -noenc -subj /CN=localhost".split(" ");
  const names = ["-addext", "subjectAltName=DNS:localhost"];
  await run("openssl", ["req", ...wanted, ...names, "-keyout", key, "-out", certificate]);
  const server = createSecureServer({ key: await readFile(key), cert: await readFile(certificate) }, (_, response) =>
    response.end("there"),
  );
  const { port } = new URL(await listen(server));
  // The window is there after 50 ms, but the request is made at once. Printing `true` therefore
  // shows that it waited.
  const program = `
    import { sendTrustingSystem } from ${JSON.stringify(new URL("./network.ts", import.meta.url))};
    let isThere = false;
    sendTrustingSystem(new Promise((resolve) => setTimeout(resolve, 50)).then(() => { isThere = true; }));
    const answer = await fetch("https://localhost:${port}/");
    console.log(isThere, await answer.text());`;
  try {
    // Where Node reads the system's certificates through OpenSSL's settings, this makes the new
    // certificate one of them.
    const env = { ...process.env, SSL_CERT_FILE: certificate };
    const { stdout } = await run(process.execPath, ["--input-type=module", "--eval", program], { env });
    expect(stdout).toBe("true there\n");
  } finally {
    server.close();
    await rm(folder, { recursive: true });
  }
});
