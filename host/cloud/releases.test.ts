/*
 * Checks first the pure judging of versions, then one release checker that is led through a fixed
 * series of answers. In the second test the order counts: each request takes the next answer, and
 * later expectations build on the state that earlier answers left.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { ReleaseState } from "#lib/desktop/account.ts";
import { compareVersions, createReleases, judgeRelease, readReleasePolicy } from "./releases.ts";

afterEach(() => void vi.restoreAllMocks());
const PAGE = "https://web.test/download";

test("a version stands to the policy as its numbers say", () => {
  // The case with minimum 2.0.0 above latest 1.9.0 logs a warning.
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // Parts compare as numbers, so 10 beats 9, and the suffix is ignored.
  expect(compareVersions("1.10.0", "v1.9.9-beta")).toBe(1);
  expect(compareVersions("1.10", "9.0.0")).toBe(0);
  const judge = (version: string, minVersion: string, latestVersion: string, mayForce = true) =>
    judgeRelease(version, readReleasePolicy({ minVersion, latestVersion }, PAGE), mayForce);
  expect(judge("1.4.0", "1.5.0", "1.6.0")).toBe("force_update");
  expect(judge("1.4.0", "1.5.0", "1.6.0", false)).toBe("soft_update");
  expect(judge("1.5.0", "1.5.0", "1.6.0")).toBe("soft_update");
  expect(judge("1.7.0", "1.5.0", "1.6.0")).toBe("up_to_date");
  expect(judge("1.8.0", "2.0.0", "1.9.0")).toBe("soft_update");
  // Neither "v1.2.0" nor "1.2" is three bare numbers, so both are dropped and nothing is left to
  // judge by.
  expect(judge("0.1.0", "v1.2.0", "1.2")).toBe("idle");
});

test("a check that fails changes nothing, and only safe addresses are opened", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const answers = [
    Response.json({ minVersion: "0.2.0", latestVersion: "0.3.0", downloadUrl: "http://web.test/x" }),
    new Response("", { status: 500 }),
    new Response("<html>"),
    Response.json({ latestVersion: "0.3.0", downloadUrl: "https://me:pw@web.test/x" }),
  ];
  const fetch = vi.fn(async () => answers.shift() ?? Response.error());
  const opened: string[] = [];
  const told: ReleaseState[] = [];
  const releases = createReleases({
    cloudOrigin: "https://cloud.test",
    downloadPage: PAGE,
    version: "0.1.0",
    packaged: true,
    fetch,
    openExternal: async (url) => void opened.push(url),
    onState: (state) => told.push(state),
  });
  // Two calls at once share one request. Version 0.1.0 is below the minimum 0.2.0, and the http
  // address gives way to the download page.
  const [state] = await Promise.all([releases.refresh(), releases.refresh()]);
  expect([fetch.mock.calls.length, state.status, state.policy?.downloadUrl]).toEqual([1, "force_update", PAGE]);
  await releases.refresh();
  // The 500 and the HTML page have both been answered by now, and the state is still the very same
  // object.
  expect(await releases.refresh()).toBe(state);
  expect(told).toEqual([state]);
  await releases.openDownload();
  expect(opened).toEqual([PAGE]);
  // This address starts with https and so gets through the reading of the policy; opening it is
  // what fails, because of the credentials in it.
  await releases.refresh();
  await expect(releases.openDownload()).rejects.toThrow("untrusted_download_url");
});
