import { lookup } from "node:dns/promises";
import { BlockList, isIP, isIPv6 } from "node:net";
import { hasCredentials } from "./window-rules.ts";

const REDIRECTS = [301, 302, 303, 307, 308];
const LONGEST_CHAIN = 20;
/** Nothing that a service could know its users by. */
const HEADERS_FOR_ANYONE = ["accept", "accept-language", "content-type", "user-agent"];

function subnets(...list: [address: string, prefix: number][]): BlockList {
  const block = new BlockList();
  for (const [address, prefix] of list) block.addSubnet(address, prefix, isIPv6(address) ? "ipv6" : "ipv4");
  return block;
}
const THIS_MACHINE = subnets(["127.0.0.0", 8], ["0.0.0.0", 8], ["::", 127]);
const PRIVATE_NETWORKS = subnets(
  ["10.0.0.0", 8],
  ["172.16.0.0", 12],
  ["192.168.0.0", 16],
  ["169.254.0.0", 16],
  ["100.64.0.0", 10],
  ["fc00::", 7],
  ["fe80::", 10],
);

/** How far inside an address lies: 2 for this machine, 1 for a private network, 0 for the rest of the world. */
async function nearness({ hostname }: URL): Promise<number> {
  const name = hostname.replace(/^\[|\]$/g, "");
  // Behind a proxy only that may know the name.
  const addresses = isIP(name) ? [name] : (await lookup(name, { all: true }).catch(() => [])).map((one) => one.address);
  const isIn = (block: BlockList) => addresses.some((one) => block.check(one, isIPv6(one) ? "ipv6" : "ipv4"));
  if (isIn(THIS_MACHINE)) return 2;
  return isIn(PRIVATE_NETWORKS) ? 1 : 0;
}

/** Nobody outside may lead a request to what only this machine or its network can reach. */
export const liesFurtherInside = async (url: URL, namer: URL | null): Promise<boolean> =>
  (await nearness(url)) > (namer ? await nearness(namer) : 0);

export const isWebAddress = (url: URL | null): url is URL =>
  url !== null && ["http:", "https:"].includes(url.protocol) && !hasCredentials(url);

const keepsItsSecrets = (from: URL, to: URL) =>
  from.host === to.host && [from.protocol, "https:"].includes(to.protocol);

/** What is asked of an answer here, whoever fetches it. */
interface Answer {
  status: number;
  headers: Pick<Headers, "get">;
  body: { cancel(): Promise<void> } | null;
}

/**
 * Follows redirects as a browser does, with two limits: no service leads the request further inside than it is itself,
 * and keys don't go to another host.
 */
export async function fetchFollowing<A extends Answer>(
  send: (url: URL, init: RequestInit & { method: string; headers: Headers }) => Promise<A>,
  first: URL,
  init: RequestInit & { method: string; headers: Headers },
): Promise<A> {
  let url = first;
  let request = { ...init, redirect: "manual" as const };
  for (let count = 0; count <= LONGEST_CHAIN; count += 1) {
    const response = await send(url, request);
    const location = response.headers.get("location");
    if (!location || !REDIRECTS.includes(response.status)) return response;
    await response.body?.cancel();
    const next = URL.parse(location, url.href);
    if (!isWebAddress(next)) throw new Error("The service leads to an address that can't be asked");
    if (await liesFurtherInside(next, first)) {
      throw new Error("The service leads into this machine or a private network");
    }
    const headers = new Headers(request.headers);
    if (!keepsItsSecrets(url, next)) {
      for (const name of [...headers.keys()]) if (!HEADERS_FOR_ANYONE.includes(name)) headers.delete(name);
    }
    request = { ...request, headers };
    if (becomesGet(response.status, request.method)) {
      headers.delete("content-type");
      request = { ...request, method: "GET", body: undefined };
    }
    url = next;
  }
  throw new Error("The service leads in circles");
}

const becomesGet = (status: number, method: string) =>
  status === 303 ? !/^(get|head)$/i.test(method) : status < 303 && /^post$/i.test(method);
