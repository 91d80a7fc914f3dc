/*
 * Runs the whole host on a fake shell and speaks to the agent over the channels that a page uses,
 * with a test model giving the answers. The tests follow conversations through states that last
 * longer than one call: a run waiting for approval, a project folder that vanishes and returns,
 * and a history file that gets damaged. Answers to the page are compared with what was pushed to
 * it, what the model was sent and what lies on disk.
 */
import { access, mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { AgentSessionEnvelope, AgentSessionSummary } from "#lib/desktop/agent.ts";
import { noteHome } from "../assets/moved-home.ts";
import { startHost } from "../main.ts";
import { createFakeShell } from "../shell/fake.ts";
import { CANVAS, startModel, temporaryHome } from "./sessions/test-agent.ts";

/**
 * Each call is a program of its own on the given home. `told` reads the pushes anew each time, so
 * it can be polled, and `stop` returns only once the shell has exited.
 */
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
  // The answers are used in order: the first request gets the command, and "Done." is left for the
  // prompt that follows the stop.
  const model = await startModel({ calls: [{ name: "bash", args: { command: "echo hi > a.txt" } }] }, { say: "Done." });
  const home = await temporaryHome();
  const program = await startProgram(home);
  const { sessionId } = await program.ask<AgentSessionSummary>("create-session", {
    scope: CANVAS,
    workspacePath: home,
  });
  await program.ask("set-model-config", model.config);
  // Not awaited, because the prompt is answered only when its run ends, and the run is waiting for
  // an approval that this test never gives.
  const run = program.ask("prompt", sessionId, "Say hi", undefined);
  await expect.poll(() => program.told("approval_request"), { timeout: 20_000 }).toHaveLength(1);
  const opened = await program.ask("open-session", sessionId);
  expect(opened).toMatchObject({ summary: { status: "waiting_approval", hasUnfinishedOperation: true } });
  await expect.poll(() => program.told("approval_request")).toHaveLength(2);
  const [first, again] = program.told("approval_request");
  // The repeated request equals the first, its id included, so a page that already shows it can
  // tell that it is the same one.
  expect(again).toEqual(first);

  await program.ask("abort", sessionId);
  // A stopped run is no failure for the prompt that began it.
  expect(await run).toEqual({ ok: true });
  // Tells the page that the request is settled, so that it doesn't go on asking for a yes that no
  // longer matters.
  expect(program.told("approval_request").at(-1)).toEqual({ type: "resolved", requestId: first?.requestId });
  // The home is the workspace here, so the file would be in it had the command run.
  expect(await readdir(home)).not.toContain("a.txt");
  const { entries } = await program.ask<{ entries: unknown[] }>("open-session", sessionId);
  expect(entries.at(-1)).toMatchObject({ raw: { message: { stopReason: "aborted" } } });
  expect(await program.ask("prompt", sessionId, "Go on", undefined)).toEqual({ ok: true });
  expect(JSON.stringify(await program.ask("read-session-entries", sessionId, {}))).toContain("Done.");
  await program.stop();
  await model.close();
});

