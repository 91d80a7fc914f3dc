/** When the user last had the storyboard image of a shot made, or chose one, by `performance.now()`. */
const times = new Map<string, number>();

const keyOf = (canvasId: string, scriptNodeId: string, shotId: string) => `${canvasId}/${scriptNodeId}/${shotId}`;

export const noteUsersFrame = (canvasId: string, scriptNodeId: string, shotId: string): void =>
  void times.set(keyOf(canvasId, scriptNodeId, shotId), performance.now());

/** Whether he has done so since that time: an agent that was asked before doesn't know of it. */
export const hasUsersFrameSince = (canvasId: string, scriptNodeId: string, shotId: string, since: number): boolean =>
  (times.get(keyOf(canvasId, scriptNodeId, shotId)) ?? Number.NEGATIVE_INFINITY) > since;
