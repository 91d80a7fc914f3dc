/*
 * Gives plugin nodes a way to ask the configured models for pictures, films and text without
 * holding any settings themselves. Each generating method lays the caller's settings over the
 * defaults of its kind, stops there if the model isn't ready, and otherwise hands the request and
 * the caller's signal to the services. Pictures and text go straight back to the caller, while a
 * film is stored under the canvas first.
 */
import { isAiConfigReady, listModelRefs } from "../../generation/config/model-config.ts";
import { getModelName } from "../../generation/config/model-refs.ts";
import { awaitAnswer } from "../../generation/tasks/awaited-answers.ts";
import { imageToDataUrl } from "../../project/media/image-store.ts";
import type { NodeAi } from "../../project/model/node-context.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { GenerationMode } from "../../types/canvas.ts";
import type { ReferenceImage } from "../../types/media.ts";
import { resolveNodeGenerationConfig } from "../node-settings/node-config.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { assetTargetOf } from "./run.ts";
import { generationServices } from "./services.ts";

/**
 * Numbered after the empty ones are dropped, so ids have no gaps: ["", "a"] gives only
 * plugin-ref-0.
 */
const toReferences = (images: readonly string[] = []): ReferenceImage[] =>
  images
    .filter(Boolean)
    .map((dataUrl, i) => ({ id: `plugin-ref-${i}`, name: `ref-${i}.png`, type: "image/png", dataUrl }));

/** The configured models, for nodes whose types others bring. What they make is theirs to keep, but for films. */
export function createNodeAi(host: CanvasHost, services = generationServices): NodeAi {
  // Asks the host again on each call, so changed settings hold for the next request.
  const defaults = (capability: GenerationMode) => resolveNodeGenerationConfig(host.config(), undefined, capability);
  const configOf = (capability: GenerationMode, settings: Partial<Record<keyof AiConfig, string | undefined>>) => {
    // An empty or undefined setting must not wipe out a default when the two are spread together.
    const given = Object.entries(settings).filter(([, value]) => value);
    const config: AiConfig = { ...defaults(capability), ...Object.fromEntries(given) };
    if (isAiConfigReady(config, config.model, capability)) return config;
    host.openSettings(true);
    throw new Error(host.t("canvas.plugins.aiConfigRequired"));
  };
  return {
    async generateImage(prompt, { count, model, size, references, signal } = {}) {
      // Both a missing count and 0 become "1".
      const config = configOf("image", { count: String(count || 1), model, size });
      const files = toReferences(references);
      const pictures = await awaitAnswer(() =>
        files.length > 0
          ? services.requestEdit(config, prompt, files, undefined, { signal })
          : services.requestGeneration(config, prompt, { signal }),
      );
      const read = async (address: string) => {
        try {
          return await imageToDataUrl({ dataUrl: address }, { signal });
        } catch (error) {
          // Only a stop rejects the whole answer. A picture that can't be read keeps its address,
          // so the others aren't lost with it.
          if (signal?.aborted) throw error;
          return address;
        }
      };
      return { images: await Promise.all(pictures.map(({ dataUrl }) => read(dataUrl))) };
    },
    async generateVideo(prompt, { model, size, seconds, references, signal } = {}) {
      // Compared with undefined because 0 is a real value here: it becomes "0", which is not empty
      // and so replaces the default.
      const config = configOf("video", { model, size, videoSeconds: seconds === undefined ? undefined : `${seconds}` });
      const { url, mimeType, width, height, durationMs } = await awaitAnswer(async () => {
        const film = await services.requestVideoGeneration(config, prompt, toReferences(references), { signal });
        // The film is stored for the canvas without naming a node as its owner.
        const { nodeId: _, ...target } = assetTargetOf(host, "");
        const source = { type: "generated", canvasId: host.canvasId } as const;
        return services.storeGeneratedVideo(film, { ...target, source });
      });
      return { url, mimeType, width, height, durationMs };
    },
    async generateText(prompt, { model, system, onDelta, signal } = {}) {
      const config = configOf("text", { model });
      // Length already handed on: after "Hel", the text "Hello" passes only "lo".
      let known = 0;
      // The services give the whole text so far.
      const pass = (text: string) => {
        onDelta?.(text.slice(known));
        known = text.length;
      };
      const messages = [
        ...(system ? [{ role: "system" as const, content: system }] : []),
        { role: "user" as const, content: prompt },
      ];
      return { text: await services.requestImageQuestion(config, messages, pass, { signal }) };
    },
    listModels: async (capability) =>
      listModelRefs(host.config(), capability).map((value) => ({ value, label: getModelName(value) || value })),
    defaultModel: async (capability) => defaults(capability).model,
  };
}
