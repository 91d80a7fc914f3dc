import type { AiConfig } from "../../types/ai-config.ts";

/** What one generation, or one batch of them, has fixed about its reference images. */
export interface ReferenceImageSession {
  enabled: boolean;
  /** Uploads that a batch shares, by account and digest. */
  uploads: Map<string, Promise<unknown>>;
}

/** Shallow copies of a configuration keep it, JSON and storage never see it. */
const SESSION = Symbol("reference-image-session");
type Carrier = AiConfig & { [SESSION]?: ReferenceImageSession };

export const createReferenceImageSession = (enabled: boolean): ReferenceImageSession => ({
  enabled,
  uploads: new Map(),
});

export const getReferenceImageSession = (config: AiConfig): ReferenceImageSession | undefined =>
  (config as Carrier)[SESSION];

export function withReferenceImageSession(config: AiConfig, session?: ReferenceImageSession): AiConfig {
  const carried =
    session ??
    getReferenceImageSession(config) ??
    createReferenceImageSession(config.compressReferenceImages !== false);
  const copy: Carrier = { ...config, [SESSION]: carried };
  return copy;
}

export const compressesReferences = (config: AiConfig): boolean =>
  getReferenceImageSession(config)?.enabled ?? config.compressReferenceImages !== false;
