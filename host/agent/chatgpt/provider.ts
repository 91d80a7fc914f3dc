import type { Api, CredentialStore, OAuthAuth, Provider, StreamOptions } from "@earendil-works/pi-ai";
import type { ModelRuntime } from "@earendil-works/pi-coding-agent";
import { CHATGPT_PROVIDER } from "../sessions/tool-selection.ts";
import type { AgentModel } from "../types.ts";
import type { Renewals } from "./renewals.ts";

/** The runtime's own description of the subscription. It alone loads fast, without the runtime. */
async function loadDescription() {
  const { openaiCodexProvider } = await import("@earendil-works/pi-ai/providers/openai-codex");
  return openaiCodexProvider();
}

export const loadModels = async () => (await loadDescription()).getModels();

export async function loadSignIn(): Promise<OAuthAuth> {
  const { oauth } = (await loadDescription()).auth;
  if (!oauth) throw new Error("login_failed");
  return {
    ...oauth,
    async refresh(credential, signal) {
      try {
        return await oauth.refresh(credential, signal);
      } catch (failure) {
        // The runtime's text may hold the service's whole answer, with the keys in it, and would be shown and stored.
        const isOffline = failure instanceof Error && failure.message.includes("chatgpt_network_failed");
        throw new Error(isOffline ? "chatgpt_network_failed" : "chatgpt_auth_required");
      }
    },
  };
}

/** The subscription as the agent uses it: asked over plain requests, each through `send`. */
async function loadProvider({ send, renewals }: Pick<SubscriptionOptions, "send" | "renewals">): Promise<Provider> {
  const [provider, oauth] = await Promise.all([loadDescription(), loadSignIn()]);
  const own = <Options extends StreamOptions>(options?: Options) => ({
    ...options,
    transport: "sse" as const,
    fetch: send,
  });
  return {
    ...provider,
    auth: { oauth: { ...oauth, refresh: renewals.refresh(oauth.refresh) } },
    stream: (model, context, options) => provider.stream(model as never, context, own(options) as never),
    streamSimple: (model, context, options) => provider.streamSimple(model as never, context, own(options)),
  } satisfies Provider<Api>;
}

interface SubscriptionOptions {
  credentials: CredentialStore;
  renewals: Renewals;
  isReady(): Promise<boolean>;
  send: typeof fetch;
}

/** The subscription's models for the agent, with what the runtime needs for them. */
export function createSubscriptionModels({ credentials, isReady, ...options }: SubscriptionOptions) {
  const registrations = new WeakMap<ModelRuntime, Promise<void>>();
  let isInUse = false;
  const mustBeReady = async () => {
    if (!(await isReady())) throw new Error("chatgpt_auth_required");
  };
  return {
    /**
     * The runtime looks for every sign-in whenever a session begins, whatever its model is. That must not wait until the
     * user has unlocked the key store.
     */
    credentials: {
      ...credentials,
      read: async (id, options) => (isInUse ? credentials.read(id, options) : undefined),
      list: async (options) => (isInUse ? credentials.list(options) : []),
    } satisfies CredentialStore,

    async chatgpt(runtime: ModelRuntime, id: string): Promise<AgentModel> {
      await mustBeReady();
      isInUse = true;
      const registration =
        registrations.get(runtime) ??
        loadProvider(options).then((provider) => runtime.registerNativeProvider(provider));
      registrations.set(runtime, registration);
      await registration;
      const model = runtime.getModel(CHATGPT_PROVIDER, id);
      if (!model?.input.includes("text")) throw new Error("chatgpt_model_unavailable");
      // The user may have signed out meanwhile.
      await mustBeReady();
      return model;
    },
  };
}
