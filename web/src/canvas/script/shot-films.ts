import { existingShotVideoVersions, promoteShotVideoVersion } from "../../lib/script/shot-nodes.ts";
import { withScript } from "../../project/model/script-node.ts";
import type { CanvasNode, NodeMetadata } from "../../types/canvas.ts";
import type { ScriptOutput } from "../../types/script.ts";
import type { RunOptions } from "../generation/run.ts";
import type { CanvasHost } from "../open/host-contract.ts";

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
  /** Settings of this film alone. By default it is made as the shot's last one, the first as the script says. */
  settings?: NodeMetadata;
}

/**
 * Makes a film of a confirmed shot: its first one, or another version, which is the current one at once. Whatever
 * prevents it is told to the user. It never fails.
 */
export async function generateShotFilm(
  _host: CanvasHost,
  _scriptNodeId: string,
  _shotId: string,
  _options: ShotFilmOptions = {},
): Promise<void> {
  throw new Error("not built yet");
}
