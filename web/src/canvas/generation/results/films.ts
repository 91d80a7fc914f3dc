/*
 * Makes a film and shows it in a result node. The node is placed first, in the loading state and
 * with the record of how it is made, so that there is something to fill or to mark as failed. From
 * there a remote task goes to runLongTasks, which ends the work here; otherwise the film is
 * awaited, written into the node, and the source is settled.
 */
import { FILM_SETTINGS, settingsOnNode } from "../../../lib/generation-settings.ts";
import { showFilm } from "../../../project/model/node-results.ts";
import { sizeFromAspectSpec } from "../../../project/model/node-size.ts";
import { NODE_TYPE_DEFAULTS } from "../../../project/model/node-types.ts";
import type { NodeMetadata } from "../../../types/canvas.ts";
import { createLineageConnections } from "../lineage.ts";
import { makeFilm } from "../make-media.ts";
import { type Payload, tellLeftOut } from "../payload.ts";
import { type Run, updateNode } from "../run.ts";
import { noteFilmOfFilm } from "../script/note-film.ts";
import { storedReferenceList } from "../stored-references.ts";
import { runLongTasks } from "./long-tasks.ts";
import { placeResult } from "./result-node.ts";
import { settleSource } from "./settle.ts";

/** What a film remembers of how it was made. */
export const filmRecord = ({ config }: Pick<Run, "config">, { prompt, context }: Payload): NodeMetadata => ({
  prompt,
  model: config.model,
  ...settingsOnNode(config, FILM_SETTINGS),
  references: storedReferenceList(context),
});

export async function generateFilm(run: Run, payload: Payload): Promise<void> {
  const { host, config, source, plan, onStarted } = run;
  const { width, height } = NODE_TYPE_DEFAULTS.video;
  // A run may have no source; then neither value is carried over.
  const { providerOptions, shotVideoRef } = source?.metadata ?? {};
  const nodeId = placeResult(run, {
    type: "video",
    fallbackTitle: "Generated Video",
    prompt: payload.prompt,
    size: sizeFromAspectSpec(config.size, width, height) ?? { width, height },
    metadata: {
      ...filmRecord(run, payload),
      status: "loading",
      remoteTask: undefined,
      ...(providerOptions && { providerOptions }),
      ...(shotVideoRef !== undefined && { shotVideoRef }),
    },
    // The nodes and connections are read from the host when this is called, not when the run
    // began.
    connect: (from, resultId) => createLineageConnections(from, resultId, host.getNodes(), host.getConnections()),
  });
  noteFilmOfFilm(host, nodeId);
  tellLeftOut(run, payload);
  if (plan.mode === "remote_task") return runLongTasks(run, payload, { capability: "video", nodeId });
  // There is no remote task on this path, so the list of ids is empty.
  onStarted?.({ nodeId, taskIds: [] });
  const stored = await makeFilm(run, payload, nodeId);
  // A node that has got content while the film was being made keeps it.
  updateNode(host, nodeId, (node) => (node.metadata.content ? node : showFilm(node, stored)));
  settleSource(run);
}
