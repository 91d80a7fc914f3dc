import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { appendFile, readdir, readFile, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Program } from "../support/program.ts";

let requests = 0;
/** Takes files, and never answers anything else. */
const server = createServer((request, response) => {
  if (request.method === "POST") request.resume().on("end", () => response.end());
  else requests += 1;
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

/** One of the browser's processes, by a part of its command line. */
async function findProcess(isWanted: (command: string) => boolean): Promise<number> {
  for (const pid of (await readdir("/proc")).filter((name) => /^\d+$/.test(name))) {
    const command = await readFile(`/proc/${pid}/cmdline`, "utf8").catch(() => "");
    if (command.includes(program.home) && isWanted(command)) return Number(pid);
  }
  throw new Error("The browser has no such process");
}

/** Ends the browser's process for connections, as a crash does; the browser starts another one. */
const breakConnections = async () =>
  void process.kill(await findProcess((command) => command.includes("network.mojom.NetworkService")), "SIGKILL");

test("files that the host has got don't stay in the browser's memory", async () => {
  const page = await program.page();
  const browser = await findProcess((command) => !command.includes("--type="));
  const memory = async () => Number(/Pss:\s+(\d+)/.exec(await readFile(`/proc/${browser}/smaps_rollup`, "utf8"))?.[1]);
  const before = await memory();
  await page.evaluate(async (url) => {
    const body = new Uint8Array(10_000_000);
    for (let id = 0; id < 30; id += 1) await window.lumavane?.agent.fetch({ id: `${id}`, url, method: "POST", body });
  }, origin);
  expect((await memory()) - before).toBeLessThan(150_000);
});

test("a large file crosses in both directions past the memory of the host, and never in part", async () => {
  const page = await program.page();
  const film = randomBytes(150_000_000);
  const path = join(program.home, "film.mp4");
  await writeFile(path, film);
  // As a user chooses it: only then does the browser read it from the disk.
  await page.evaluate(() => {
    document.body.append(Object.assign(document.createElement("input"), { type: "file", id: "film" }));
  });
  const devtools = await page.context().newCDPSession(page);
  const { result } = await devtools.send("Runtime.evaluate", { expression: "document.querySelector('#film')" });
  await devtools.send("DOM.setFileInputFiles", { files: [path], objectId: result.objectId });
  const write = () =>
    page.evaluate(async () => {
      const [bytes] = document.querySelector<HTMLInputElement>("#film")?.files ?? [];
      if (!bytes) throw new Error("Nothing was chosen");
      return window.lumavane?.libraryAssets.write({ name: "film.mp4", mimeType: "video/mp4", title: "Film", bytes });
    });

  const before = await program.hostMemory();
  const written = await write();
  if (!written?.ok) throw new Error(written?.error);
  const read = await page.evaluate(async (ref) => {
    const reply = await window.lumavane?.libraryAssets.read({ ref });
    const file = reply?.ok && reply.value.bytes;
    return file instanceof Blob && [...new Uint8Array(await crypto.subtle.digest("SHA-256", await file.arrayBuffer()))];
  }, written.value.ref);
  const sha256 = createHash("sha256").update(film).digest();
  expect([read, written.value.record.sha256]).toEqual([[...sha256], sha256.toString("hex")]);
  expect((await program.hostMemory()) - before).toBeLessThan(100_000);

  await appendFile(path, "It has changed since it was chosen");
  expect(await write()).toMatchObject({ ok: false });
  const library = join(program.home, "lumavane-workspace/library");
  expect((await readdir(library, { recursive: true })).filter((name) => /mp4|tmp/.test(name))).toHaveLength(1);
});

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
