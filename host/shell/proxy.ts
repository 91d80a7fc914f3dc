import { setGlobalProxyFromEnv } from "node:http";

const OWN_MACHINE = ["localhost", "127.0.0.1", "::1"];

/**
 * Sends the host's requests through the proxy that the environment names, as the browser does with the page's. Model
 * servers on this machine are asked directly even when the environment forgets to say so. Gives its undo back.
 */
export function followProxySettings(env: NodeJS.ProcessEnv): () => void {
  const named = (name: string) => env[name.toLowerCase()] || env[name];
  const [http, https, except] = ["HTTP_PROXY", "HTTPS_PROXY", "NO_PROXY"].map(named);
  if (!http && !https) return () => {};
  try {
    return setGlobalProxyFromEnv({
      HTTP_PROXY: http,
      HTTPS_PROXY: https,
      NO_PROXY: [except, ...OWN_MACHINE].filter(Boolean).join(","),
    });
  } catch (error) {
    console.error("[shell] the proxy settings can't be used:", error);
    return () => {};
  }
}
