import { isAtWork } from "../../lib/script/node-picture.ts";
import { promoteShotVideoVersion, shotFilms } from "../../lib/script/shot-nodes.ts";
import { scriptOf, withOutput, withScript } from "../../project/model/script-node.ts";
import type { CanvasNode, Connection, NodeMetadata } from "../../types/canvas.ts";
import { generateFromNode, planExecution } from "../generation/generate-node.ts";
import { connectionBetween } from "../generation/lineage.ts";
import { errorText, findNode, type RunOptions } from "../generation/run.ts";
import { isEmptyPlace, withComingNode } from "../generation/script/coming-node.ts";
import { placeEntityPictures } from "../generation/script/entity-pictures.ts";
import { noteFilm } from "../generation/script/note-film.ts";
import { readyFrame } from "../generation/script/ready-frame.ts";
import { resolveNodeGenerationConfig } from "../node-settings/node-config.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { filmReferences, linesInto, soundNodes } from "./film-input.ts";
import { createFilmNode } from "./film-node.ts";
import { entitiesOfShots, type FoundShot, findShot, isConfirmed } from "./script-shot.ts";
import { placeSounds, readSounds } from "./shot-sounds.ts";
import { expectForShot } from "./shots-at-work.ts";

/** Makes another film the current one of its shot. */
export function switchShotFilm(host: CanvasHost, scriptNodeId: string, shotId: string, filmId: string): void {
  host.edit(({ nodes }) => ({
    nodes: withScript(nodes, scriptNodeId, (script) => {
      const { output } = script;
      const versions = promoteShotVideoVersion(output.shotVideoVersions?.[shotId], filmId);
      if (!versions) return script;
      return {
        ...script,
        output: {
          ...output,
          expandedShotNodes: { ...output.expandedShotNodes, [shotId]: filmId },
          shotVideoVersions: { ...output.shotVideoVersions, [shotId]: versions },
        },
      };
    }),
  }));
}

export interface ShotFilmOptions extends Omit<RunOptions, "title"> {
  /** All settings of this film. By default it is made as the shot's last one, the first as the script says. */
  settings?: NodeMetadata;
}

/**
 * Makes a film of a confirmed shot: its first one, or another version, which is the current one at once. Whatever
 * prevents it is told to the user. It never fails.
 */
export async function generateShotFilm(
  host: CanvasHost,
  scriptNodeId: string,
  shotId: string,
  { onPlaced, ...options }: ShotFilmOptions = {},
): Promise<void> {
  const found = findShot(host, scriptNodeId, shotId);
  if (!found || !isConfirmed(found.shot)) return;
  const nodes = new Map(host.getNodes().map((node) => [node.id, node]));
  const before = shotFilms(found.script.output, shotId, nodes)[0]?.node;
  if (before && isAtWork(before)) return;
  const release = expectForShot("films", host.canvasId, scriptNodeId, shotId);
  if (!release) return;
  const placed = (filmId: string) => {
    noteFilm(host, scriptNodeId, shotId, filmId);
    release();
    onPlaced?.(filmId);
  };
  try {
    await makeFilm(host, found, before, { ...options, onPlaced: placed });
  } catch (error) {
    host.notify("error", errorText(host, error));
  } finally {
    release();
  }
}

/** A film that is made where the user keeps a place for it. */
const inPlaceOf = ({ id, position, metadata }: CanvasNode, film: CanvasNode): CanvasNode => ({
  ...film,
  id,
  position,
  metadata: { ...film.metadata, groupId: metadata.groupId },
});

interface VersionInput {
  /** The lines that the film before would have now. */
  kept: readonly Connection[];
  references: readonly string[];
  before: CanvasNode | undefined;
  scriptNode: CanvasNode;
  nodes: readonly CanvasNode[];
}

/** Another version is made of the same as the one before, also of what the user has connected to that. */
function linesOfVersion({ id }: CanvasNode, { kept, references, before, scriptNode, nodes }: VersionInput) {
  // An older version may have sounds that the shot had then.
  const sounds = new Set(nodes.flatMap((node) => (node.type === "audio" ? [node.id] : [])));
  const inputs = kept.filter(
    ({ fromNodeId: from, lineage }) =>
      references.includes(from) || !(lineage || from === scriptNode.id || sounds.has(from)),
  );
  return [
    before ? { ...connectionBetween(before.id, id), lineage: true } : connectionBetween(scriptNode.id, id),
    ...inputs.map(({ fromNodeId }) => connectionBetween(fromNodeId, id)),
  ];
}

async function makeFilm(
  host: CanvasHost,
  { node: scriptNode, script, shot }: FoundShot,
  before: CanvasNode | undefined,
  { settings, ...options }: ShotFilmOptions,
): Promise<void> {
  const hasFrame = () => readyFrame(host.getNodes(), script, shot.shotId) !== undefined;
  if (script.template?.storyboardFirst && !hasFrame()) {
    host.notify("warning", host.t("canvas.scriptCompose.waitStoryboard"));
    return;
  }
  const fresh = createFilmNode({ scriptNode, script, shot, nodes: host.getNodes(), before, settings });
  // A place that was made for the film and is still empty takes it.
  const isPlace = before !== undefined && isEmptyPlace(before);
  const film = isPlace ? inPlaceOf(before, fresh) : fresh;
  const { id, title } = film;
  const config = resolveNodeGenerationConfig(host.config(), film, "video");
  if (!planExecution(host, config, { capability: "video", phase: "first" })) return;

  if (!hasFrame()) await placeEntityPictures(host, scriptNode.id, entitiesOfShots([shot]));
  const urls = await readSounds([shot], host.getNodes());
  const outputNow = () => scriptOf(findNode(host, scriptNode.id))?.output ?? script.output;
  const former = outputNow();
  host.setNodes((now) => {
    const { nodes, bindings } = placeSounds(now, former, [shot], { urls, besideOf: () => film });
    return withOutput(nodes, scriptNode.id, () => ({ shotAudioNodes: bindings }));
  });

  const nodes = host.getNodes();
  const { shotAudioNodes } = outputNow();
  const references = filmReferences(nodes, script, shot, shotAudioNodes);
  const { kept } = linesInto((before ?? film).id, references, {
    nodes,
    connections: host.getConnections(),
    sounds: soundNodes(shot, former.shotAudioNodes, shotAudioNodes),
  });
  const lines = isPlace ? kept : linesOfVersion(film, { kept, references, before, scriptNode, nodes });
  await generateFromNode(withComingNode(host, film, lines), id, "video", shot.finalPrompt ?? "", { ...options, title });
}
