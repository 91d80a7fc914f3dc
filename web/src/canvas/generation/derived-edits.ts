import { usesPlan } from "../../generation/config/model-config.ts";
import { withReferenceImageSession } from "../../generation/references/session.ts";
import { storeCanvasImage } from "../../project/media/project-assets.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, Size } from "../../types/canvas.ts";
import { resolveNodeGenerationConfig } from "../node-settings/node-config.ts";
import { planShapeOf } from "../node-settings/plan-settings.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { type CameraAngle, cameraAngleLabel } from "./camera-angle.ts";
import { maskPrompt, planExecution, settleRun } from "./generate-node.ts";
import { ownPictures } from "./node-request.ts";
import { assertTakesMask, type PayloadOptions, preparePayload } from "./payload.ts";
import { lacksPlanModels, waitForPlanModels } from "./plan-models.ts";
import { contextOfPictures } from "./reference-input.ts";
import { generateImages, type PictureOptions } from "./results/images.ts";
import { titleOf } from "./results/result-node.ts";
import { assetTargetOf, findNode, type Run, type RunOptions } from "./run.ts";
import { generationServices } from "./services.ts";

export interface EditOptions extends Pick<RunOptions, "onPlaced" | "services"> {
  /** Whoever waits for the result to get its place can give the edit up until then. */
  controller?: AbortController;
}

interface PictureEdit extends PictureOptions, Pick<PayloadOptions, "mask"> {
  /** What the model is told. */
  prompt: string;
}

/** Makes one new picture out of that of a node, beside it. Its outcome stands on the canvas; it never fails. */
async function editPicture(
  host: CanvasHost,
  nodeId: string,
  { title, settings }: { title: string; settings?: (source: CanvasNode, own: AiConfig) => Partial<AiConfig> },
  { services = generationServices, controller = new AbortController(), onPlaced }: EditOptions,
  describe: (run: Run, source: CanvasNode) => Promise<PictureEdit>,
): Promise<void> {
  if (lacksPlanModels(host, "image") && !(await waitForPlanModels(host, nodeId, "image"))) return;
  const source = findNode(host, nodeId);
  if (!source?.metadata.content) return;
  const own = resolveNodeGenerationConfig(host.config(), source, "image");
  const config = withReferenceImageSession({ ...own, count: "1", ...settings?.(source, own) });
  const plan = planExecution(host, config, { capability: "image", phase: "first", source });
  if (!plan) return;

  const selection = host.getSelection().join();
  const run: Run = {
    host,
    services,
    source,
    config,
    plan,
    selection,
    controller,
    onPlaced,
    title,
    prompt: "",
    showsResult: true,
  };
  await settleRun(run, async () => {
    const { prompt, mask, ...options } = await describe(run, source);
    const { providerOptions } = source.metadata;
    const payload = await preparePayload(contextOfPictures(prompt, ownPictures(source, false)), {
      config,
      mode: "image",
      mask,
      providerOptions,
      signal: controller.signal,
    });
    if (!controller.signal.aborted) await generateImages(run, payload, options);
  });
}

export interface MaskEdit {
  /** What the painted part should become, in the user's words. */
  prompt: string;
  /** A PNG, transparent where it was painted. */
  mask: Blob;
  /** The size of the mask, and of the picture. */
  size: Size;
}

/** Has the painted part of a node's picture made anew. The mask stays with the result, for a retry. */
export const generateMaskEdit = (
  host: CanvasHost,
  nodeId: string,
  { prompt: typed, mask, size }: MaskEdit,
  options: EditOptions = {},
): Promise<void> =>
  editPicture(
    host,
    nodeId,
    {
      title: titleOf(typed) || host.t("canvas.projectPage.maskResult"),
      settings: ({ metadata }, own) => ({
        size: usesPlan(own, "image") ? planShapeOf(own, size) : metadata.size || "auto",
      }),
    },
    options,
    async ({ config }, { id, width, height }) => {
      assertTakesMask(config);
      const { assetRef } = await storeCanvasImage(mask, { ...assetTargetOf(host, id), name: "mask.png" }, size);
      if (!assetRef) throw new Error(host.t("canvas.projectPage.maskFailed"));
      const prompt = maskPrompt(host, typed);
      return {
        prompt,
        mask: { assetRef },
        box: { width, height },
        metadata: { typedPrompt: { text: typed, sent: prompt } },
      };
    },
  );

/** Has the subject of a node's picture shown from elsewhere. */
export function generateAngleEdit(
  host: CanvasHost,
  nodeId: string,
  angle: CameraAngle,
  options: EditOptions = {},
): Promise<void> {
  const title = cameraAngleLabel(host.t, angle);
  const prompt = host.t("canvas.generation.anglePrompt", { angle: title });
  return editPicture(host, nodeId, { title }, options, async () => ({ prompt }));
}
