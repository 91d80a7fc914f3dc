import { imageGenMetadataPatch } from "../../../lib/script/generation-templates.ts";
import { isAtWork } from "../../../lib/script/node-picture.ts";
import { buildStoryboardPrompt } from "../../../lib/script/prompts.ts";
import { addStoryboardNode } from "../../../lib/script/shot-nodes.ts";
import { applyNodeConfigPatch, createCanvasNode } from "../../../project/model/node-factory.ts";
import { scriptOf, withOutput } from "../../../project/model/script-node.ts";
import { useScriptEntityStore } from "../../../project/store/script-entity-store.ts";
import type { CanvasNode, NodeMetadata, Point } from "../../../types/canvas.ts";
import type { ScriptRecord, ScriptShot } from "../../../types/script.ts";
import { resolveNodeGenerationConfig } from "../../node-settings/node-config.ts";
import type { CanvasHost } from "../../open/host-contract.ts";
import { generateFromNode, planExecution } from "../generate-node.ts";
import { connectionBetween } from "../lineage.ts";
import { GAP } from "../results/result-node.ts";
import { errorText, findNode, type RunOptions } from "../run.ts";
import { isEmptyPlace, withComingNode } from "./coming-node.ts";
import { entityPictureNodes, placeEntityPictures } from "./entity-pictures.ts";

/** How far below the top of a script its storyboard images begin. */
const BELOW_TOP = 520;

export interface StoryboardOptions extends Omit<RunOptions, "title"> {
  /** Settings of the image node, such as its model and size; by default those of the script. */
  settings?: NodeMetadata;
}

/** Where the storyboard images of a script begin. */
export const frameSpot = ({ position, width }: CanvasNode): Point => ({
  x: position.x + width + GAP,
  y: position.y + BELOW_TOP,
});

function frameNode(script: CanvasNode, old: CanvasNode | undefined, settings: NodeMetadata): CanvasNode {
  if (old && isEmptyPlace(old)) {
    return applyNodeConfigPatch({ ...old, metadata: { groupId: old.metadata.groupId } }, settings);
  }
  const node = applyNodeConfigPatch(createCanvasNode("image", { x: 0, y: 0 }), settings);
  return { ...node, position: frameSpot(script) };
}

interface Shot {
  node: CanvasNode;
  script: ScriptRecord;
  shot: ScriptShot;
  /** The node of its present storyboard image. */
  old: CanvasNode | undefined;
}

function findShot(host: CanvasHost, scriptNodeId: string, shotId: string): Shot | undefined {
  const node = findNode(host, scriptNodeId);
  const script = scriptOf(node);
  const shot = script?.output.shots.find((one) => one.shotId === shotId);
  if (!node || !script || !shot) return undefined;
  return { node, script, shot, old: findNode(host, script.output.storyboardNodes?.[shotId] ?? "") };
}

/** Shots whose run has begun and has no node yet, by which a second press would know of it. */
const beginning = new Set<string>();

/**
 * Makes the storyboard image of a shot from the pictures of its characters, scenes and props, in a node of its own.
 * Whatever prevents it is told to the user; then nothing has changed for the shot.
 */
export async function generateShotStoryboard(
  host: CanvasHost,
  scriptNodeId: string,
  shotId: string,
  { onPlaced, ...options }: StoryboardOptions = {},
): Promise<void> {
  const found = findShot(host, scriptNodeId, shotId);
  if (!found) return;
  const key = `${host.canvasId}/${scriptNodeId}/${shotId}`;
  if (beginning.has(key) || (found.old && isAtWork(found.old))) {
    host.notify("info", host.t("canvas.scriptCompose.sbGenerating"));
    return;
  }
  beginning.add(key);
  let isPlaced = false;
  const placed = (nodeId: string) => {
    isPlaced = true;
    beginning.delete(key);
    host.setNodes((nodes) => withOutput(nodes, scriptNodeId, (output) => addStoryboardNode(output, shotId, nodeId)));
    onPlaced?.(nodeId);
  };
  try {
    await makeFrame(host, found, { ...options, onPlaced: placed });
  } catch (error) {
    host.notify("error", errorText(host, error));
  } finally {
    if (!isPlaced) beginning.delete(key);
  }
}

async function makeFrame(
  host: CanvasHost,
  { node: scriptNode, script, shot, old }: Shot,
  { settings, ...options }: StoryboardOptions,
): Promise<void> {
  const node = frameNode(scriptNode, old, {
    // A film begins with one picture. More are made when the settings say so.
    count: 1,
    ...(settings ?? imageGenMetadataPatch(script.template?.imageGen)),
    shotStoryboardRef: { scriptNodeId: scriptNode.id, shotId: shot.shotId },
  });
  const config = resolveNodeGenerationConfig(host.config(), node, "image");
  if (!planExecution(host, config, { capability: "image", phase: "first" })) return;

  const known = () => {
    const { entities } = useScriptEntityStore.getState();
    return shot.entityRefs.flatMap((id) => entities.find((entity) => entity.id === id) ?? []);
  };
  await placeEntityPictures(host, scriptNode.id, known());
  const pictures = new Set(known().flatMap((entity) => entityPictureNodes(host.getNodes(), entity)));
  if (pictures.size === 0) {
    host.notify("info", host.t("canvas.scriptCompose.sbAssetsNotReady"));
    return;
  }
  const lines = [scriptNode, ...pictures].map(({ id }) => connectionBetween(id, node.id));
  const prompt = buildStoryboardPrompt(shot, known(), script.globalStyle);
  const title = host.t("canvas.scriptCompose.sbImageTitle", { no: shot.no });
  await generateFromNode(withComingNode(host, node, lines), node.id, "image", prompt, { ...options, title });
}
