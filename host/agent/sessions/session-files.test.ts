/*
 * Runs SessionFiles against real files in temporary folders. The builders at the top make a header
 * and entries, and write lays them down as lines, so a test can state a whole conversation, right
 * or broken, as one array. The tests then list, find or read these files back and compare titles,
 * ids or complaints. An instance remembers what it has read, so the last test takes a new one for
 * each look, and what passes between those looks goes through the summary file.
 */
import { mkdir, open, readFile, stat, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { SessionFiles } from "./session-files.ts";
import { CANVAS, temporaryHome } from "./test-agent.ts";

const TIME = "2025-01-02T03:04:05.678Z";
const header = { type: "session", version: 3, id: "s1", timestamp: TIME, cwd: "/" };
const entry = (id: string, parentId: string | null, fields: object) => ({ id, parentId, timestamp: TIME, ...fields });
const user = { type: "message", message: { role: "user", content: "Hi", timestamp: 1 } };
const name = (text: string) => ({ type: "session_info", name: text });
const numbers = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
/**
 * Complete enough to pass the entry rules. The given fields come last, so a case can spoil just
 * one of them, such as the stopReason or a usage without its cost.
 */
const assistant = (fields: object) => ({
  type: "message",
  message: {
    role: "assistant",
    content: [],
    api: "a",
    provider: "p",
    model: "m",
    usage: { ...numbers, totalTokens: 0, cost: { ...numbers, total: 0 } },
    stopReason: "stop",
    timestamp: 1,
    ...fields,
  },
});

const write = async (folder: string, file: string, lines: unknown[]) => {
  await mkdir(folder, { recursive: true });
  // Strings go in as they are, which allows blank lines and broken JSON. Stringify drops fields
  // that are undefined, so a header with version undefined has none in the file. No line end
  // follows the last line, so reading must also take an unfinished last line.
  const text = lines.map((line) => (typeof line === "string" ? line : JSON.stringify(line))).join("\n");
  await writeFile(join(folder, file), text);
};

test("a file that breaks a rule is reported with what is wrong, beside those that are right", async () => {
  const wrong: [complaint: string, lines: unknown[]][] = [
    ["the file has no session header", ["", "  "]],
    ["the first non-empty line is not a valid session header", [entry("a", null, user)]],
    ["unsupported session version 3; supported version is 3", [{ ...header, version: "3" }]],
    ["unsupported session version (missing); supported version is 3", [{ ...header, version: undefined }]],
    ["line 5 is not valid JSON", ["", header, "", entry("a", null, user), "{"]],
    ["line 2 is not a valid session entry", [header, { ...entry("a", null, user), parentId: undefined }]],
    ["line 2 is not a valid session entry", [header, entry("b", "a", user), entry("a", null, user)]],
    ["line 3 is not a valid session entry", [header, entry("a", null, user), entry("a", "a", user)]],
    ['unknown entry type "toString"', [header, { type: "toString" }]],
    ['unknown agent message role "missing"', [header, entry("a", null, { type: "message", message: {} })]],
    ["malformed assistant message", [header, entry("a", null, assistant({ stopReason: "tired" }))]],
    ["malformed assistant message", [header, entry("a", null, assistant({ usage: { ...numbers, totalTokens: 0 } }))]],
    ["malformed compaction entry", [header, entry("a", null, { type: "compaction", summary: "" })]],
  ];
  const folder = await temporaryHome();
  // Starting at 10 gives every name two digits, 10 to 22, so the order of names is the order of
  // the cases. With 0 to 12, "10" would sort before "2", and the reports are compared in order.
  for (const [index, [, lines]] of wrong.entries()) await write(folder, `${10 + index}.jsonl`, lines);
  // A line separator inside a text ends no line of the file.
  const said = assistant({ content: [{ type: "text", text: "Two\u2028lines" }] });
  // Of one entry a power cut has left only the beginning, of another one nothing but its place.
  const torn = ['{"type":"message","id":"t","pare', "\0\0\0"];
  // The entry after the torn lines names "a" as its parent, so the chain holds without them. The
  // empty name at the end must not replace "Film" as the title.
  const good = [header, entry("a", null, name("Film")), ...torn, entry("b", "a", said), entry("c", "b", name(""))];
  await write(folder, "good.jsonl", good);
  const { sessions, unreadable } = await new SessionFiles(folder).list();
  expect(sessions).toMatchObject([{ sessionId: "s1", title: "Film", createdAt: Date.parse(TIME) }]);
  expect(unreadable).toEqual(
    wrong.map(([complaint], index) => {
      const file = join(folder, `${10 + index}.jsonl`);
      return { file, error: `${file} is not a valid lumavane session file: ${complaint}` };
    }),
  );
});

test("of two files with one id the newer is opened, without its abandoned branch", async () => {
  const folder = await temporaryHome();
  const later = { timestamp: "2025-03-01T00:00:00.000Z" };
  // Both b and c hang on a, and c is the last line, so the way back from c goes straight to a and
  // leaves b out. The later time of c also makes this file the newer one: the other was last
  // updated at its header's time.
  await write(folder, "1.jsonl", [
    header,
    entry("a", null, user),
    entry("b", "a", user),
    { ...entry("c", "a", user), ...later },
  ]);
  await write(folder, "2.jsonl", [header, entry("a", null, user)]);
  const files = new SessionFiles(folder);
  const { file } = await files.find("s1");
  expect((await files.readBranch(file)).map(({ id }) => id)).toEqual(["a", "c"]);
  // The unknown id is named only because no file here is unreadable; otherwise find would throw
  // the first unreadable file's error.
  await expect(files.find("s2")).rejects.toThrow("Agent 会话不存在：s2");
});

test("a conversation is read without its pictures, and with every word about them", async () => {
  const folder = await temporaryHome();
  // The order of the keys matters: pictures are found by the bytes of type followed directly by
  // data.
  const picture = (data: string) => ({ type: "image", data, mimeType: "image/png" });
  // A text that quotes a picture. Inside a JSON string its quotes are escaped, so the search for
  // pictures passes over it and "AAAA" must survive.
  const words = { type: "text", text: JSON.stringify(picture("AAAA")) };
  const message = (...content: object[]) => ({ type: "message", message: { role: "user", content, timestamp: 1 } });
  const file = "1.jsonl";
  await write(folder, file, [header, entry("a", null, message(picture("AAAA"), words, picture("BB==")))]);
  const branch = await new SessionFiles(folder).readBranch(join(folder, file));
  expect(branch).toMatchObject([message(picture(""), words, picture(""))]);
});

test("a conversation that finds no room leaves no file, and one that is there stays", async () => {
  const folder = await temporaryHome();
  const files = new SessionFiles(folder);
  // The file name is made of the time and the id, so a clock that stands still gives both calls
  // the same name. The second fails on opening, before the step that removes a half-written file,
  // and so leaves the first one alone.
  vi.useFakeTimers({ toFake: ["Date"] });
  const first = await files.create({ scope: CANVAS, sessionId: "a" });
  await expect(files.create({ scope: CANVAS, sessionId: "a" })).rejects.toThrow("EEXIST");
  vi.useRealTimers();
  // A handle is opened just to reach the prototype that file handles share. With writeFile failing
  // there, create still makes its file and fails on filling it, so there is something to clear
  // away.
  const handle = await open(first.file);
  const write = vi.spyOn(Object.getPrototypeOf(handle), "writeFile").mockRejectedValue(new Error("ENOSPC"));
  await handle.close();
  await expect(files.create({ scope: CANVAS, sessionId: "b" })).rejects.toThrow("ENOSPC");
  write.mockRestore();
  expect(await files.list()).toMatchObject({ sessions: [{ sessionId: "a" }], unreadable: [] });
});

test("the list follows the files, however they change", async () => {
  const folder = join(await temporaryHome(), "not yet there");
  const files = new SessionFiles(folder);
  expect(await files.list()).toEqual({ sessions: [], unreadable: [] });
  const { file } = await files.create({ scope: CANVAS, title: " A film " });
  expect((await files.list()).sessions).toMatchObject([{ title: "A film", scope: CANVAS }]);
  // The created file ends with a line end, so the appended entry gets a line of its own. The title
  // is taken from all entries in file order, so this one counts although its parent is null.
  await writeFile(file, JSON.stringify(entry("x", null, name("Renamed"))), { flag: "a" });
  expect((await files.list()).sessions).toMatchObject([{ title: "Renamed" }]);
});

test("a conversation is read once for all starts, until its file or what is kept of it changes", async () => {
  const folder = await temporaryHome();
  const kept = join(folder, "summaries.json");
  // A new instance stands for a new start and writes its summaries after 20 ms. Sorting by title
  // keeps the changed file times out of the comparison.
  const titles = async () => (await new SessionFiles(folder, 20).list()).sessions.map(({ title }) => title).sort();
  /** With both: a slow machine may write between the two. */
  const areKept = (...names: string[]) =>
    vi.waitFor(async () => {
      // Fails while the file isn't there yet, which waitFor takes as a reason to try again.
      const text = await readFile(kept, "utf8");
      for (const title of names) expect(text).toContain(`"title":"${title}"`);
    }, 5000);
  /** Another text of the same length, which nobody notices who doesn't read the file. */
  async function rename(file: string, from: string, to: string): Promise<void> {
    const { atime, mtime } = await stat(file);
    // Size and modification time are what decides whether a file is read again, so the names must
    // be equally long and the old time is put back.
    await writeFile(file, (await readFile(file, "utf8")).replace(from, to));
    await utimes(file, atime, mtime);
  }
  // Writes nothing itself: it would write the times of before over those that the next start has read.
  const files = new SessionFiles(folder, 1e6);
  const [a, b] = [
    await files.create({ scope: CANVAS, title: "One" }),
    await files.create({ scope: CANVAS, title: "Two" }),
  ];
  // Times of whole seconds come back as they were.
  for (const { file } of [a, b]) await utimes(file, 1e9, 1e9);
  expect(await titles()).toEqual(["One", "Two"]);
  await areKept("One", "Two");
  await rename(a.file, "One", "Six");
  // The file says "Six" by now, so "One" can only come from the summaries.
  expect(await titles(), "kept").toEqual(["One", "Two"]);
  await utimes(a.file, 2e9, 2e9);
  expect(await titles(), "changed").toEqual(["Six", "Two"]);
  await areKept("Six", "Two");

  // Cut short, it is no longer JSON and counts as empty, so both files are read again. The hidden
  // change to "Ten" shows that they really were.
  await writeFile(kept, (await readFile(kept, "utf8")).slice(0, -9));
  await rename(b.file, "Two", "Ten");
  expect(await titles(), "damaged").toEqual(["Six", "Ten"]);
  await areKept("Six", "Ten");
  expect((await stat(kept)).mode & 0o777).toBe(0o600);

  // A version above 1 is neither used nor overwritten, so the title comes from the file itself and
  // the text must stay as it is.
  const newer = JSON.stringify({ version: 2, summaries: "in another way" });
  await writeFile(kept, newer);
  await rename(b.file, "Ten", "Two");
  expect(await titles(), "of a newer version").toEqual(["Six", "Two"]);
  // That nothing is written can't be waited for, so this takes ten times the 20 ms after which a
  // write would start.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(await readFile(kept, "utf8")).toBe(newer);
});
