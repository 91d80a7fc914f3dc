import { addShotVideoVersion, promoteShotVideoVersion } from "../../../lib/script/shot-nodes.ts";
import { scriptOf, withScript } from "../../../project/model/script-node.ts";
import type { CanvasHost } from "../../open/host-contract.ts";
import { readyFrame } from "./ready-frame.ts";
import { readShotRef, type ShotRef } from "./script-source.ts";

/** Notes a film as the current one of its shot. */
export const noteFilm = (host: CanvasHost, scriptNodeId: string, shotId: string, filmId: string): void =>
  host.setNodes((nodes) =>
    withScript(nodes, scriptNodeId, ({ output, ...script }) => {
      const { expandedShotNodes, shotVideoVersions } = output;
      const before = expandedShotNodes?.[shotId];
      const versions = shotVideoVersions?.[shotId] ?? (before ? addShotVideoVersion([], before) : []);
      const next = promoteShotVideoVersion(versions, filmId) ?? addShotVideoVersion(versions, filmId);
      return {
        ...script,
        output: {
          ...output,
          expandedShotNodes: { ...expandedShotNodes, [shotId]: filmId },
          shotVideoVersions: { ...shotVideoVersions, [shotId]: next },
        },
      };
    }),
  );

/** A film that an agent makes of the storyboard image of one shot is that shot's film: its script would ask for it again. */
export function noteFilmOfFrame(host: CanvasHost, filmId: string): void {
  const nodes = host.getNodes();
  const refs = host.getConnections().flatMap(({ fromNodeId, toNodeId }): ShotRef[] => {
    const ref =
      toNodeId === filmId && readShotRef(nodes.find(({ id }) => id === fromNodeId)?.metadata.shotStoryboardRef);
    const script = ref && scriptOf(nodes.find(({ id }) => id === ref.scriptNodeId));
    return ref && script && readyFrame(nodes, script, ref.shotId)?.id === fromNodeId ? [ref] : [];
  });
  const [shotVideoRef, another] = refs;
  if (!shotVideoRef || another) return;
  host.setNodes((now) =>
    now.map((node) => (node.id === filmId ? { ...node, metadata: { ...node.metadata, shotVideoRef } } : node)),
  );
  noteFilm(host, shotVideoRef.scriptNodeId, shotVideoRef.shotId, filmId);
}
