import { mkdtemp, realpath } from "node:fs/promises";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AgentSessionEnvelope } from "#lib/desktop/agent.ts";
import { dispatchPrompt } from "../context/dispatch-prompt.ts";
import { createAgentModels } from "../models/resolve.ts";
import type { CreateRuntime } from "../types.ts";
import { createSessionRegistry } from "./registry.ts";

export const CANVAS = { projectId: "film", canvasId: "board" };

export interface Speaker {
  say(text: string): void;
  call(tool: string, args: object): void;
}
/** One answer of a model, piece by piece. */
export type Answer = (speaker: Speaker) => Promise<void> | void;

/** A service that gives the answers of a test, one a request; the last one again and again. */
export async function startModel(...answers: Answer[]) {
  const requests: { messages: unknown[] }[] = [];
  const server = createServer(async (request, response) => {
    const asked = JSON.parse(Buffer.concat(await request.toArray()).toString()) as { messages: unknown[] };
    const answer = answers[Math.min(requests.length, answers.length - 1)];
    requests.push(asked);
    response.writeHead(200, { "content-type": "text/event-stream" });
    let calls = 0;
    await answer?.({
      say: (content) => send(response, { role: "assistant", content }, null),
      call(name, args) {
        const id = `call-${requests.length}-${calls}`;
        const call = { index: calls, id, type: "function", function: { name, arguments: JSON.stringify(args) } };
        calls += 1;
        send(response, { role: "assistant", tool_calls: [call] }, null);
      },
    });
    send(response, {}, calls > 0 ? "tool_calls" : "stop");
    response.end("data: [DONE]\n\n");
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  const config = {
    model: "stand-in",
    baseUrl: `http://127.0.0.1:${port}/v1`,
    apiKey: "a-key-of-the-user",
    apiFormat: "openai",
    agentApiMode: "chat_completions",
    supportsImageInput: true,
  } as const;
  return {
    config,
    requests,
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}

const send = (response: ServerResponse, delta: object, finish_reason: string | null) =>
  response.write(`data: ${JSON.stringify({ id: "1", choices: [{ index: 0, delta, finish_reason }] })}\n\n`);

export const temporaryHome = async () => realpath(await mkdtemp(join(tmpdir(), "agent-")));

/** The registry over a home folder, with the real runtime and none of the host's extensions. */
export function startRegistry(home: string) {
  const sent: AgentSessionEnvelope[] = [];
  const agentFolder = join(home, "agent");
  const models = createAgentModels(join(agentFolder, "models.json"));
  const registry = createSessionRegistry({
    sessionFolder: join(home, "agent-sessions"),
    migrationMarker: join(home, "agent-sessions", "legacy-local-storage-v1.json"),
    agentFolder,
    resolveModel: models.resolve,
    createRuntime: bareRuntime(models),
    dispatch: dispatchPrompt,
    knowledge: {},
    send: (envelope) => sent.push(structuredClone(envelope)),
  });
  return { registry, sent };
}

const bareRuntime =
  (models: ReturnType<typeof createAgentModels>): CreateRuntime =>
  async ({ model, state, ...input }) => {
    const { createAgentSession, DefaultResourceLoader, SettingsManager } = await import(
      "@earendil-works/pi-coding-agent"
    );
    const settingsManager = SettingsManager.inMemory();
    const resourceLoader = new DefaultResourceLoader({
      ...input,
      settingsManager,
      noExtensions: true,
      noSkills: true,
      noPromptTemplates: true,
      noThemes: true,
      noContextFiles: true,
    });
    await resourceLoader.reload();
    const modelRuntime = await models.runtime();
    const created = await createAgentSession({ ...input, model, modelRuntime, settingsManager, resourceLoader });
    const { cwd, agentDir } = input;
    const services = { cwd, agentDir, modelRuntime, settingsManager, resourceLoader, diagnostics: [] };
    return { ...created, services, diagnostics: [] };
  };
