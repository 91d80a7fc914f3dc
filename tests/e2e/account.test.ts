/*
 * Drives the real program against a played cloud and a key store of its own, through signing in,
 * paid requests, version checks and signing out. One program serves the whole run, and the tests
 * build on each other: the session that the first one gains is carried to the last, which signs
 * out. `play` is the script of the cloud, changed while it runs. `page` is replaced at each
 * restart, and the helpers read it at the time of the call.
 */
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { linkBack, playCloud } from "../stand-ins/cloud.ts";
import { type StandIns, startStandIns } from "../stand-ins/server.ts";
import { type KeyStore, startKeyStore } from "../support/key-store.ts";
import { Program } from "../support/program.ts";

const { play, service } = playCloud();
let cloud: StandIns;
let keyStore: KeyStore;
let program: Program;
let page: Page;

beforeAll(async () => {
  // Both must be up before the program, whose environment carries their addresses.
  [cloud, keyStore] = await Promise.all([startStandIns({ first: service }), startKeyStore()]);
  const addresses = { LUMAVANE_CLOUD_URL: cloud.url, LUMAVANE_WEB_URL: cloud.url, LUMAVANE_GATEWAY_URL: cloud.url };
  program = await Program.start({ env: { ...keyStore.env, ...addresses } });
  use(await program.page());
  // The buttons are sought by their English names, and the reload lets the page start with this
  // language.
  await page.evaluate(() => localStorage.setItem("lumavane:locale", "en-US"));
  await page.reload();
});
afterAll(async () => {
  // If `beforeAll` fails halfway, the later variables are still unset, hence the optional calls.
  await program?.dispose();
  await keyStore?.stop();
  await cloud?.close();
});
afterEach(() => {
  play.reply = undefined;
});

/**
 * Must be called after each restart, or the helpers would go on asking the page of the closed
 * program. The time limit belongs to a page, so it is set anew.
 */
function use(opened: Page): void {
  page = opened;
  page.setDefaultTimeout(20_000);
}
const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
const session = () => join(program.home, ".config/lumavane/lumavane-auth-session.json");
const state = () => page.evaluate(async () => (await window.lumavane?.account?.getState())?.state);
/** The addresses that went to the system's browser. */
const opened = () => program.opened();

test("the browser signs in by a link that a second start hands over, and the next start needs no browser", async () => {
  await button("Sign in").click();
  await button("Sign in with Google").click();
  await expect.poll(opened, { timeout: 20_000 }).toHaveLength(1);
  const [address = ""] = await opened();
  const { pathname, searchParams } = new URL(address);
  expect([pathname, [...searchParams.keys()].sort()]).toEqual(["/auth/desktop", ["request_id", "state"]]);

  const link = linkBack(address);
  // A link that differs by one slash goes first. It must neither finish the sign-in nor use it up,
  // as the right link still has to work after it.
  await program.startAgain(link.replace("callback?", "callback/?"));
  expect(await state()).toBe("signing-in");
  await program.startAgain(link);
  await expect.poll(state, { timeout: 20_000 }).toBe("ready");
  await page.getByText("Pro", { exact: true }).first().waitFor();
  const stored = await readFile(session(), "utf8");
  // Nothing but a version and the encrypted part is on the disk; not even the names of the tokens
  // can be read there.
  expect(Object.keys(JSON.parse(stored)).sort()).toEqual(["ciphertext", "version"]);
  expect(stored).not.toMatch(/refresh|access/);

  use(await program.restart());
  await expect.poll(state, { timeout: 20_000 }).toBe("ready");
  // Still the one address from before the restart, so the stored session was enough.
  expect(await opened()).toHaveLength(1);
});

test("a page can't bring its own key to the plan, and hears when the credits are spent", async () => {
  // Answers with the HTTP status when the cloud replied, or with the message of the error when the
  // call was refused.
  const ask = (headers: Record<string, string>, prompt: string) =>
    page.evaluate(
      async ([given, text]) => {
        const body = { kind: "json" as const, value: JSON.stringify({ model: "plan-image", prompt: text }) };
        const request = { id: "one", method: "POST", path: "/v1/media/tasks", timeoutClass: "image" } as const;
        const answer = await window.lumavane?.managedModels
          ?.fetch({ ...request, headers: given, body })
          .catch((failure: Error) => failure.message);
        return typeof answer === "object" ? answer.status : answer;
      },
      [headers, prompt] as const,
    );
  const sent = () => cloud.requests.filter(({ path }) => path === "/v1/media/tasks").length;
  // The array is filled from left to right, so the count is taken after the answer. Zero means
  // that the program refused the header itself, before the cloud heard of it.
  expect([await ask({ Authorization: "Bearer mine" }, "a hill"), sent()]).toEqual(["managed_invalid_request", 0]);
  // This one does reach the cloud, which makes the count 1.
  expect([await ask({}, "a hill [credits]"), sent()]).toEqual(["managed_quota_exhausted", 1]);
  expect(await ask({}, "a hill")).toBe(200);
});

test("a version that is too old is told so until it is put off, and a failed check changes nothing", async () => {
  const check = () => page.evaluate(async () => (await window.lumavane?.appRelease.refresh())?.status);
  play.policy = { minVersion: "0.2.0", latestVersion: "0.3.0", downloadUrl: "https://downloads.test/lumavane" };
  expect(await check()).toBe("force_update");
  const text = "Version v0.1.0 is below the minimum supported version 0.2.0. Please update to 0.3.0 to continue.";
  const dialog = page.getByText(text);
  await dialog.waitFor();
  await page.keyboard.press("Escape");
  // Escape must not close it; only the button puts it off.
  expect(await dialog.isVisible()).toBe(true);
  await button("Remind me later").click();
  await dialog.waitFor({ state: "hidden" });
  await page.reload();
  // Putting it off lasts until the page is loaded again.
  await dialog.waitFor();
  await button("Download update").click();
  await expect.poll(async () => (await opened()).at(-1)).toBe("https://downloads.test/lumavane");
  play.reply = { status: 500 };
  // The check fails with a 500, yet the status of the last good one stays.
  expect(await check()).toBe("force_update");
  await button("Remind me later").click();
  play.reply = undefined;
  // `afterEach` clears the reply but not the policy, so it has to go here.
  play.policy = undefined;
});

test("a silent cloud holds neither the window nor signing out", async () => {
  play.reply = { lost: "silent" };
  use(await program.restart());
  expect(await state()).toBe("loading");
  // Timed inside the page, so that the way between test and browser isn't counted.
  const took = await page.evaluate(async () => {
    const begun = performance.now();
    await window.lumavane?.account?.signOut();
    return performance.now() - begun;
  });
  expect([await state(), existsSync(session())]).toEqual(["signed-out", false]);
  // The cloud is waited for much longer than that.
  expect(took).toBeLessThan(3000);
  play.reply = undefined;
  use(await program.restart());
  // The cloud answers again, and the program still doesn't come back signed in: signing out while
  // it was silent has lasted.
  await expect.poll(state).toBe("signed-out");
});
