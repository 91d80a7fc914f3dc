import type { AiConfig, ChannelModel } from "../../types/ai-config.ts";
import type { ChannelInput } from "../config/channels.ts";
import { resolveModelConfig } from "../config/model-config.ts";
import { routeOfModel } from "../entry/generate-media.ts";
import { standInUser } from "../shared/stand-ins.ts";
import type { AdapterContext, RemoteMediaAdapter, RemoteQueryResult } from "./contract.ts";
import { getMediaAdapter } from "./registry.ts";

export const FRAME = `data:image/png;base64,${btoa("a picture")}`;

type Given = Partial<AdapterContext> & { settings?: Partial<AiConfig> };

/** A user of one model, with the adapter that its route names. */
export function taskUser(
  key: string,
  name: string,
  { capability = "video", ...channel }: ChannelInput & Partial<ChannelModel>,
) {
  const standIn = standInUser(key, channel);
  // `settings` changes the configuration before it is resolved, while all other given fields
  // replace those of the finished context.
  const contextOf = ({ settings, ...given }: Given = {}): AdapterContext => {
    const config = standIn.config({ name, capability }, settings);
    return { config: resolveModelConfig(config), channelId: "a", prompt: "a cat", images: [], params: {}, ...given };
  };
  const adapter = getMediaAdapter(routeOfModel(standIn.config({ name, capability }), `a::${name}`).adapterId);
  // Both are called detached from their adapter, so an adapter tested here can't rely on `this`.
  const { submit, query } = adapter as RemoteMediaAdapter;
  return {
    ...standIn,
    contextOf,
    submitContext: submit,
    submit: (given?: Given) => submit(contextOf(given)),
    query: (taskId: string) => query({ ...contextOf(), prompt: "", taskId }),
    /** The bodies of everything that was sent. */
    sent: async () => (await standIn.requests()).filter(({ method }) => method === "POST").map(({ body }) => body),
  };
}

/** What is heard of a task until it ends. */
export async function outcome({ query }: ReturnType<typeof taskUser>, taskId: string): Promise<RemoteQueryResult[]> {
  const answers: RemoteQueryResult[] = [];
  // Stops at the first answer that isn't pending, and after four in any case, so a task that never
  // ends can't hang a test.
  while (answers.length < 4 && (answers.at(-1)?.status ?? "pending") === "pending") answers.push(await query(taskId));
  return answers;
}