test("the agent works in its project's folder, and never among the conversations when that is gone", async () => {
  const model = await startModel();
  const home = await temporaryHome();
  const program = await startProgram(home);
  await program.ask("set-model-config", model.config);
  // The list of assets carries the project id of the scope, which ties the folder to the project
  // that the session is for.
  const begin = async (workspacePath: string) => {
    await mkdir(join(workspacePath, ".lumavane"), { recursive: true });
    const list = { app: "lumavane", version: 1, projectId: CANVAS.projectId, assets: [] };
    await writeFile(join(workspacePath, ".lumavane/assets.json"), JSON.stringify(list));
    const { sessionId } = await program.ask<AgentSessionSummary>("create-session", { scope: CANVAS, workspacePath });
    return sessionId;
  };
  /** Where a command runs, with what it finds there. */
  const look = async (sessionId: string) => {
    // With full access the command runs at once; otherwise the prompt would wait for an approval.
    await program.ask("set-approval-mode", sessionId, "full_access");
    // The first line of the output is the folder, and -A shows hidden entries too: a project
    // folder gives its path and .lumavane, an empty one only its path.
    const command = JSON.stringify({ command: "pwd; ls -A" });
    await program.ask("prompt", sessionId, `Look [call bash ${command}] [then] [say Done.]`, undefined);
    // After the command the model is asked once more, with the output among the messages, so the
    // last request holds it. Earlier looks are in there too, hence findLast.
    const body = model.requests.at(-1)?.body as { messages: { role: string; content: string }[] } | undefined;
    return body?.messages.findLast(({ role }) => role === "tool")?.content.trim();
  };

  // One project lies in the home's own workspace folder, the other on what stands for a separate
  // disk. They are treated differently once they are gone.
  const own = join(home, "lumavane-workspace/Film");
  const elsewhere = join(home, "disk/film");
  const [ofOwn, ofElsewhere] = [await begin(own), await begin(elsewhere)];
  expect(await look(ofOwn)).toBe(`${own}\n.lumavane`);
  await rm(own, { recursive: true });
  await program.ask("close-session", ofOwn);
  await program.ask("open-session", ofOwn);
  await program.ask("prepare", ofOwn);
  // Closing, opening and preparing the conversation must not bring the deleted folder back. Only
  // the command that follows makes it again, and empty, as the output without .lumavane shows.
  await expect(access(own)).rejects.toThrow("ENOENT");
  expect(await look(ofOwn)).toBe(own);

  await rename(join(home, "disk"), join(home, "unplugged"));
  // With the disk away, the command runs in a folder of the session's own, apart from the stored
  // conversations, and nothing is made at the project's old path.
  expect(await look(ofElsewhere)).toBe(join(home, ".lumavane/agent/work", ofElsewhere));
  await expect(access(elsewhere)).rejects.toThrow("ENOENT");
  await rename(join(home, "unplugged"), join(home, "disk"));
  expect(await look(ofElsewhere)).toBe(`${elsewhere}\n.lumavane`);

  const formerHome = await temporaryHome();
  const ofFormerHome = await begin(join(formerHome, "films/sea"));
  await noteHome(formerHome, []);
  // The project moves together with the note that names its former home. The session still holds
  // the old path, and it is through the note that it is found below the new home.
  for (const moved of ["films", ".lumavane/homes.json"]) await rename(join(formerHome, moved), join(home, moved));
  expect(await look(ofFormerHome)).toBe(`${join(home, "films/sea")}\n.lumavane`);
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
  // Its only message has no text. As the second conversation in the call it is reported under
  // index 1.
  const nameless = { ...old, id: "old-2", messages: [{ role: "user" }] };
  expect(await program.ask("import-legacy-sessions", [old, nameless])).toEqual({
    ok: false,
    error: "旧 Agent 历史[1].messages[0].text 非法",
  });
  // A count of 1 also shows that the refused call stored nothing: had it taken over the valid
  // conversation before meeting the bad one, this would be 0.
  expect(await program.ask("import-legacy-sessions", [old])).toMatchObject({ ok: true, imported: 1 });
  expect(await program.ask("import-legacy-sessions", [old])).toEqual({ ok: true, imported: 0, sessions: [] });
  const { entries } = await program.ask<{ entries: { text?: string }[] }>("open-session", "old-1");
  // The system message is left out. Entries without a text are dropped by the flatMap, so only
  // what was said remains.
  expect(entries.flatMap(({ text }) => text ?? [])).toEqual(["Three shots", "Here they are"]);

  const { sessionId } = await program.ask<AgentSessionSummary>("create-session", { scope: CANVAS });
  const folder = join(home, ".lumavane/agent-sessions");
  const name = (await readdir(folder)).find((file) => file.endsWith("_old-1.jsonl")) ?? "";
  // Takes away one closing quote, which leaves the line in place but makes it invalid JSON.
  const spoilt = (await readFile(join(folder, name), "utf8")).replace('"Here they are"', '"Here they');
  await writeFile(join(folder, name), spoilt);
  // Closed first, so that opening it has to read the damaged file again.
  await program.ask("close-session", "old-1");
  // The damaged file doesn't spoil the listing: the good session is still given, and the bad file
  // is named beside it with its line.
  expect(await program.ask("list-sessions", CANVAS)).toMatchObject({
    sessions: [{ sessionId }],
    unreadable: [{ file: join(folder, name), error: expect.stringContaining("line 6 is not valid JSON") }],
  });
  await expect(program.ask("open-session", "old-1")).rejects.toThrow("line 6 is not valid JSON");
  // Neither listing nor opening may repair or shorten the file; what can still be saved in it
  // stays for the user.
  expect(await readFile(join(folder, name), "utf8")).toBe(spoilt);
  await program.stop();
});
