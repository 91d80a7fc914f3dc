/*
 * Checks the package version, the changelog parser, the version comparison and the two release
 * rules that depend on time or on the host. The parser, the comparison and the snooze rule are
 * called as plain functions; only the refresh test goes through the store, with a stubbed bridge.
 */
import { expect, test, vi } from "vitest";
import manifest from "../../../../package.json" with { type: "json" };
import { INITIAL_RELEASE_STATE } from "../../lib/desktop/account.ts";
import { APP_VERSION } from "./app-version.ts";
import { isReleaseNewer, parseChangelog } from "./changelog.ts";
import { RELEASE_SNOOZE_MS, shouldShowForceUpdate, useReleaseStore } from "./release-store.ts";

test("the page tells the version of its package", () => {
  expect(APP_VERSION).toBe(`v${manifest.version}`);
});

// Lines that begin with "-" are no items, so v1.1.0 is left with none and disappears. The date
// keeps everything after the first separator.
test("a changelog is read by its headings and typed lines", () => {
  const text = `# Changes
ignored
## Unreleased
+ [新增] One \`thing\`
- [修复] not an item
## v1.2.0 - 2026-01-02 - second
  +  [Fixed]  Two
## v1.1.0 - 2026-01-01
- [Fixed] nothing that counts`;
  expect(parseChangelog(text)).toEqual([
    { version: "Unreleased", date: "", items: [{ type: "新增", content: "One `thing`" }] },
    { version: "v1.2.0", date: "2026-01-02 - second", items: [{ type: "Fixed", content: "Two" }] },
  ]);
});

// "0.2" would be greater, but it can't be read and so never counts as newer.
test.each([
  ["0.2.0", "v0.1.0", true],
  ["v0.10.0-beta", "v0.9.9", true],
  ["v0.1.0", "v0.1.0", false],
  ["0.2", "v0.1.0", false],
])("%s against %s is newer: %s", (candidate, installed, newer) => {
  expect(isReleaseNewer(candidate, installed)).toBe(newer);
});

// The host gives the same answer twice. The first brings a checkedAt that the store doesn't have
// yet, the second repeats it and so counts as no check.
test("a check that reached nobody doesn't count, though the host answers", async () => {
  const known = { ...INITIAL_RELEASE_STATE, status: "up_to_date" as const, checkedAt: "2027-01-01T00:00:00.000Z" };
  const refresh = vi.fn(async () => known);
  // Stubbing is enough without a fresh import, because the bridge is looked up at the time of the
  // call.
  vi.stubGlobal("window", { lumavane: { appRelease: { refresh } } });
  expect([await useReleaseStore.getState().refresh(), await useReleaseStore.getState().refresh()]).toEqual([
    true,
    false,
  ]);
  vi.unstubAllGlobals();
});

test("only a forced update blocks the page, and a snooze ends", () => {
  const forced = { ...INITIAL_RELEASE_STATE, status: "force_update" as const };
  const offered = { ...INITIAL_RELEASE_STATE, status: "soft_update" as const };
  expect(shouldShowForceUpdate(forced, null, 0)).toBe(true);
  expect(shouldShowForceUpdate(offered, null, 0)).toBe(false);
  expect(shouldShowForceUpdate(forced, RELEASE_SNOOZE_MS, RELEASE_SNOOZE_MS - 1)).toBe(false);
  expect(shouldShowForceUpdate(forced, RELEASE_SNOOZE_MS, RELEASE_SNOOZE_MS)).toBe(true);
});
