import { buildImageMetadata } from "../../../project/model/node-metadata.ts";
import { withMetadata } from "../../../project/model/node-results.ts";
import { makePicture } from "../make-media.ts";
import type { Payload } from "../payload.ts";
import { findNode, type Run, updateNode } from "../run.ts";
import { isFilled } from "./settle.ts";

/** Makes one picture and shows it in the node that it was asked for, such as a panorama. */
export async function fillNodeItself(run: Run, payload: Payload): Promise<void> {
  const { host, source, config, controller, onPlaced, onStarted } = run;
  // It may have gone while the references were read: a picture for it would have no place.
  if (!source || !findNode(host, source.id)) return;
  const { id } = source;
  const prompt = run.prompt.trim();
  run.resultId = id;
  updateNode(host, id, (node) => withMetadata(node, { prompt, status: "loading", errorDetails: undefined }));
  onPlaced?.(id);
  onStarted?.({ nodeId: id, taskIds: [] });
  const picture = await makePicture(run, payload, id);
  if (controller.signal.aborted) return;
  updateNode(host, id, (node) =>
    isFilled(node)
      ? node
      : withMetadata(node, {
          ...buildImageMetadata(picture),
          prompt,
          model: config.model,
          status: "success",
          errorDetails: undefined,
        }),
  );
  // Whoever has gone on elsewhere may be writing in another panel.
  if (host.getSelection().join() === run.selection) host.openPanel(null);
}
