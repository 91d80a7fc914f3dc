import * as http from "node:http";
import * as tls from "node:tls";

interface Dispatcher {
  dispatch(options: object, handler: object): boolean;
}

const THIS_MACHINE = "localhost,127.0.0.1,[::1]";

/** Requests follow the proxy settings of the environment; those to this machine need no proxy. */
export function followProxySettings(env: NodeJS.ProcessEnv): () => void {
  // Node 22 doesn't know it.
  if (!("setGlobalProxyFromEnv" in http)) return () => {};
  const exceptions = [env.no_proxy || env.NO_PROXY, THIS_MACHINE].filter(Boolean).join();
  return http.setGlobalProxyFromEnv({ ...env, no_proxy: exceptions, NO_PROXY: exceptions });
}

let windowIsThere: Promise<unknown> = Promise.resolve();
let trusted: Promise<void> | undefined;

/** Node trusts its own certificates alone. Reading the system's takes a moment, so the first request does it. */
export const trustSystemCertificates = (): Promise<void> =>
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
    await trustSystemCertificates();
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
