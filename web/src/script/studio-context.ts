import { createContext, use } from "react";
import type { CanvasHost } from "../canvas/open/host-contract.ts";
import type { ScriptEntity, ScriptRecord, ScriptShot } from "../types/script.ts";
import type { UndoDirection } from "../ui/controls/editable/editable.ts";

/** Shots, their characters, scenes and props, and what is made of them. */
export type StudioStep = 1 | 2 | 3;

/** The script that the studio shows, and what all its steps do with it. */
export interface Studio {
  readonly host: CanvasHost;
  /** The script's node. */
  readonly nodeId: string;
  readonly script: ScriptRecord;
  /** The characters, scenes and props that the script lists. */
  readonly entities: readonly ScriptEntity[];
  /** The selected shot. */
  readonly shot: ScriptShot | undefined;
  selectShot(shotId: string | undefined): void;
  readonly step: StudioStep;
  openStep(step: StudioStep): void;
  /** What the user changes. Letters name the field that they are typed into: all of them are one step of undo. */
  update(change: (script: ScriptRecord) => ScriptRecord, typedInto?: string): void;
  /** Changes fields of one shot, and nothing else. */
  updateShot(shotId: string, patch: Partial<ScriptShot>, typedInto?: string): void;
  /** Undo and redo of the canvas, which has every change of a script; true when there was something. */
  undo(direction: UndoDirection): boolean;
  close(): void;
}

export const StudioContext = createContext<Studio | null>(null);

export function useStudio(): Studio {
  const studio = use(StudioContext);
  if (!studio) throw new Error("no script is open here");
  return studio;
}
