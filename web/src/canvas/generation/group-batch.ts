import type { CanvasNode } from "../../types/canvas.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { generateFromNode } from "./generate-node.ts";
import { promptToSendAgain } from "./prompt-text.ts";
import { errorText, findNode, type StartedRun } from "./run.ts";
import { waitsForFrame } from "./script/ready-frame.ts";
import { type GenerationServices, generationServices } from "./services.ts";

/** Services take a few films at a time more kindly than all at once. */
const PAUSE_MS = 800;
/** A film takes minutes; a service that refuses it says so within moments. */
const REFUSAL_MS = 4_000;

export interface GroupBatch {
  /** The films that would be made now. */
  start: readonly CanvasNode[];
  /** How many members have their film already. */
  skipped: number;
}

/** Which films of a group are still to be made. One that is being made is neither started nor finished. */
export function planGroupBatch(members: readonly CanvasNode[]): GroupBatch {
  const films = members.filter(
    ({ type, metadata: { generationMode = "video", prompt } }) =>
      type === "video" && generationMode === "video" && Boolean(prompt?.trim()),
  );
  return {
    start: films.filter(({ metadata: { status } }) => status !== "success" && status !== "loading"),
    skipped: films.filter(({ metadata }) => metadata.status === "success").length,
  };
}

/** A film may wait at its service, or have been ordered without an answer: made anew, it would be paid twice. */
async function startFilm(host: CanvasHost, film: CanvasNode, services: GenerationServices): Promise<boolean> {
  try {
    return (await services.retryNodeRemoteTask(film, host)) || (await makeFilm(host, film, services));
  } catch (error) {
    host.notify("error", errorText(host, error));
    return false;
  }
}

/** Resolves once it is clear whether the film is being made: a setting may be missing, or its service refuse it. */
function makeFilm(host: CanvasHost, { id, metadata }: CanvasNode, services: GenerationServices): Promise<boolean> {
  return new Promise((resolve) => {
    let filmId = "";
    const onStarted = ({ nodeId, taskIds }: StartedRun) => {
      filmId = nodeId;
      // The page itself waits for this one until it is there.
      if (taskIds.length === 0) setTimeout(() => resolve(true), REFUSAL_MS);
    };
    const isMade = () => filmId !== "" && findNode(host, filmId)?.metadata.status !== "error";
    void generateFromNode(host, id, "video", promptToSendAgain(metadata), { services, onStarted }).then(() =>
      resolve(isMade()),
    );
  });
}

export async function startGroupBatch(
  host: CanvasHost,
  groupId: string,
  services: GenerationServices = generationServices,
): Promise<void> {
  const nodes = host.getNodes();
  const { start: open, skipped } = planGroupBatch(nodes.filter(({ metadata }) => metadata.groupId === groupId));
  if (open.length === 0) {
    host.notify("info", host.t("canvas.groupBatch.none"));
    return;
  }
  const start = open.filter((film) => !waitsForFrame(nodes, film));
  if (start.length < open.length) {
    host.notify("warning", host.t("canvas.scriptCompose.waitStoryboardSkipped", { count: open.length - start.length }));
  }
  const films: Promise<boolean>[] = [];
  for (const { id } of start) {
    if (films.length > 0) await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    // Somebody may have asked for it, or deleted it, before its turn came.
    const film = findNode(host, id);
    if (!film || host.aborts.isRunning(id) || planGroupBatch([film]).start.length === 0) continue;
    films.push(startFilm(host, film, services));
  }
  const started = (await Promise.all(films)).filter(Boolean).length;
  if (started > 0) host.notify("success", host.t("canvas.groupBatch.started", { started, skipped }));
}
