import * as http from "node:http";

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
