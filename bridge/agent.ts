import type { AgentEnvelopeKind, CanvasImageRequest } from "#lib/desktop/agent.ts";
import { AGENT_CHANNELS, FETCH_ABORT_CHANNEL, FETCH_CHANNEL, WORKSPACE_CHANNELS } from "#lib/desktop/channels.ts";
import type { AgentBridge } from "#lib/desktop/types.ts";
import type { Calls } from "./calls.ts";
import { createCanvasImageReaderSlot } from "./image-reader.ts";
import type { BridgeTransport } from "./transport/types.ts";

const CH = AGENT_CHANNELS;
const EVENT_KINDS: readonly AgentEnvelopeKind[] = ["agent", "ops", "attachment_import", "error"];

export function createAgentBridge(transport: BridgeTransport, { call, tell, subscribe }: Calls): AgentBridge {
  const images = createCanvasImageReaderSlot();
  transport.onPortRequest(CH.canvasImageRequest, (request, port) => {
    void images.answer(request as CanvasImageRequest, port);
  });
  const onSessionEvent = subscribe(CH.event);
  return {
    listSessions: call(CH.listSessions, 1),
    createSession: call(CH.createSession, 1),
    openSession: call(CH.openSession, 1),
    closeSession: call(CH.closeSession, 1),
    readSessionEntries: call(CH.readSessionEntries, 2),
    prompt: call(CH.prompt, 3),
    abort: call(CH.abort, 1),
    compact: call(CH.compact, 1),
    respondToUserInput: call(CH.respondToUserInput, 3),
    setApprovalMode: call(CH.setApprovalMode, 2),
    respondToApproval: call(CH.respondToApproval, 3),
    ensureProjectWorkspace: call(WORKSPACE_CHANNELS.ensure, 2),
    setCanvasSnapshot: tell(CH.setCanvasSnapshot, 2),
    setProjects: tell(CH.setProjects, 1),
    setGenerationStatus: tell(CH.setGenerationStatus, 1),
    setModels: tell(CH.setModels, 1),
    setScriptEntities: tell(CH.setScriptEntities, 1),
    sendOpsReceipts: call(CH.opsReceipt, 3),
    setCanvasImageReader: images.install,
    importLegacySessions: call(CH.importLegacySessions, 1),
    setModelConfig: call(CH.setModelConfig, 1),
    onEvent: (listener) =>
      onSessionEvent(({ kind, payload }) => {
        if (EVENT_KINDS.includes(kind)) listener(payload);
      }),
    onSessionEvent,
    waitForIdle: call(CH.waitForIdle, 1),
    registerFiles: call(CH.registerFiles, 2),
    readFile: call(CH.readFile, 2),
    listFolder: call(CH.listFolder, 3),
    fetch: call(FETCH_CHANNEL, 1),
    abortFetch: call(FETCH_ABORT_CHANNEL, 1),
  };
}
