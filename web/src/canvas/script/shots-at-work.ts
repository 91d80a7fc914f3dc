import { useMemo } from "react";
import { create } from "zustand";
import { useCanvas } from "../open/canvas-context.ts";

/** The shots whose frame or film is coming and has no node yet, by canvas, script and shot. */
interface Coming {
  frames: ReadonlySet<string>;
  films: ReadonlySet<string>;
}
const useComing = create<Coming>()(() => ({ frames: new Set(), films: new Set() }));

const keyOf = (canvasId: string, scriptNodeId: string, shotId: string) => `${canvasId}/${scriptNodeId}/${shotId}`;

/** Notes that something is coming for a shot; nothing when it was known already. The result ends it. */
export function expectForShot(
  kind: keyof Coming,
  canvasId: string,
  scriptNodeId: string,
  shotId: string,
): (() => void) | undefined {
  const key = keyOf(canvasId, scriptNodeId, shotId);
  const known = useComing.getState()[kind];
  if (known.has(key)) return undefined;
  useComing.setState({ [kind]: new Set(known).add(key) });
  return () => {
    const left = new Set(useComing.getState()[kind]);
    if (left.delete(key)) useComing.setState({ [kind]: left });
  };
}

/** Tells whether a shot's frame or film counts as being made though it has no node yet: its turn comes later. */
export function useComingOf(scriptNodeId: string): (kind: keyof Coming, shotId: string) => boolean {
  const { canvasId } = useCanvas();
  const coming = useComing();
  return useMemo(
    () => (kind, shotId) => coming[kind].has(keyOf(canvasId, scriptNodeId, shotId)),
    [coming, canvasId, scriptNodeId],
  );
}
