import { expect, test } from "vitest";
import {
  findMentionQuery,
  mentionLabels,
  removeMentionLabelAt,
  splitAtLabels,
} from "../../project/graph/mention-text.ts";
import { stackCardPlace } from "./stack-grid.ts";
import {
  DEFAULT_NODE_TOOLBAR_IDS,
  loadQuickToolsSetting,
  QUICK_TOOLS_STORAGE_KEY,
  readQuickToolsSetting,
} from "./toolbar/quick-tools-setting.ts";

test.each([
  { count: 2, cells: ["318,0"] },
  { count: 4, cells: ["318,0", "636,0", "954,0"] },
  { count: 5, cells: ["0,-218", "318,-218", "636,-218", "954,-218"] },
  { count: 6, cells: ["0,-218", "318,-218", "636,-218", "954,-218", "318,0"] },
])("an open stack of $count has its node first in the last row", ({ count, cells }) => {
  // Cells step by 318 and 218, the node's size plus a gap of 18. With six entries the upper row
  // takes four cards, and the fifth goes to 318,0 because the node holds 0,0.
  const places = cells.map((_, n) => stackCardPlace(n, count, { width: 300, height: 200 }));
  expect(places.map(({ x, y }) => `${x},${y}`)).toEqual(cells);
});

test("a mention begins after a space or at the start, and its longest label goes as a whole", () => {
  // The "@" follows a letter here, so it starts no mention. Below, the space after "im" ends one.
  expect(findMentionQuery("me@ho", 5)).toBeNull();
  expect(findMentionQuery("see @im", 7)).toEqual({ start: 4, query: "im" });
  expect(findMentionQuery("see @im age", 11)).toBeNull();
  const labels = mentionLabels(
    ["图片1", "图片10"].map((label) => ({ id: label, nodeId: label, kind: "image", label, title: "", active: true })),
  );
  // The caret stands behind the space that follows the label, so Backspace takes both. Delete from
  // the label's start, two cases on, leaves that space and gives two in a row.
  expect(removeMentionLabelAt("a 图片10 b", 7, "backward", labels)).toEqual({ value: "a b", caret: 2 });
  expect(removeMentionLabelAt("a 图片10 b", 1, "forward", labels)).toBeNull();
  expect(removeMentionLabelAt("a 图片10 b", 2, "forward", labels)).toEqual({ value: "a  b", caret: 2 });
  // One label begins with the other. The longer must win, or the "0" would be left over as plain
  // text.
  expect(splitAtLabels("a 图片10!", labels).map(({ text }) => text)).toEqual(["a ", "图片10", "!"]);
});

test.each([
  { stored: ["view", "crop", "retry"], ids: ["crop", "view"], showLabels: false },
  { stored: { ids: ["view", "info", "bogus", "view"], showLabels: "yes" }, ids: ["info", "view"], showLabels: false },
  { stored: { ids: "crop", showLabels: true }, ids: DEFAULT_NODE_TOOLBAR_IDS, showLabels: true },
  { stored: { ids: [] }, ids: [], showLabels: false },
  { stored: null, ids: DEFAULT_NODE_TOOLBAR_IDS, showLabels: false },
])("the stored toolbar $stored is read field by field", ({ stored, ids, showLabels }) => {
  // Ids come back in a fixed order, without duplicates or unknown names. A field of the wrong type
  // falls back alone: a string for the ids still keeps the stored label switch, and an empty list
  // stays empty.
  expect(readQuickToolsSetting(stored)).toEqual({ ids, showLabels });
});

test("a toolbar that can't be read is forgotten", () => {
  const stored = new Map([[QUICK_TOOLS_STORAGE_KEY, "{"]]);
  // Has just the two methods that loading needs here. A missing key must give null, as the
  // browser's storage does.
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    removeItem: (key: string) => stored.delete(key),
  } as unknown as Storage;
  expect(loadQuickToolsSetting(storage).ids).toHaveLength(12);
  // The broken entry is removed as well, so the next load doesn't meet it again.
  expect(stored.size).toBe(0);
});
