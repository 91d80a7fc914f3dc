import { randomUUID } from "node:crypto";
import { mkdtemp, realpath, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AgentSessionEnvelope } from "#lib/desktop/agent.ts";
import { startStandIns } from "../../../tests/stand-ins/server.ts";
import { planScenes, type Scene } from "../../../tests/stand-ins/text-model.ts";
import { dispatchPrompt } from "../context/dispatch-prompt.ts";
import { createApprovalBroker } from "../extensions/approvals.ts";
import { createUserInputBroker } from "../extensions/user-input.ts";
import { createAgentModels } from "../models/resolve.ts";
import { createRuntimeFactory, type RuntimeParts } from "../runtime.ts";
import { createSessionRegistry, type RegistryOptions } from "./registry.ts";

export const CANVAS = { projectId: "film", canvasId: "board" };

/**
 * The system's temporary folder may itself be reached through a link, as on macOS. Sessions work
 * with resolved paths, so the home is resolved too and the two can be compared.
 */
export const temporaryHome = async () => realpath(await mkdtemp(join(tmpdir(), "agent-")));

/** What is kept of conversations may still be on its way into it. */
export const removeHome = (home: string) => rm(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });

/** A played model that answers as planned. */
export async function startModel(...scenes: Scene[]) {
  const { url, requests, close } = await startStandIns();
  // The scenes are filed under this key, so a fresh one for each model keeps the plans of several
  // models apart.
  const apiKey = randomUUID();
  planScenes(apiKey, scenes);
  return {
    requests,
    close,
    config: {
      model: "gpt-5.5",
      baseUrl: url,
      apiKey,
      apiFormat: "openai",
      agentApiMode: "chat_completions",
      supportsImageInput: true,
    } as const,
  };
}

/** The registry over a home folder, with the real runtime. */
export function startRegistry(
  home: string,
  parts: Partial<RuntimeParts> = {},
  knowledge: RegistryOptions["knowledge"] = {},
) {
  const sent: AgentSessionEnvelope[] = [];
  // Copied at once, because a payload may be state that the session goes on changing.
  const send = (envelope: AgentSessionEnvelope) => void sent.push(structuredClone(envelope));
  const broker = { send, onWaitingChange: () => {} };
  const approvals = createApprovalBroker(broker);
  const userInput = createUserInputBroker(broker);
  const agentFolder = join(home, "agent");
  const models = createAgentModels(join(agentFolder, "models.json"));
  const registry = createSessionRegistry({
    sessionFolder: join(home, "agent-sessions"),
    migrationMarker: join(home, "marker.json"),
    agentFolder,
    home,
    resolveModel: models.resolve,
    createRuntime: createRuntimeFactory({
      models,
      approvals,
      userInput,
      send,
      ownData: join(home, "own-data"),
      ...parts,
    }),
    dispatch: dispatchPrompt,
    knowledge,
    send,
  });
  return { registry, sent, approvals, userInput };
}
