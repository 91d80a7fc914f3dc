/*
 * Builds the bridge from the tables in `SECTIONS`. Each table becomes an object of methods, with
 * the checks that `CHECKS` has under the same name, and the agent's two sections are then wrapped
 * once more. The environment of the transport decides whether the account and the managed models
 * are part of the result.
 */
import type { ChannelTable } from "#lib/desktop/channel.ts";
import { SECTIONS } from "#lib/desktop/sections.ts";
import type { LumavaneBridge, Sections } from "#lib/desktop/types.ts";
import { createAgentBridge, createAgentMemoryBridge } from "./agent.ts";
import * as guards from "./guards.ts";
import { type Checks, createMethods } from "./methods.ts";
import type { BridgeTransport } from "./transport/types.ts";

/**
 * Goes by the names of sections and methods. `onChanged` needs the same check as the questions
 * beside it, or a state refused as an answer could still arrive as a push.
 */
const CHECKS: { [Name in keyof typeof SECTIONS]?: Checks<(typeof SECTIONS)[Name]> } = {
  account: {
    getState: guards.assertTokenFreeAccountState,
    getReferralInfo: guards.assertReferralInfo,
    onChanged: guards.assertTokenFreeAccountState,
  },
  appRelease: {
    getState: guards.assertAppReleaseState,
    refresh: guards.assertAppReleaseState,
    onChanged: guards.assertAppReleaseState,
  },
  managedModels: { listModels: guards.assertManagedModels, fetch: guards.assertManagedResponse },
};

/** The object `window.lumavane`. It keeps nothing of the program: each method is one message to the host. */
export function createBridge(transport: BridgeTransport): LumavaneBridge {
  // These two are taken out first, or the spread of `sections` below would include them whatever
  // the configuration says.
  const { account, managedModels, ...sections } = createSections(transport);
  const { platform, runtimeConfig, keptSettings } = transport.environment;
  return {
    ...sections,
    ...(runtimeConfig.LUMAVANE_CLOUD_URL ? { account } : {}),
    ...(runtimeConfig.LUMAVANE_GATEWAY_URL ? { managedModels } : {}),
    agent: createAgentBridge(transport, sections.agent),
    agentMemory: createAgentMemoryBridge(sections.agentMemory),
    ...(keptSettings !== undefined && { keptSettings }),
    platform,
  };
}

function createSections(transport: BridgeTransport): Sections {
  const tables = Object.entries(SECTIONS) as [keyof typeof SECTIONS, ChannelTable][];
  return Object.fromEntries(
    tables.map(([name, table]) => [name, createMethods(transport, table, CHECKS[name])]),
  ) as unknown as Sections;
}
