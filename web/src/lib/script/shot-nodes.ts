import type { CanvasNode } from "../../types/canvas.ts";
import type { ScriptOutput, ScriptShot, ShotVideoVersion } from "../../types/script.ts";
import { isAtWork, pictureFileOf } from "./node-picture.ts";

export const shotVideoTitle = ({ no, shotSize }: Pick<ScriptShot, "no" | "shotSize">): string =>
  shotSize ? `镜头 ${no} · ${shotSize}` : `镜头 ${no}`;

export type StoryboardImageState = "ready" | "error" | "generating" | "none";

/** The state of a shot's storyboard image, by its node. One that was stopped can be made anew. */
export function storyboardImageStateOf(node: Pick<CanvasNode, "metadata"> | undefined): StoryboardImageState {
  if (!node?.metadata) return "none";
  if (pictureFileOf(node.metadata)) return "ready";
  if (isAtWork(node)) return "generating";
  return node.metadata.status === "error" ? "error" : "none";
}

type StoryboardNodes = Pick<ScriptOutput, "storyboardNodes" | "earlierStoryboardNodes">;

/** The nodes in which a shot's storyboard image was asked for, the newest first. */
export const storyboardNodeIds = (
  { storyboardNodes, earlierStoryboardNodes }: StoryboardNodes,
  shotId: string,
): string[] => [storyboardNodes?.[shotId] ?? [], earlierStoryboardNodes?.[shotId] ?? []].flat();

/** Notes where a new storyboard image of a shot comes. */
export const addStoryboardNode = (output: StoryboardNodes, shotId: string, nodeId: string): StoryboardNodes => ({
  storyboardNodes: { ...output.storyboardNodes, [shotId]: nodeId },
  earlierStoryboardNodes: {
    ...output.earlierStoryboardNodes,
    [shotId]: storyboardNodeIds(output, shotId).filter((id) => id !== nodeId),
  },
});

/** The node of a shot's storyboard image. While the newest one has ended without a picture, the one before it counts. */
export function findStoryboardNode<Node extends Pick<CanvasNode, "metadata">>(
  output: StoryboardNodes,
  shotId: string,
  nodeOf: (id: string) => Node | undefined,
): Node | undefined {
  const nodes = storyboardNodeIds(output, shotId).flatMap((id) => nodeOf(id) ?? []);
  return nodes.find((node) => ["ready", "generating"].includes(storyboardImageStateOf(node))) ?? nodes[0];
}

type Versions = readonly ShotVideoVersion[] | undefined;

export const nextShotVersionNo = (versions: Versions): number =>
  Math.max(0, ...(versions ?? []).map(({ no }) => no)) + 1;

/** The films of a shot, the current one first. */
export const addShotVideoVersion = (versions: Versions, nodeId: string): ShotVideoVersion[] => [
  { nodeId, no: nextShotVersionNo(versions) },
  ...(versions ?? []),
];

export function promoteShotVideoVersion(versions: Versions, nodeId: string): ShotVideoVersion[] | undefined {
  const chosen = versions?.find((version) => version.nodeId === nodeId);
  return chosen && [chosen, ...(versions ?? []).filter((version) => version !== chosen)];
}

export const existingShotVideoVersions = (versions: Versions, nodeIds: ReadonlySet<string>): ShotVideoVersion[] =>
  (versions ?? []).filter(({ nodeId }) => nodeIds.has(nodeId));

export interface ShotFilm {
  /** The version's number, which is never used again. */
  no: number;
  node: CanvasNode;
}

/** The films of a shot that are still on the canvas, the current one first. */
export function shotFilms(
  { expandedShotNodes, shotVideoVersions }: ScriptOutput,
  shotId: string,
  nodes: ReadonlyMap<string, CanvasNode>,
): ShotFilm[] {
  const versions = existingShotVideoVersions(shotVideoVersions?.[shotId], new Set(nodes.keys()));
  const known = versions.length > 0 ? versions : [{ nodeId: expandedShotNodes?.[shotId] ?? "", no: 1 }];
  return known.flatMap(({ nodeId, no }) => {
    const node = nodes.get(nodeId);
    return node ? [{ no, node }] : [];
  });
}

/** "idle" is a place on the canvas that was made for a film. */
export type FilmState = "none" | "idle" | "generating" | "failed" | "ready";

export function filmStateOf(node: CanvasNode | undefined): FilmState {
  if (!node) return "none";
  const { status, content, assetRef, storageKey } = node.metadata;
  if (isAtWork(node)) return "generating";
  if (status === "error") return "failed";
  return content || assetRef || storageKey ? "ready" : "idle";
}

/** The nodes that hold a shot's sounds: those that it was given, and those that were made for it. */
export function shotAudioNodeIds(
  shot: Pick<ScriptShot, "sfxAudio" | "dialogueAudio"> | undefined,
  bindings: ScriptOutput["shotAudioNodes"],
  shotId: string,
): Set<string> {
  const bound = bindings?.[shotId];
  const ids = [shot?.sfxAudio?.audioNodeId, shot?.dialogueAudio?.audioNodeId, bound?.sfx?.id, bound?.dialogue?.id];
  return new Set(ids.flatMap((id) => (id ? [id] : [])));
}
