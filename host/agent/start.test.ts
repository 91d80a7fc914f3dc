import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { AgentSessionEnvelope, AgentSessionSummary } from "#lib/desktop/agent.ts";
import { startHost } from "../main.ts";
import { createFakeShell } from "../shell/fake.ts";
import { CANVAS, startModel, temporaryHome } from "./sessions/test-agent.ts";

async function startProgram(home: string) {
  const shell = createFakeShell({});
  await startHost(shell, { env: {}, platform: "linux" }, home);
  const page = shell.windows[0]?.page;
  if (!page) throw new Error("no window");
  return {
    ask: <T>(channel: string, ...args: unknown[]) => page.invoke(`agent:${channel}`, ...args) as Promise<T>,
    /** The payloads of one kind, oldest first. */
    told: (kind: string) =>
      page.pushes
        .filter(({ channel }) => channel === "agent:event")
        .map(({ args }) => args[0] as AgentSessionEnvelope)
        .filter((envelope) => envelope.kind === kind)
        .map(({ payload }) => payload as { type: string; requestId: string }),
    async stop() {
      shell.quit();
      await shell.exited;
    },
  };
}

test("a stop ends a run that waits for the user's yes, and what waits is told again to a page that opens it", async () => {
  const model = await startModel({ calls: [{ name: "bash", args: { command: "echo hi > a.txt" } }] }, { say: "Done." });
  const home = await temporaryHome();
  const program = await startProgram(home);
  const { sessionId } = await program.ask<AgentSessionSummary>("create-session", {
    scope: CANVAS,
    workspacePath: home,
  });
  await program.ask("set-model-config", model.config);
  const run = program.ask("prompt", sessionId, "Say hi", undefined);
  await expect.poll(() => program.told("approval_request"), { timeout: 20_000 }).toHaveLength(1);
  const opened = await program.ask("open-session", sessionId);
  expect(opened).toMatchObject({ summary: { status: "waiting_approval", hasUnfinishedOperation: true } });
  await expect.poll(() => program.told("approval_request")).toHaveLength(2);
  const [first, again] = program.told("approval_request");
  expect(again).toEqual(first);

  await program.ask("abort", sessionId);
  expect(await run).toEqual({ ok: true });
  expect(program.told("approval_request").at(-1)).toEqual({ type: "resolved", requestId: first?.requestId });
  expect(await readdir(home)).not.toContain("a.txt");
  const { entries } = await program.ask<{ entries: unknown[] }>("open-session", sessionId);
  expect(entries.at(-1)).toMatchObject({ raw: { message: { stopReason: "aborted" } } });
  expect(await program.ask("prompt", sessionId, "Go on", undefined)).toEqual({ ok: true });
  expect(JSON.stringify(await program.ask("read-session-entries", sessionId, {}))).toContain("Done.");
  await program.stop();
  await model.close();
});

test("old conversations are taken over once, and a spoilt file is reported and left alone", async () => {
  const home = await temporaryHome();
  const program = await startProgram(home);
  const messages = [
    { role: "user", text: "Three shots" },
    { role: "system", text: "hidden" },
    { role: "assistant", text: "Here they are" },
  ];
  const old = { id: "old-1", scope: "film", title: "A film", createdAt: 1000, updatedAt: 2000, messages };
  const nameless = { ...old, id: "old-2", messages: [{ role: "user" }] };
  expect(await program.ask("import-legacy-sessions", [old, nameless])).toEqual({
    ok: false,
    error: "旧 Agent 历史[1].messages[0].text 非法",
  });
  expect(await program.ask("import-legacy-sessions", [old])).toMatchObject({ ok: true, imported: 1 });
  expect(await program.ask("import-legacy-sessions", [old])).toEqual({ ok: true, imported: 0, sessions: [] });
  const { entries } = await program.ask<{ entries: { text?: string }[] }>("open-session", "old-1");
  expect(entries.flatMap(({ text }) => text ?? [])).toEqual(["Three shots", "Here they are"]);

  const { sessionId } = await program.ask<AgentSessionSummary>("create-session", { scope: CANVAS });
  const folder = join(home, ".lumavane/agent-sessions");
  const name = (await readdir(folder)).find((file) => file.endsWith("_old-1.jsonl")) ?? "";
  const spoilt = (await readFile(join(folder, name), "utf8")).replace('"Here they are"', '"Here they');
  await writeFile(join(folder, name), spoilt);
  await program.ask("close-session", "old-1");
  expect(await program.ask("list-sessions", CANVAS)).toMatchObject({
    sessions: [{ sessionId }],
    unreadable: [{ file: join(folder, name), error: expect.stringContaining("line 6 is not valid JSON") }],
  });
  await expect(program.ask("open-session", "old-1")).rejects.toThrow("line 6 is not valid JSON");
  expect(await readFile(join(folder, name), "utf8")).toBe(spoilt);
  await program.stop();
});
