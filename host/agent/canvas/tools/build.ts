/*
 * Collects the agent's tool definitions into one flat array. The factories get the same
 * CanvasTools object, and the array then picks single tools out of their results, so the order is
 * decided here and not in the factories. A tool that a factory starts to return does not reach
 * this array until it is named in it.
 */
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import { createCameraTool } from "./camera.ts";
import { createEditingTools } from "./editing.ts";
import { createAttachmentTools } from "./files.ts";
import { createGenerationTools } from "./generation.ts";
import { createKeyFrameTools } from "./key-frames.ts";
import { createLibraryTools } from "./library.ts";
import { createReadingTools } from "./reading.ts";
import { createScriptTool } from "./script.ts";
import { createScriptAssetTool } from "./script-assets.ts";
import { createShotTools } from "./shots.ts";
import type { CanvasTools } from "./tool.ts";

/** The agent's canvas tools, in the order in which the model reads of them. */
export function buildCanvasTools(tools: CanvasTools): ToolDefinition[] {
  const reading = createReadingTools(tools);
  const editing = createEditingTools(tools);
  const generation = createGenerationTools(tools);
  const shots = createShotTools(tools);
  const keyFrames = createKeyFrameTools(tools);
  const library = createLibraryTools(tools);
  // tools.files may be absent. Then files is undefined and both spreads below add nothing, so the
  // four attachment tools drop out together and the order of the rest stays as it is.
  const files = tools.files && createAttachmentTools(tools.files, tools.importFile);
  return [
    reading.state,
    reading.image,
    createCameraTool(tools),
    ...(files ? [files.read, files.folder, files.place] : []),
    generation.node,
    createScriptTool(tools),
    createScriptAssetTool(tools),
    shots.update,
    shots.add,
    shots.delete,
    shots.replace,
    shots.reorder,
    keyFrames.compile,
    keyFrames.generate,
    editing.apply,
    reading.selection,
    editing.select,
    editing.viewport,
    editing.update,
    editing.updateText,
    editing.delete,
    editing.connect,
    editing.create,
    editing.createTexts,
    ...(files ? [files.placePictures] : []),
    generation.text,
    generation.run,
    reading.projects,
    generation.status,
    generation.models,
    library.list,
    library.add,
  ];
}
