/** What operations have selected last, by canvas. */
const selections = new Map<string, string>();

export const noteSelection = (canvasId: string, nodeIds: readonly string[]): void =>
  void selections.set(canvasId, nodeIds.join());

/** Whether the user has selected none of these nodes himself. */
export const isOwnSelection = (canvasId: string, nodeIds: readonly string[]): boolean =>
  nodeIds.length === 0 || selections.get(canvasId) === nodeIds.join();
