/*
 * Checks how entries get their level, how they split into records and merge into rows, and how
 * they read once copied. Entries come from a helper that numbers them, so a test can name a time
 * relative to the last one made.
 */
import { expect, test } from "vitest";
import type { AgentLogEntry } from "../state/conversation-store.ts";
import { formatLogText } from "./log-export.ts";
import { countOf, expandEntry, groupRepeats, levelOf } from "./log-rows.ts";

/**
 * Runs on across tests, so expectations count back from it instead of naming fixed numbers.
 */
let last = 0;
const entry = (title: string, text = title, raw?: unknown): AgentLogEntry => {
  last += 1;
  // The key raw is left out altogether unless given, as in an entry that never had one.
  return { id: `e${last}`, time: `t${last}`, title, text, ...(raw === undefined ? {} : { raw }) };
};

test("an entry is as grave as its record says, or else its words", () => {
  const levels = (...entries: AgentLogEntry[]) => entries.map((one) => levelOf(one));
  // "Retry" alone matches nothing; it is "missing" in the text that makes the third a warning.
  expect(levels(entry("Tool failed"), entry("工具失败"), entry("Retry", "key missing"), entry("Done"))).toEqual([
    "error",
    "error",
    "warning",
    "info",
  ]);
  // The named level wins over "Failed" in the title, and a startup record is judged by its status.
  expect(
    levels(entry("Failed", "", { level: "INFO" }), entry("x", "", { type: "mcp.startup", status: "failed" })),
  ).toEqual(["info", "error"]);
  // Only the Chinese wording counts as success; "Done" is plain info.
  expect([entry("Done"), entry("已完成")].flatMap(expandEntry).map(({ success }) => success)).toEqual([false, true]);
});

test("every record in a text is a row of its own", () => {
  // The brace within quotes must not end the first record, and the loose letters around the
  // records are ignored.
  const rows = expandEntry(entry("Host", 'a {"level":"error","msg":"no } key"} b {"level":"info","text":"x"} c'));
  expect(rows.map(({ text, level }) => [text, level])).toEqual([
    ["no } key", "error"],
    ["x", "info"],
  ]);
  expect(rows[1]?.id).toMatch(/-1$/);
  expect(expandEntry(entry("Host", "\u001b[31mred\u001b[0m\n  line"))[0]?.text).toBe("red line");
});

test("neighbours that differ in an id alone are one row with the time of the last", () => {
  // The ids differ in their second group alone, which the signature replaces together with the
  // rest.
  const failed = (id: string) => entry("Run failed", `session 0a1b2c3d-${id}-4444-5555-666677778888 is gone`);
  const rows = groupRepeats([failed("1111"), failed("2222"), failed("3333"), entry("Started"), failed("1111")]);
  expect(rows.map(({ count }) => count)).toEqual([3, 1, 1]);
  // Five entries were made, so the third, the last one merged into the first row, has the time
  // last - 2.
  expect(rows[0]).toMatchObject({ time: `t${last - 2}`, detail: expect.stringContaining("3333") });
  // The later failure isn't merged because "Started" lies between, yet it counts: 3 + 1 errors and
  // 1 info.
  expect([countOf(rows), countOf(rows, "error")]).toEqual([5, 4]);
});

test("a copied log names the connection and every entry as it came", () => {
  const context = {
    endpoint: "pi-agent",
    connected: true,
    enabled: true,
    activity: "就绪",
    waiting: false,
    sending: false,
    messages: 2,
  };
  // Skips the four lines about the connection and begins with the empty one before the entries.
  expect(
    formatLogText([entry("开始"), entry("首字", "12ms")], context)
      .split("\n")
      .slice(4),
  ).toEqual(["", `t${last - 1} 开始`, `t${last} 首字 · 12ms`]);
});
