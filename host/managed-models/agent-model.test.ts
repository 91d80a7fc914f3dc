import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { AgentSessionSummary } from "#lib/desktop/agent.ts";
import { playCloud } from "../../tests/stand-ins/cloud.ts";
import { startStandIns } from "../../tests/stand-ins/server.ts";
import { CANVAS } from "../agent/sessions/test-agent.ts";
import { createSessionStore } from "../cloud/session-store.ts";
import { startHost } from "../main.ts";
import { createFakeShell } from "../shell/fake.ts";

test("the agent works on the plan, also after its key was refused, and no longer once the user signs out", async () => {
  // Keeps the output quiet and also records it: the credentials write their `managed_resolve`
  // lines to `console.error`.
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const { play, service } = playCloud();
  const credits = { areSpent: false };
  const session = { isOver: false };
  // Looked up on each request, so flipping a flag changes the answers in mid-session. `isOver`
  // refuses every path, `areSpent` only the chat.
  const cloud = await startStandIns({
    first(request, origin) {
      if (session.isOver) return { status: 401, body: { error: "over" } };
      return credits.areSpent && request.path === "/v1/chat/completions"
        ? { status: 403, body: { error: "insufficient credit" } }
        : service(request, origin);
    },
  });
  const home = mkdtempSync(join(tmpdir(), "host-"));
  const shell = createFakeShell({ userDataDir: home });
  const store = createSessionStore(join(home, "lumavane-auth-session.json"), shell.secrets);
  // Written before the host starts, so that it finds a signed-in device.
  await store.change(() => ({ refreshToken: "refresh.device.0", deviceId: "device" }));
  const env = { LUMAVANE_CLOUD_URL: cloud.url, LUMAVANE_WEB_URL: cloud.url, LUMAVANE_GATEWAY_URL: cloud.url };
  await startHost(shell, { env, platform: "linux" }, home);
  const ask = <T>(channel: string, ...args: unknown[]) => shell.windows[0]?.page.invoke(channel, ...args) as Promise<T>;
  try {
    const { sessionId } = await ask<AgentSessionSummary>("agent:create-session", { scope: CANVAS });
    const managed = { credentialMode: "lumavane", apiFormat: "openai", agentApiMode: "chat_completions" };
    await ask("agent:set-model-config", { ...managed, model: "plan-text" });
    const prompt = (text: string) => ask("agent:prompt", sessionId, text, undefined);
    const answered = () =>
      cloud.requests.filter(({ path, key }) => path === "/v1/chat/completions" && key === play.gatewaySecret).length;
    expect([await prompt("Hello"), answered()]).toEqual([{ ok: true }, 1]);
    const lines = log.mock.calls.map(([line]) => String(line)).filter((line) => line.includes("managed_resolve"));
    // No usable key was there yet, so the first prompt had to wait for one: `blocking`.
    expect(lines).toEqual([expect.stringMatching(/^{"event":"managed_resolve","cache":"blocking","ms":\d+}$/)]);
    play.gatewaySecret = "revoked";
    // Still 1, not 2: the filter compares with the newest secret, so "Hello", sent with the old
    // one, no longer counts.
    expect([await prompt("Again"), answered()]).toEqual([{ ok: true }, 1]);
    credits.areSpent = true;
    await prompt("And again");
    const told = () => JSON.stringify(shell.windows[0]?.page.pushes).match(/"errorMessage":"[^"]*"/g);
    // The server said "insufficient credit"; `sendForAgent` puts the code in its place.
    expect(told()?.at(-1)).toContain("403: managed_quota_exhausted");
    session.isOver = true;
    await prompt("Still there?");
    // The renewal fails too, and `sendForAgent` turns that failure into a 401 answer instead of
    // throwing.
    expect(told()?.at(-1)).toContain("401: session_revoked");
    await ask("account:sign-out");
    expect(await prompt("Once more")).toEqual({ ok: false, error: "signed_out" });
  } finally {
    log.mockRestore();
    shell.quit();
    await shell.exited;
    await cloud.close();
  }
});
