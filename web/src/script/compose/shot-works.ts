/*
 * Joins each shot of the script with the canvas nodes that were made from it, and counts the films
 * still being made. The ids of films and storyboard images are gathered first, because their
 * records are fetched in one go; the memo then looks up each shot's nodes among these records.
 * What isComing reports takes precedence over the state read from a node.
 */
import { useMemo } from "react";
import { useComingOf } from "../../canvas/script/shots-at-work.ts";
import { useNodeRecords } from "../../canvas/script/use-canvas-nodes.ts";
import { isAtWork } from "../../lib/script/node-picture.ts";
import {
  type FilmState,
  filmStateOf,
  findStoryboardNode,
  type ShotFilm,
  type StoryboardImageState,
  shotFilms,
  storyboardImageStateOf,
  storyboardNodeIds,
} from "../../lib/script/shot-nodes.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { ScriptShot } from "../../types/script.ts";
import { useStudio } from "../studio-context.ts";

/** A shot with what was made of it so far. */
export interface ShotWork {
  shot: ScriptShot;
  /** All versions, the current one first. */
  films: readonly ShotFilm[];
  filmState: FilmState;
  /** The storyboard image, when the script begins with these. */
  frame: CanvasNode | undefined;
  frameState: StoryboardImageState;
}

/** The node of the film that a shot is shown with. */
export const playableFilm = ({ films, filmState }: ShotWork): CanvasNode | undefined =>
  filmState === "ready" ? films[0]?.node : undefined;

export function useShotWorks(): { works: readonly ShotWork[]; generating: number } {
  const { script, nodeId } = useStudio();
  const { output, template } = script;
  const isComing = useComingOf(nodeId);
  const { shots, expandedShotNodes = {}, shotVideoVersions = {} } = output;
  const versions = shots.flatMap(({ shotId }) => (shotVideoVersions[shotId] ?? []).map((version) => version.nodeId));
  // Films are found through the noted versions as well as through the expanded nodes of a shot, so
  // the ids of both are needed for the lookup.
  const filmIds = [...versions, ...shots.flatMap(({ shotId }) => expandedShotNodes[shotId] ?? [])];
  const nodes = useNodeRecords([...filmIds, ...shots.flatMap(({ shotId }) => storyboardNodeIds(output, shotId))]);
  const hasFrames = template?.storyboardFirst ?? false;

  return useMemo(() => {
    const works = output.shots.map((shot): ShotWork => {
      const { shotId } = shot;
      const films = shotFilms(output, shotId, nodes);
      const frame = hasFrames ? findStoryboardNode(output, shotId, (id) => nodes.get(id)) : undefined;
      // A film that is on its way makes the shot generating even if its current film is ready, so
      // playableFilm gives nothing during that time.
      return {
        shot,
        films,
        filmState: isComing("films", shotId) ? "generating" : filmStateOf(films[0]?.node),
        frame,
        frameState: hasFrames && isComing("frames", shotId) ? "generating" : storyboardImageStateOf(frame),
      };
    });
    // A set, so a node that is listed more than once counts once.
    const made = new Set(works.flatMap(({ films }) => films.flatMap(({ node }) => (isAtWork(node) ? node.id : []))));
    const coming = works.filter(({ shot: { shotId }, films }) => {
      // A shot with a film node at work is already counted in made. If shot 1 is coming and has
      // such a node, and shot 2 is coming without one, the sum is 1 + 1 = 2, not 3.
      const isNoted = films.some(({ node }) => made.has(node.id));
      return isComing("films", shotId) && !isNoted;
    });
    return { works, generating: made.size + coming.length };
  }, [output, nodes, hasFrames, isComing]);
}
