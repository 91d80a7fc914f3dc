/*
 * Adds to the plain channel methods what a table of channels can't express: answers to picture
 * requests that the host starts, a second event listener that gets payloads only, and memory calls
 * with their scope filled in. The handler for pictures is registered when the bridge is made, so a
 * request gets an answer even before the page has installed a reader.
 */
import { AGENT, type AgentEnvelopeKind, type CanvasImageRequest } from "#lib/desktop/agent.ts";
import type { AgentBridge, AgentMemoryBridge, Sections } from "#lib/desktop/types.ts";
import { createCanvasImageReaderSlot } from "./image-reader.ts";
import type { BridgeTransport } from "./transport/types.ts";

const EVENT_KINDS: readonly AgentEnvelopeKind[] = ["agent", "ops", "attachment_import", "error"];

export function createAgentBridge(transport: BridgeTransport, methods: Sections["agent"]): AgentBridge {
  const images = createCanvasImageReaderSlot();
  transport.onPortRequest(AGENT.canvasImage.channel, (request, port) => {
    void images.answer(request as CanvasImageRequest, port);
  });
  return {
    ...methods,
    setCanvasImageReader: images.install,
    // Built on `onSessionEvent`, so the function it gives back ends this subscription. Kinds
    // outside `EVENT_KINDS`, such as `approval_request`, reach session listeners only.
    onEvent: (listener) =>
      methods.onSessionEvent(({ kind, payload }) => {
        if (EVENT_KINDS.includes(kind)) listener(payload);
      }),
  };
}

export function createAgentMemoryBridge({ read, write }: Sections["agentMemory"]): AgentMemoryBridge {
  return {
    readUser: () => read("user"),
    writeUser: (content, before) => write({ scope: "user", mode: "replace", content, before }),
    readProject: (workspacePath) => read("project", workspacePath),
    writeProject: (workspacePath, content, before) =>
      write({ scope: "project", workspacePath, mode: "replace", content, before }),
  };
}
