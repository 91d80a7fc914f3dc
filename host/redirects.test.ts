/*
 * Runs fetchFollowing against a pretended web, so no HTTP request is really sent. `follow` gives
 * it a sender that looks each address up in a table, answers with a redirect or a plain response,
 * and records what it was asked. The tests then judge that record, or the refusal that ends the
 * chain.
 */
import { expect, test } from "vitest";
import { fetchFollowing } from "./redirects.ts";

interface Sent {
  url: string;
  method?: string;
  headers: Record<string, string>;
  body?: unknown;
}

/** Sends a request into a small web where some addresses lead to others; gives what was asked there. */
async function follow(first: string, moves: Record<string, string>, status = 307): Promise<Sent[]> {
  const sent: Sent[] = [];
  const send = async (input: unknown, init?: RequestInit) => {
    const url = String(input);
    // Headers gives names back in lower case, so the tests expect "x-api-key" for "X-Api-Key".
    sent.push({ url, method: init?.method, headers: Object.fromEntries(new Headers(init?.headers)), body: init?.body });
    const location = moves[url];
    return location ? new Response("moved", { status, headers: { location } }) : new Response("there");
  };
  const headers = new Headers({ "X-Api-Key": "k", "Content-Type": "text/plain" });
  await fetchFollowing(send as typeof fetch, new URL(first), { method: "POST", headers, body: "text" });
  return sent;
}

const OUTSIDE = "https://93.184.216.34/";

test.each([
  [OUTSIDE, "http://127.0.0.1:7860/"],
  [OUTSIDE, "http://localhost/"],
  [OUTSIDE, "http://2130706433/"],
  [OUTSIDE, "http://[::1]/"],
  [OUTSIDE, "http://[::ffff:127.0.0.1]/"],
  [OUTSIDE, "http://0.0.0.0/"],
  [OUTSIDE, "http://192.168.1.1/"],
  [OUTSIDE, "http://169.254.169.254/"],
  [OUTSIDE, "http://[fd00::1]/"],
  ["http://192.168.1.1/", "http://127.0.0.1/"],
  [OUTSIDE, "file:///etc/passwd"],
  [OUTSIDE, "https://me:pw@93.184.216.35/"],
  [OUTSIDE, OUTSIDE],
])("no service on %s leads to %s", async (first, target) => {
  await expect(follow(first, { [first]: target })).rejects.toThrow("The service leads");
});

test("a service on this machine may lead to itself and outside", async () => {
  // Nearness is 2 for both local addresses and 0 outside: no step goes further inside than the
  // first address.
  const moves = { "http://127.0.0.1:1/": "http://localhost:2/", "http://localhost:2/": OUTSIDE };
  expect((await follow("http://127.0.0.1:1/", moves)).at(-1)?.url).toBe(OUTSIDE);
});

test("keys stay with their host, also when the way comes back to it", async () => {
  const own = "https://93.184.216.34/v2";
  const [, moved] = await follow(OUTSIDE, { [OUTSIDE]: "/v2" });
  expect(moved).toEqual({
    url: own,
    method: "POST",
    headers: { "x-api-key": "k", "content-type": "text/plain" },
    body: "text",
  });
  for (const other of ["https://93.184.216.35/", "https://93.184.216.34:8443/", "http://93.184.216.34/"]) {
    // The first hop drops the key, and the next request is built from the headers that remain, so
    // coming back can't restore it.
    const [, there, back] = await follow(OUTSIDE, { [OUTSIDE]: other, [other]: own });
    expect([there?.headers, back?.headers]).toEqual([
      { "content-type": "text/plain" },
      { "content-type": "text/plain" },
    ]);
  }
});

test("after 302 and 303 a form has been sent, and its result is only asked for", async () => {
  for (const status of [302, 303]) {
    const [, result] = await follow(OUTSIDE, { [OUTSIDE]: "/result" }, status);
    expect(result).toMatchObject({ method: "GET", headers: { "x-api-key": "k" }, body: undefined });
  }
});
