import { useAssetLibraryStore } from "../../generation/library/asset-library-store.ts";
import { nodeMediaBlob } from "../../generation/library/library-assets.ts";
import { isEntityReady } from "../../lib/script/entities.ts";
import { addStoryboardNode, findStoryboardNode, storyboardImageStateOf } from "../../lib/script/shot-nodes.ts";
import { storeCanvasImage } from "../../project/media/project-assets.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { buildImageMetadata } from "../../project/model/node-metadata.ts";
import { fitSizeInBox } from "../../project/model/node-size.ts";
import { withOutput } from "../../project/model/script-node.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import { connectionBetween } from "../generation/lineage.ts";
import { freeSpotBelow } from "../generation/results/result-node.ts";
import { assetTargetOf, errorText, findNode } from "../generation/run.ts";
import { frameSpot, generateShotStoryboard, type StoryboardOptions } from "../generation/script/storyboard.ts";
import { noteUsersFrame } from "../generation/script/users-frames.ts";
import { generationServices } from "../generation/services.ts";
import { measureImage } from "../images/image-work.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { entitiesOfShots, findShot } from "./script-shot.ts";
import { expectForShot } from "./shots-at-work.ts";

/** Services take a few pictures at a time more kindly than all at once. */
const PAUSE_MS = 800;

export type FrameSource = { kind: "canvas"; nodeId: string } | { kind: "library"; assetId: string };

function mediumOf(host: CanvasHost, source: FrameSource): NodeMetadata | undefined {
  if (source.kind === "canvas") return findNode(host, source.nodeId)?.metadata;
  const asset = useAssetLibraryStore.getState().assets.find(({ id }) => id === source.assetId);
  if (asset?.kind !== "image") return undefined;
  const { dataUrl: content, storageKey, assetRef = asset.metadata?.storageRef } = asset.data;
  return { content, storageKey, assetRef };
}

/** Makes a copy of a picture the storyboard image of a shot. Fails when the picture can't be read. */
export async function pickShotFrame(
  host: CanvasHost,
  scriptNodeId: string,
  shotId: string,
  source: FrameSource,
): Promise<void> {
  const medium = mediumOf(host, source);
  const file = medium && (await nodeMediaBlob(medium));
  if (!file) throw new Error("Storyboard image unavailable");
  const target = assetTargetOf(host, scriptNodeId);
  const place = { type: "derived", canvasId: host.canvasId, scriptNodeId, shotId, role: "storyboard" } as const;
  const stored = await storeCanvasImage(file, { ...target, source: place }, await measureImage(file));
  const found = findShot(host, scriptNodeId, shotId);
  if (!found) throw new Error("Storyboard shot unavailable");
  const { node: scriptNode, shot } = found;
  const metadata = { ...buildImageMetadata(stored), shotStoryboardRef: { scriptNodeId, shotId } };
  const size = fitSizeInBox(stored.width ?? 0, stored.height ?? 0);
  const title = host.t("canvas.scriptCompose.sbImageTitle", { no: shot.no });
  const frame = { ...createCanvasNode("image", { x: 0, y: 0 }, metadata), ...size, title };
  host.edit(({ nodes, connections }) => {
    const position = freeSpotBelow(frameSpot(scriptNode), size, nodes);
    const noted = withOutput(nodes, scriptNodeId, (output) => addStoryboardNode(output, shotId, frame.id));
    return {
      nodes: [...noted, { ...frame, position }],
      connections: [...connections, connectionBetween(scriptNodeId, frame.id)],
    };
  });
  noteUsersFrame(host.canvasId, scriptNodeId, shotId);
}

/** A frame may wait at its service, or have been ordered without an answer: made anew, it would be paid twice. */
async function fetchFrame(
  host: CanvasHost,
  scriptNodeId: string,
  shotId: string,
  { retryNodeRemoteTask } = generationServices,
): Promise<boolean> {
  const frame = findNode(host, findShot(host, scriptNodeId, shotId)?.script.output.storyboardNodes?.[shotId] ?? "");
  try {
    return frame !== undefined && (await retryNodeRemoteTask(frame, host));
  } catch (error) {
    host.notify("error", errorText(host, error));
    return true;
  }
}

/** The agent may have had it made, or have asked for it, before its turn came. */
function hasFrame(host: CanvasHost, scriptNodeId: string, shotId: string): boolean {
  const { output } = findShot(host, scriptNodeId, shotId)?.script ?? {};
  const frame = output && findStoryboardNode(output, shotId, (id) => findNode(host, id));
  return ["ready", "generating"].includes(storyboardImageStateOf(frame));
}

export interface FramesOptions extends StoryboardOptions {
  /** Nobody has chosen these shots by themselves: what is paid for is fetched, not made anew. */
  isBatch?: boolean;
}

/** Leaves out the shots that have no picture to be made after, and tells which. */
function withoutBare(host: CanvasHost, scriptNodeId: string, shotIds: readonly string[]): readonly string[] {
  const bare = shotIds.flatMap((shotId) => {
    const { script, shot } = findShot(host, scriptNodeId, shotId) ?? {};
    const canDraw = script?.output.storyboardNodes?.[shotId] || !shot || entitiesOfShots([shot]).some(isEntityReady);
    return canDraw ? [] : [shot];
  });
  if (bare.length === 0) return shotIds;
  const shots = bare.map(({ no }) => no).join(host.t("imageReferences.separator"));
  host.notify("info", host.t("canvas.scriptCompose.sbBareShots", { shots, count: bare.length }));
  return shotIds.filter((id) => !bare.some(({ shotId }) => shotId === id));
}

/**
 * Makes the storyboard images of shots, one after the other, and tells how many. All of them count as being made from
 * now on; those that do already are left out.
 */
export async function generateShotFrames(
  host: CanvasHost,
  scriptNodeId: string,
  shotIds: readonly string[],
  { isBatch = false, ...options }: FramesOptions = {},
): Promise<void> {
  const wanted = isBatch ? withoutBare(host, scriptNodeId, shotIds) : shotIds;
  const waiting = wanted.flatMap((shotId) => {
    const release = expectForShot("frames", host.canvasId, scriptNodeId, shotId);
    return release ? [{ shotId, release }] : [];
  });
  if (waiting.length === 0) return;
  // A single one is seen where it was asked for.
  if (waiting.length > 1) host.notify("info", host.t("canvas.scriptCompose.sbBatchQueued", { count: waiting.length }));
  const runs = waiting.map(async ({ shotId, release }, index) => {
    await new Promise((resolve) => setTimeout(resolve, index * PAUSE_MS));
    const isThere =
      isBatch &&
      (hasFrame(host, scriptNodeId, shotId) || (await fetchFrame(host, scriptNodeId, shotId, options.services)));
    const onPlaced = () => {
      noteUsersFrame(host.canvasId, scriptNodeId, shotId);
      release();
    };
    if (!isThere) await generateShotStoryboard(host, scriptNodeId, shotId, { ...options, onPlaced });
    release();
  });
  await Promise.all(runs);
}
