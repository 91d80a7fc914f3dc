import { once } from "node:events";
import { readdir, readFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Program } from "../support/program.ts";

let requests = 0;
/** Never answers. */
const server = createServer(() => {
  requests += 1;
});
let origin: string;
let program: Program;
beforeAll(async () => {
  await once(server.listen(0, "127.0.0.1"), "listening");
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  program = await Program.start();
});
afterAll(async () => {
  await program?.dispose();
  server.closeAllConnections();
  server.close();
});

/** Ends the browser's process for connections, as a crash does; the browser starts another one. */
async function breakConnections(): Promise<void> {
  for (const pid of (await readdir("/proc")).filter((name) => /^\d+$/.test(name))) {
    const command = await readFile(`/proc/${pid}/cmdline`, "utf8").catch(() => "");
    if (command.includes("network.mojom.NetworkService") && command.includes(program.home)) {
      return void process.kill(Number(pid), "SIGKILL");
    }
  }
  throw new Error("The browser has no such process");
}

test("when the connection to the host breaks, calls under way fail with a code and the next ones work", async () => {
  const page = await program.page();
  for (const id of ["first", "second"]) {
    const arrived = once(server, "request");
    await page.evaluate(
      ([id = "", url = ""]) => {
        const failure = window.lumavane?.agent.fetch({ id, url }).then(
          () => "answered",
          (error: Error & { code?: string }) => error.code,
        );
        Object.assign(window, { failure });
      },
      [id, origin],
    );
    await arrived;
    await breakConnections();
    expect(await page.evaluate(() => (window as { failure?: unknown }).failure)).toBe("host_connection_lost");
    expect(await page.evaluate(() => window.lumavane?.appRelease.getState())).toHaveProperty("status");
  }
  expect(requests, "no call is repeated").toBe(2);
  await page.reload();
  expect(await page.evaluate(() => window.lumavane?.appRelease.getState())).toHaveProperty("status");
});
