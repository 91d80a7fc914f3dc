/*
 * Describes the ChatGPT sign-in as bridge calls and one push: signIn answers with nothing, and the
 * states that follow come through getStatus or onStatusChanged.
 */
import { ask, push } from "./channel.ts";

export type ChatGptErrorCode =
  "unavailable" | "login_failed" | "network_failed" | "protection_unavailable" | "storage_failed";
export interface ChatGptPrompt {
  id: string;
  type: string;
  /** Only for the type "select". */
  options?: { id: string; label: string }[];
}
/**
 * Check the state before reading other fields: prompt and deviceCode exist only while signing in,
 * and either may be missing even then; errorCode exists only with "error".
 */
export type ChatGptAuthStatus =
  | { state: "signed-out" }
  | { state: "signing-in"; prompt?: ChatGptPrompt; deviceCode?: { userCode: string; verificationUri: string } }
  | { state: "signed-in" }
  | { state: "error"; errorCode: ChatGptErrorCode };
export interface ChatGptModel {
  id: string;
  name: string;
  supportsImageInput: boolean;
}

export const CHATGPT = {
  getStatus: ask<[], ChatGptAuthStatus>("chatgpt:status", 0),
  signIn: ask<[], void>("chatgpt:sign-in", 0),
  cancelSignIn: ask<[], void>("chatgpt:cancel", 0),
  respond: ask<[promptId: string, value: string], void>("chatgpt:respond", 2),
  signOut: ask<[], void>("chatgpt:sign-out", 0),
  getModels: ask<[], ChatGptModel[]>("chatgpt:models", 0),
  onStatusChanged: push<ChatGptAuthStatus>("chatgpt:changed"),
};
