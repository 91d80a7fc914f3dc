import { FILM_SETTINGS } from "../../lib/generation-settings.ts";
import { videoGenMetadataPatch } from "../../lib/script/generation-templates.ts";
import { shotVideoTitle } from "../../lib/script/shot-nodes.ts";
import { applyNodeConfigPatch, createCanvasNode } from "../../project/model/node-factory.ts";
import type { CanvasNode, NodeMetadata } from "../../types/canvas.ts";
import type { ScriptRecord, ScriptShot } from "../../types/script.ts";
import { freeSpotBelow, GAP } from "../generation/results/result-node.ts";

/** Films that are made together stand like steps of a stair, so that their lines can be told apart. */
const STEP = { x: 40, y: 260 };

const SETTINGS = ["model", ...Object.keys(FILM_SETTINGS), "providerOptions"];

/** How another film is made like this one. */
export const filmSettings = ({ metadata }: CanvasNode): NodeMetadata =>
  Object.fromEntries(SETTINGS.flatMap((key) => (metadata[key] === undefined ? [] : [[key, metadata[key]]])));

interface NewFilm {
  scriptNode: CanvasNode;
  script: ScriptRecord;
  shot: ScriptShot;
  /** What stands on the canvas already. */
  nodes: readonly CanvasNode[];
  /** The place among the films that are made together. */
  index?: number;
  /** The film that this one is another version of. */
  before?: CanvasNode;
  /** By default those of the film before, or of the script. */
  settings?: NodeMetadata;
}

/** An empty node for a film of a shot: beside the film before, or else beside the script. */
export function createFilmNode({ scriptNode, script, shot, nodes, index = 0, before, settings }: NewFilm): CanvasNode {
  const own = settings ?? (before ? filmSettings(before) : { ...videoGenMetadataPatch(script.template?.videoGen) });
  const metadata = {
    generationMode: "video" as const,
    prompt: shot.finalPrompt,
    shotVideoRef: { scriptNodeId: scriptNode.id, shotId: shot.shotId },
  };
  const node = applyNodeConfigPatch(createCanvasNode("video", { x: 0, y: 0 }, metadata), own);
  const { position, width } = before ?? scriptNode;
  const spot = { x: position.x + width + GAP + index * STEP.x, y: position.y + index * STEP.y };
  return { ...node, title: shotVideoTitle(shot), position: freeSpotBelow(spot, node, nodes) };
}
