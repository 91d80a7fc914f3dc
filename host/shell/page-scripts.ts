import type { BridgeEnvironment } from "../../bridge/transport/types.ts";

export interface PageScripts {
  /** Built from the bridge's sources, each one self-contained. */
  bridge: string;
  relay: string;
  courier: string;
}

/**
 * The scripts that run before any code of the page, and where. Frames inside the page and documents of any other origin
 * get nothing of them.
 */
export function wrapPageScripts(
  scripts: PageScripts,
  {
    origin,
    address,
    witness,
    environment,
  }: { origin: string; address: string; witness: string; environment: BridgeEnvironment },
) {
  const wrap = (values: Record<string, unknown>, source: string) => {
    const constants = Object.entries(values).map(([name, value]) => `const ${name} = ${JSON.stringify(value)};`);
    return `(() => {
if (self !== top || location.origin !== ${JSON.stringify(origin)}) return;
${constants.join("\n")}
${source}
})();`;
  };
  return [
    {
      source: wrap(
        { BRIDGE_ENVIRONMENT: environment },
        `${scripts.bridge}\n${ASK_BEFORE_LEAVING}\n${STAY_IN_THE_BROWSER}`,
      ),
    },
    // In a world of its own: the page's code can't read the address with the window's secret.
    { source: wrap({ HOST_ADDRESS: address, COURIER: scripts.courier }, scripts.relay), worldName: "lumavane" },
    { source: wrap({ WITNESS_ADDRESS: witness }, ADD_WITNESS), worldName: "lumavane" },
  ];
}

/** Once the page stands: it must not wait for this frame. */
const ADD_WITNESS = `addEventListener("load", () => {
  const frame = document.createElement("iframe");
  frame.hidden = true;
  frame.src = WITNESS_ADDRESS;
  document.documentElement.append(frame);
});`;

/** Makes the browser ask before the page goes: the host answers, the user never sees that question. */
const ASK_BEFORE_LEAVING = `addEventListener("beforeunload", (event) => event.preventDefault());`;

/** Addresses of other kinds, "mailto:" too, make the browser ask whether to start another program. */
const STAY_IN_THE_BROWSER = `globalThis.navigation?.addEventListener("navigate", (event) => {
  if (!/^(https?|blob|data|about):/.test(event.destination.url)) event.preventDefault();
});`;
