import { addShotVideoVersion, findStoryboardNode, promoteShotVideoVersion } from "../../../lib/script/shot-nodes.ts";
import { scriptOf, withOutput } from "../../../project/model/script-node.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { CanvasHost } from "../../open/host-contract.ts";
import { readShotRef, type ShotRef } from "./script-source.ts";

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

/** Gives a film that was ordered outside the studio to its shot, as long as the script has that. */
function bindFilm(host: CanvasHost, filmId: string, shotVideoRef: ShotRef): void {
  const { scriptNodeId, shotId } = shotVideoRef;
  const script = scriptOf(host.getNodes().find(({ id }) => id === scriptNodeId));
  if (!script?.output.shots.some((shot) => shot.shotId === shotId)) return;
  host.setNodes((nodes) =>
    nodes.map((node) => (node.id === filmId ? { ...node, metadata: { ...node.metadata, shotVideoRef } } : node)),
  );
  noteFilm(host, scriptNodeId, shotId, filmId);
}

/** A film that is made from one of a shot is that shot's newest. One that comes into its own place has its shot already. */
export function noteFilmOfFilm(host: CanvasHost, filmId: string, source: CanvasNode | undefined): void {
  const ref = readShotRef(source?.metadata.shotVideoRef);
  const film = host.getNodes().find(({ id }) => id === filmId);
  if (ref && !film?.metadata.shotVideoRef) bindFilm(host, filmId, ref);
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
  const { frame, ref } = made;
  if (findStoryboardNode(script.output, ref.shotId, nodeOf) === frame) bindFilm(host, filmId, ref);
}
