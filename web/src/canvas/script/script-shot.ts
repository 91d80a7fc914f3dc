/*
 * Resolves ids into live objects for film and frame making: a shot with its script and node, and
 * the entities shots refer to. Both lookups read current state when called, so a result goes stale
 * after an edit.
 */
import { scriptOf } from "../../project/model/script-node.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { ScriptEntity, ScriptRecord, ScriptShot } from "../../types/script.ts";
import { findNode } from "../generation/run.ts";
import type { CanvasHost } from "../open/host-contract.ts";

export interface FoundShot {
  node: CanvasNode;
  script: ScriptRecord;
  shot: ScriptShot;
}

export function findShot(host: CanvasHost, scriptNodeId: string, shotId: string): FoundShot | undefined {
  const node = findNode(host, scriptNodeId);
  const script = scriptOf(node);
  const shot = script?.output.shots.find((one) => one.shotId === shotId);
  // One missing link makes the whole result undefined, so callers need a single check.
  return node && script && shot && { node, script, shot };
}

/** The characters, scenes and props of shots, as they are now. */
export function entitiesOfShots(shots: readonly ScriptShot[]): ScriptEntity[] {
  const { entities } = useScriptEntityStore.getState();
  // Two shots with the same character yield it once. Ids gone from the store drop out below.
  const ids = new Set(shots.flatMap(({ entityRefs }) => entityRefs));
  return [...ids].flatMap((id) => entities.find((entity) => entity.id === id) ?? []);
}

/** Shots whose prompt is confirmed: only these become films. */
export const isConfirmed = ({ composed, finalPrompt }: ScriptShot): boolean => composed && Boolean(finalPrompt?.trim());
