import { create } from "zustand";
import type { ChatGptAuthStatus, ChatGptModel } from "../../lib/desktop/chatgpt.ts";

export interface ChatGptState {
  /** Nothing until the host has said how it stands, for which the user may have to unlock the system's key store. */
  status: ChatGptAuthStatus | null;
  /** Empty unless the user is signed in. */
  models: readonly ChatGptModel[];
}

/** The user's ChatGPT subscription. It is known once `loadChatGpt` has settled. */
export const useChatGptStore = create<ChatGptState>()(() => ({ status: null, models: [] }));

let loading: Promise<void> | undefined;

/** Asks the host the first time, and follows every change from then on. */
export function loadChatGpt(): Promise<void> {
  loading ??= follow().catch((failure) => {
    loading = undefined;
    throw failure;
  });
  return loading;
}

async function follow(): Promise<void> {
  const chatgpt = window.lumavane?.chatgpt;
  if (!chatgpt) {
    useChatGptStore.setState({ status: { state: "signed-out" } });
    return;
  }
  let newest = 0;
  /** An answer that was overtaken by a later word of the host is dropped. */
  const take = async (ask: () => ChatGptAuthStatus | Promise<ChatGptAuthStatus>) => {
    newest += 1;
    const own = newest;
    const status = await ask();
    const models = status.state === "signed-in" ? await chatgpt.getModels().catch(() => []) : [];
    if (own === newest) useChatGptStore.setState({ status, models });
  };
  const unfollow = chatgpt.onStatusChanged((status) => void take(() => status));
  try {
    await take(chatgpt.getStatus);
  } catch (failure) {
    unfollow();
    throw failure;
  }
}
