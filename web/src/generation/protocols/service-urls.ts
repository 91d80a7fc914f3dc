/*
 * Builds request addresses from the base that a user entered, treating the version in that base as
 * each interface needs: the compatible and Gemini text addresses leave it to a shared root
 * function, while MiniMax and Gemini media drop it and bring their own.
 */
import type { RouteProvider } from "../../lib/providers.ts";
import { compatibleRoot, geminiRoot } from "../../lib/service-urls.ts";
import { noteKey } from "../shared/sent-keys.ts";

const trimBase = (baseUrl: string) => baseUrl.trim().replace(/\/+$/, "");

export const compatibleUrl = (provider: RouteProvider, baseUrl: string, path: string): string =>
  `${compatibleRoot(provider, baseUrl)}${path}`;

/** Its own paths carry the version, so one in the base is dropped. */
export const minimaxUrl = (baseUrl: string, path: string): string =>
  `${trimBase(baseUrl).replace(/\/v1$/i, "")}${path}`;

/**
 * "models/a" and "a" give the same path. The colon stays outside the encoding because it separates
 * model and method.
 */
const modelPath = (model: string, method: string) =>
  `/models/${encodeURIComponent(model.replace(/^models\//, ""))}:${method}`;

export const geminiContentUrl = (baseUrl: string, model: string, method: string): string =>
  `${geminiRoot(baseUrl)}${modelPath(model, method)}`;

/** Speech and films exist in the newer version alone. */
export const geminiApiBase = (baseUrl: string): string => trimBase(baseUrl).replace(/\/v1(?:beta)?$/i, "");
export const geminiModelUrl = (baseUrl: string, model: string, method: string): string =>
  `${geminiApiBase(baseUrl)}/v1beta${modelPath(model, method)}`;

export const geminiHeaders = (apiKey: string): Record<string, string> => ({
  "Content-Type": "application/json",
  "x-goog-api-key": noteKey(apiKey),
});
