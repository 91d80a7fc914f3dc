/*
 * Puts the subscription's parts together and opens them to the windows and the agent's sessions.
 * Account, renewals and models work on one credential store, and the models, the model list and
 * the picture tool all ask the same account whether it is ready. Starting also changes the
 * process's global fetch, so whoever starts this must call stop to undo it.
 */
import { join } from "node:path";
import type { AgentSession, ToolDefinition } from "@earendil-works/pi-coding-agent";
import { isFilledText, isText } from "#lib/agent/plain.ts";
import { AGENT } from "#lib/desktop/agent.ts";
import type { AgentAttachmentImport } from "#lib/desktop/agent-canvas.ts";
import { CHATGPT } from "#lib/desktop/chatgpt.ts";
import { noArguments, pushTo } from "../../channels.ts";
import type { HostContext } from "../../context.ts";
import { withoutSilenceLimit } from "../../network.ts";
import { requestCanvasImage } from "../canvas/images.ts";
import type { AgentFiles } from "../files/start.ts";
import type { SignedInModels } from "../models/resolve.ts";
import type { SessionRuntimeState } from "../types.ts";
import { createChatGptAccount } from "./account.ts";
import { createCredentialStore } from "./credentials.ts";
import { createPictureTool } from "./picture-tool.ts";
import { createSubscriptionModels, loadModels, loadSignIn } from "./provider.ts";
import { createRenewals } from "./renewals.ts";
import { atOrigin, routeSignInRequests } from "./sign-in-requests.ts";

export interface ChatGptOptions {
  files: AgentFiles;
  /** Ends what runs on the subscription. */
  stopWork(): Promise<void>;
  callbackHost?: string | undefined;
}

/** The user's ChatGPT subscription: signing in and out, its models for the agent, and pictures on the canvas. */
export async function startChatGpt(
  host: HostContext,
  { files, stopWork, callbackHost }: ChatGptOptions,
): Promise<{
  stop(): Promise<void>;
  models: Required<Pick<SignedInModels, "credentials" | "chatgpt">>;
  tool(state: SessionRuntimeState, session: () => AgentSession | undefined): ToolDefinition;
}> {
  const { shell, windows, folders } = host;
  // From here until restore runs, sign-in requests made through the global fetch go to the host's
  // origin for that service.
  const restore = routeSignInRequests(shell.fetch, host.serviceOrigin("chatgpt-sign-in"));
  const credentials = createCredentialStore(join(folders.data, "agent", "chatgpt-auth.enc.json"), shell.secrets);
  // Must share the store with the account: a renewed sign-in is written only while the stored
  // token is still the one that was spent.
  const renewals = createRenewals(credentials);
  const account = createChatGptAccount({
    credentials,
    canKeep: shell.secrets.available,
    loadSignIn,
    openExternal: shell.openExternal,
    onStatus: pushTo(windows.recipients, CHATGPT.onStatusChanged),
    stopWork,
    callbackHost,
  });
  const send = withoutSilenceLimit(shell.fetch);
  // Only path and query of the runtime's address are kept; the origin is the one the host names,
  // looked up for each request.
  const sendToBackEnd: typeof fetch = (input, init) =>
    send(atOrigin(host.serviceOrigin("chatgpt"), new URL(String(input))), init);
  const sendEnvelope = pushTo(windows.recipients, AGENT.onSessionEvent);

  const door = host.door.with({ refusal: "untrusted_sender" });
  const removers = [
    door.handle(CHATGPT.getStatus, noArguments, account.getStatus),
    door.handle(CHATGPT.signIn, noArguments, account.signIn),
    door.handle(CHATGPT.cancelSignIn, noArguments, account.cancelSignIn),
    door.handle(CHATGPT.respond, readAnswer, ([id, value]) => account.respond(id, value)),
    door.handle(CHATGPT.signOut, noArguments, account.signOut),
    door.handle(CHATGPT.getModels, noArguments, async () => {
      // Being signed out is no error here: the list is just empty. The same question follows the
      // loading, because the user may sign out during it.
      if (!(await account.isReady())) return [];
      const models = (await loadModels()).filter(({ input }) => input.includes("text"));
      if (!(await account.isReady())) return [];
      // A model with the inputs "text" and "image" is listed with supportsImageInput true; one
      // with "image" alone was filtered out above.
      return models.map(({ id, name, input }) => ({ id, name, supportsImageInput: input.includes("image") }));
    }),
  ];

  return {
    models: createSubscriptionModels({ credentials, renewals, isReady: account.isReady, send: sendToBackEnd }),
    // Each call makes a tool bound to one session's state, which decides whose canvas is read and
    // where pictures are sent.
    tool: (state, session) =>
      createPictureTool({
        session,
        isReady: account.isReady,
        readPicture: (reference, signal) =>
          requestCanvasImage(host, { scope: state.scope, ...reference, detail: "original" }, signal),
        send: (path, init) => send(new URL(path, host.serviceOrigin("chatgpt")), init),
        save: (bytes) => files.savePicture(state, bytes),
        place(attachment) {
          // This only announces the picture to the windows; nothing here waits for the import.
          const payload: AgentAttachmentImport = { type: "attachment_import", attachment };
          sendEnvelope({ sessionId: state.sessionId, kind: "attachment_import", payload });
        },
      }),
    async stop() {
      // The order matters: first no window can start anything new, then the account is closed,
      // then renewals under way get up to three seconds to be stored. The global fetch comes back
      // last, so that a renewal still running keeps its route.
      for (const remove of removers) remove();
      account.dispose();
      await renewals.settled();
      restore();
    },
  };
}

function readAnswer([id, value]: unknown[]): [string, string] {
  // Throwing here keeps account.respond from ever getting an unchecked pair.
  if (!isFilledText(id) || !isText(value)) throw new Error("invalid_auth_response");
  return [id, value];
}
