import {
  addShotVideoVersion,
  filmStateOf,
  findStoryboardNode,
  promoteShotVideoVersion,
  shotFilms,
} from "../../../lib/script/shot-nodes.ts";
import { scriptOf, withOutput } from "../../../project/model/script-node.ts";
import type { CanvasHost } from "../../open/host-contract.ts";
import { readShotRef } from "./script-source.ts";

/** Notes a film as the current one of its shot. */
export const noteFilm = (host: CanvasHost, scriptNodeId: string, shotId: string, filmId: string): void =>
  host.setNodes((nodes) =>
    withOutput(nodes, scriptNodeId, ({ expandedShotNodes, shotVideoVersions }) => {
      const before = expandedShotNodes?.[shotId];
      const versions = shotVideoVersions?.[shotId] ?? (before ? addShotVideoVersion([], before) : []);
      const next = promoteShotVideoVersion(versions, filmId) ?? addShotVideoVersion(versions, filmId);
      return {
        expandedShotNodes: { ...expandedShotNodes, [shotId]: filmId },
        shotVideoVersions: { ...shotVideoVersions, [shotId]: next },
      };
    }),
  );

/**
 * A film that is made from one of a shot is another version of it, to be chosen in the studio. The shot keeps the film
 * that it is shown with: this one may be refused, and expanding the script writes into the current one.
 */
export function noteFilmOfFilm(host: CanvasHost, filmId: string): void {
  const nodes = new Map(host.getNodes().map((node) => [node.id, node]));
  const { scriptNodeId = "", shotId = "" } = readShotRef(nodes.get(filmId)?.metadata.shotVideoRef) ?? {};
  const output = scriptOf(nodes.get(scriptNodeId))?.output;
  if (!output?.shots.some((shot) => shot.shotId === shotId)) return;
  const current = shotFilms(output, shotId, nodes)[0]?.node;
  if (current?.id === filmId) return;
  noteFilm(host, scriptNodeId, shotId, filmId);
  if (current && ["ready", "generating"].includes(filmStateOf(current))) {
    noteFilm(host, scriptNodeId, shotId, current.id);
  }
}

/**
 * A film that an agent makes of the storyboard image of one shot is that shot's film: its script would offer to make it
 * again. One that leads from one storyboard image to another belongs to neither.
 */
export function noteFilmOfFrame(host: CanvasHost, filmId: string): void {
  const nodes = host.getNodes();
  const nodeOf = (id: string) => nodes.find((node) => node.id === id);
  const frames = host.getConnections().flatMap(({ fromNodeId, toNodeId }) => {
    const frame = toNodeId === filmId ? nodeOf(fromNodeId) : undefined;
    const ref = readShotRef(frame?.metadata.shotStoryboardRef);
    return frame && ref ? [{ frame, ref }] : [];
  });
  const [made, another] = frames;
  const script = made && scriptOf(nodeOf(made.ref.scriptNodeId));
  if (!script || another) return;
  const { frame, ref: shotVideoRef } = made;
  const { scriptNodeId, shotId } = shotVideoRef;
  const isInScript = script.output.shots.some((shot) => shot.shotId === shotId);
  if (!isInScript || findStoryboardNode(script.output, shotId, nodeOf) !== frame) return;
  host.setNodes((now) =>
    now.map((node) => (node.id === filmId ? { ...node, metadata: { ...node.metadata, shotVideoRef } } : node)),
  );
  noteFilm(host, scriptNodeId, shotId, filmId);
}
