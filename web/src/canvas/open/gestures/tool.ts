import type { Board, CanvasTool } from "../board.ts";

let chosen: CanvasTool = "pan";

/** The tool that the user chose last holds for the next canvas too, until the program ends. */
export const chosenTool = (): CanvasTool => chosen;
export function chooseTool(board: Board, tool: CanvasTool): void {
  chosen = tool;
  board.set({ tool });
}
