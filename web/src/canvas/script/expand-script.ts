import type { CanvasHost } from "../open/host-contract.ts";

/**
 * Gives each confirmed shot its film node with prompt, references and sounds, and tells what it did. Nothing is
 * generated. It answers with false when there was nothing to expand or the user was told why it can't be done.
 */
export async function expandScript(_host: CanvasHost, _scriptNodeId: string): Promise<boolean> {
  throw new Error("not built yet");
}
