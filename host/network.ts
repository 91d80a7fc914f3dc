import http from "node:http";
import https from "node:https";
import * as tls from "node:tls";
import { findSystemProxy, isException, type ProxySettings } from "./system-proxy.ts";

interface Dispatcher {
  dispatch(options: object, handler: object): boolean;
}

const THIS_MACHINE = ["localhost", "127.0.0.1", "[::1]"];

let isKnown: Promise<unknown> = Promise.resolve();
let takeDirectly = async (_host: string): Promise<void> => {};

/** Requests follow the proxy of the environment, or else of the system, as the browser's do; this machine needs none. */
export function followProxy(env: NodeJS.ProcessEnv, findSystem: typeof findSystemProxy = findSystemProxy): void {
  isKnown = follow(env, findSystem).catch((error) => console.error("[network] the system's proxy:", error));
}

async function follow(env: NodeJS.ProcessEnv, findSystem: typeof findSystemProxy): Promise<void> {
  const proxy = readEnvironment(env) ?? (await findSystem());
  if (!proxy) return;
  const direct = new Set([...THIS_MACHINE, env.no_proxy || env.NO_PROXY || ""].filter(Boolean));
  await sendThrough(proxy, direct);
  // Node's own lists know neither "192.168.*" nor "<local>": such a host is named once it is asked.
  takeDirectly = async (host) => {
    if (direct.has(host) || !isException(host, proxy.exceptions)) return;
    direct.add(host);
    await sendThrough(proxy, direct);
  };
}

function readEnvironment(env: NodeJS.ProcessEnv): ProxySettings | undefined {
  const [forHttp, forHttps] = [env.http_proxy || env.HTTP_PROXY, env.https_proxy || env.HTTPS_PROXY];
  if (!forHttp && !forHttps) return undefined;
  return { ...(forHttp && { http: forHttp }), ...(forHttps && { https: forHttps }), exceptions: [] };
}

async function sendThrough(proxy: ProxySettings, direct: ReadonlySet<string>): Promise<void> {
  const noProxy = [...direct].join();
  const env = { http_proxy: proxy.http, https_proxy: proxy.https, no_proxy: noProxy };
  // Node 22 doesn't know it.
  const { setGlobalProxyFromEnv } = http as Partial<typeof http>;
  if (setGlobalProxyFromEnv) return void setGlobalProxyFromEnv(env);
  const { EnvHttpProxyAgent, setGlobalDispatcher } = await import("undici");
  setGlobalDispatcher(new EnvHttpProxyAgent({ httpProxy: proxy.http, httpsProxy: proxy.https, noProxy }));
  const options = { keepAlive: true, proxyEnv: env };
  http.globalAgent = new http.Agent(options);
  https.globalAgent = new https.Agent(options);
}

/** To be awaited before each request that doesn't go through `fetch`. */
export async function prepareRequest(address: string | URL): Promise<void> {
  await isKnown;
  await takeDirectly(new URL(address).hostname);
  // One without encryption may lead to an address that needs them.
  await trustSystemCertificates();
}

let windowIsThere: Promise<unknown> = Promise.resolve();
let trusted: Promise<void> | undefined;

/** Node trusts its own certificates alone. Reading the system's takes a moment, so the first request does it. */
const trustSystemCertificates = (): Promise<void> =>
  (trusted ??= windowIsThere
    .then(() => {
      const certificates = [...tls.getCACertificates("default"), ...tls.getCACertificates("system")];
      tls.setDefaultCACertificates([...new Set(certificates)]);
    })
    .catch((error) => console.error("[network] the system's certificates:", error)));

/** What the program asks while it starts shall not hold up the window with them. */
export function sendTrustingSystem(window: Promise<unknown>): void {
  windowIsThere = window;
  const send = globalThis.fetch;
  globalThis.fetch = async (input, init) => {
    await prepareRequest(input instanceof Request ? input.url : input);
    return send(input, init);
  };
}

/** Node gives up after five silent minutes; some models think longer before their first word. */
export function withoutSilenceLimit(send: typeof fetch): typeof fetch {
  const dispatcher: Dispatcher = {
    dispatch: (options, handler) =>
      currentDispatcher().dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler),
  };
  return (input, init) => send(input, Object.assign({}, init, { dispatcher }));
}

/** The one that Node's own requests go through, kept under this name for all who bring their own. */
const currentDispatcher = () =>
  (globalThis as unknown as Record<symbol, Dispatcher>)[Symbol.for("undici.globalDispatcher.1")] as Dispatcher;
