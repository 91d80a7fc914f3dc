/*
 * Prepares generation set-ups beside an existing node: a picture gets a describing text and a
 * text-mode configuration, a text gets a configuration alone. Each function looks its source up on
 * the board and, if there is nothing to work with, warns and returns before changing the board.
 * Otherwise the new nodes and their connections go to `addResults` in one call.
 */
import { useAiConfigStore } from "../../../generation/config/ai-config-store.ts";
import { DEFAULT_AI_CONFIG } from "../../../generation/config/defaults.ts";
import { createCanvasNode } from "../../../project/model/node-factory.ts";
import { NODE_TYPE_DEFAULTS } from "../../../project/model/node-types.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { notify } from "../../../ui/controls/notify.tsx";
import { translate } from "../../../ui/i18n/runtime.ts";
import type { OpenCanvas } from "../open-canvas.ts";
import { addResults, centreBeside, connect, newNode } from "./add-node.ts";
import { changeMetadata, DEFAULT_FONT_SIZE } from "./change-node.ts";

/** Adds a text and a configuration node that ask a text model to describe the picture. */
export function reversePrompt(canvas: OpenCanvas, imageId: string): void {
  const image = canvas.board.node(imageId);
  if (image?.type !== "image" || !image.metadata.content) {
    notify("warning", translate("canvas.projectPage.emptyReverse"));
    return;
  }
  const task = translate("canvas.projectPage.reversePreset");
  // Made before the configuration, which is placed beside this node and needs its id.
  const text: CanvasNode = {
    ...createCanvasNode("text", centreBeside(image, NODE_TYPE_DEFAULTS.text), {
      content: task,
      prompt: task,
      status: "success",
      fontSize: DEFAULT_FONT_SIZE,
    }),
    title: translate("canvas.projectPage.reverseTitle"),
  };
  const { textModel, model } = useAiConfigStore.getState().config;
  const made = newNode("config", centreBeside(text, NODE_TYPE_DEFAULTS.config));
  // An empty `textModel` falls through to `model`, then to the default. The composer text names
  // the ids of the same two nodes that are connected to this one below.
  const config: CanvasNode = {
    ...made,
    title: translate("canvas.projectPage.reverseConfigTitle"),
    metadata: {
      ...made.metadata,
      generationMode: "text",
      model: textModel || model || DEFAULT_AI_CONFIG.textModel,
      count: 1,
      composerContent: translate("canvas.reverseComposer", { imageId: image.id, textId: text.id }),
    },
  };
  addResults(canvas, [text, config], [connect(image, config), connect(text, config)]);
}

/** Adds a configuration node that makes a picture of the text. */
export function textToImage(canvas: OpenCanvas, textId: string): void {
  const text = canvas.board.node(textId);
  // Empty content falls back to the prompt: "" with the prompt " a cat " gives "a cat".
  const content = (text?.metadata.content || text?.metadata.prompt || "").trim();
  if (!text || !content) {
    notify("warning", translate("canvas.projectPage.emptyTextImage"));
    return;
  }
  const config = newNode("config", centreBeside(text, NODE_TYPE_DEFAULTS.config));
  // Content and prompt both take the trimmed text, so a node that had only a prompt now has
  // content too.
  changeMetadata(canvas.board, text.id, { content, prompt: content, status: "success" });
  addResults(canvas, [config], [connect(text, config)]);
}
