/*
 * Guards the two dictionaries against drifting apart and checks the plural endings of the runtime.
 * Both trees are flattened once into pairs of dotted key and text, which the first two tests
 * compare; the third goes through `translateKey` with texts of its own.
 */
import { expect, test } from "vitest";
import { enUS } from "./en-US/index.ts";
import { translateKey } from "./runtime.ts";
import { zhCN } from "./zh-CN/index.ts";

/** Every text by its dotted key; the entries of a list count as texts of their own. */
function texts(tree: object, path = ""): [key: string, text: string][] {
  // `Object.entries` gives a list's indexes as names, so the second entry of a list `pending`
  // under `generation` becomes "generation.pending.1". Lists of different length therefore show up
  // as different keys.
  return Object.entries(tree).flatMap(([name, value]: [string, string | object]) =>
    typeof value === "string" ? [[path + name, value]] : texts(value, `${path}${name}.`),
  );
}
const chinese = texts(zhCN);
/**
 * A map, because the first test looks up the English partner of each Chinese key.
 */
const english = new Map(texts(enUS));
/**
 * The distinct placeholders in sorted order, so that a language may reorder or repeat them.
 * `match` gives null when there are none, which makes an empty set.
 */
const placeholders = (text = "") => [...new Set(text.match(/\{\{.*?\}\}/g))].sort();

/** Words that Chinese texts keep in Latin letters. Only a text made of nothing else may do without Chinese. */
const names =
  /\b(lumavane|English|Agent|Skills|API|fal|AutoDL|ComfyUI|OpenRouter|Chat Completions|DeepSeek|Moonshot|Kimi|HiAPI|product-grid)\b|\b1080P\b|https:\S+/g;

test("both languages have the same keys, with the same placeholders and some text in each", () => {
  // Sorted on both sides, since the order of the keys may differ. A key missing from either
  // language fails here.
  expect(chinese.map(([key]) => key).sort()).toEqual([...english.keys()].sort());
  // Collects the offending pairs instead of stopping at the first, so a failure lists them all.
  const wrong = chinese.filter(([key, text]) => {
    const other = english.get(key) ?? "";
    // Arrays are compared by content through their joined strings: "{{a}},{{b}}" against the same.
    return !text.trim() || !other.trim() || String(placeholders(text)) !== String(placeholders(other));
  });
  expect(wrong).toEqual([]);
});

test("no text of the Chinese dictionary was left in English, nor the other way round", () => {
  // Placeholders and kept names are taken out before looking for Latin letters. "Agent API" leaves
  // only a space and passes, "Agent settings" leaves "settings" and is reported. A text of digits
  // or signs alone passes too. The names are matched by case, so "Lumavane" is not covered by
  // "lumavane".
  const untranslated = chinese.filter(
    ([, text]) => !/\p{Script=Han}/u.test(text) && /[a-z]/i.test(text.replace(/\{\{.*?\}\}/g, "").replace(names, "")),
  );
  expect(untranslated).toEqual([]);
  // The English name for Chinese is itself written in Chinese, so that key alone is exempt.
  expect([...english].filter(([key, text]) => key !== "locale.zhCN" && /\p{Script=Han}/u.test(text))).toEqual([]);
});

test("one thing has no ending, whether its number stands in the text or beside it", () => {
  // The key "none" has to stay unknown to the dictionaries, so that `defaultValue` is what gets
  // translated.
  const say = (defaultValue: string, params: object) => translateKey("none", { defaultValue, ...params });
  // No placeholder comes before the bracket here, so `count` decides: 1 drops the ending, 2 keeps
  // it.
  expect([1, 2].map((count) => say("shot[s] written", { count }))).toEqual(["shot written", "shots written"]);
  const both = "{{count}} node[s] in {{other}} box[es]";
  // Each ending follows the nearest placeholder before it: `count` rules "node[s]" and `other`
  // rules "box[es]". Swapping 1 and 2 proves that neither number decides for both.
  expect([say(both, { count: 1, other: 2 }), say(both, { count: 2, other: 1 })]).toEqual([
    "1 node in 2 boxes",
    "2 nodes in 1 box",
  ]);
});
