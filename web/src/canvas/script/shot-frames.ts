import type { StoryboardOptions } from "../generation/script/storyboard.ts";
import type { CanvasHost } from "../open/host-contract.ts";

export type FrameSource = { kind: "canvas"; nodeId: string } | { kind: "library"; assetId: string };

/** Makes a copy of a picture the storyboard image of a shot. Fails when the picture can't be read. */
export async function pickShotFrame(
  _host: CanvasHost,
  _scriptNodeId: string,
  _shotId: string,
  _source: FrameSource,
): Promise<void> {
  throw new Error("not built yet");
}

/** Makes the storyboard images of shots, one after the other; all of them count as being made from now on. */
export async function generateShotFrames(
  _host: CanvasHost,
  _scriptNodeId: string,
  _shotIds: readonly string[],
  _options: StoryboardOptions = {},
): Promise<void> {
  throw new Error("not built yet");
}
