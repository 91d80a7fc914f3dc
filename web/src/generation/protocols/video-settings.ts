/*
 * Brings the video settings into the forms that are sent and checks that a request can be made at
 * all.
 */
import type { AiConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { getCredentialMode } from "../config/model-config.ts";
import { RequestError } from "../shared/errors.ts";
import { parsePixelSize } from "./image-sizes.ts";

/**
 * Text that is no number, and 0, become 6; then "0.5" gives 1, "7.9" gives 7 and "30" gives 20.
 */
export const clampVideoSeconds = (seconds: string): string =>
  String(Math.min(20, Math.max(1, Math.floor(Number(seconds) || 6))));

/** Nothing when the service may choose. */
export function videoSizeFromRatio(ratio: string): string | undefined {
  const size = ratio.trim();
  if (size === "auto") return undefined;
  // A size in pixels goes out as written, without the limits for pictures.
  if (parsePixelSize(size)) return size;
  // Every other word falls back to landscape, "1:1" included.
  return ["9:16", "2:3", "3:4"].includes(size) ? "720x1280" : "1280x720";
}

export function videoResolutionName(quality: string): string {
  if (quality === "low") return "480p";
  if (["", "auto", "high", "medium"].includes(quality)) return "720p";
  // "1080", "1080p" and "1080P" all become "1080p".
  return `${quality.replace(/p$/i, "")}p`;
}

/** Fails before anything is sent when the model, its address or its key is missing. */
export function assertVideoConfig(config: AiConfig): void {
  if (!config.model.trim()) throw new RequestError(translate("apiErrors.videoModelRequired"));
  // In this mode neither address nor key is asked for, only the model.
  if (getCredentialMode(config, "video") === "lumavane") return;
  if (!config.baseUrl.trim()) throw new RequestError(translate("apiErrors.baseUrlRequired"));
  if (!config.apiKey.trim()) throw new RequestError(translate("apiErrors.apiKeyRequired"));
}
