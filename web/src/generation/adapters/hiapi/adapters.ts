import type { AdapterContext, MediaModality, RemoteMediaAdapter } from "../contract.ts";
import { loadHiapiCatalog } from "./catalog.ts";
import { buildHiapiImageRequest } from "./image-request.ts";
import { buildHiapiMusicRequest, buildHiapiSpeechRequest } from "./sound-request.ts";
import { type HiapiResultType, type HiapiTaskBody, queryHiapiTask, submitHiapiTask } from "./task.ts";
import { buildHiapiVideoRequest } from "./video-request.ts";

/** A generation doesn't wait longer for a list that only helps to choose its values. */
const CATALOG_WAIT = 4_000;

async function waitForCatalog(): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const over = new Promise((resolve) => {
    timer = setTimeout(resolve, CATALOG_WAIT);
  });
  await Promise.race([loadHiapiCatalog(), over]);
  clearTimeout(timer);
}

interface Kind {
  modality: MediaModality;
  result: HiapiResultType;
  usesCatalog: boolean;
  build(context: AdapterContext): HiapiTaskBody;
}

function hiapi({ modality, result, usesCatalog, build }: Kind): RemoteMediaAdapter {
  /** A repeated submission must be the same to the letter, though the catalogue may have arrived in between. */
  const bodies = new WeakMap<AdapterContext, HiapiTaskBody>();
  const waits = new WeakMap<AdapterContext, Promise<void>>();
  /** What the user connects is judged by the same list as what is sent; it is waited for once. */
  const waitOnce = async (context: AdapterContext) => {
    const wait = waits.get(context) ?? waitForCatalog();
    waits.set(context, wait);
    await wait;
  };
  return {
    id: `hiapi.${modality}`,
    version: 1,
    modality,
    execution: "remote_task",
    idempotentSubmit: true,
    takesOneImage: modality === "video",
    async validate(context) {
      if (usesCatalog) await waitOnce(context);
      build(context);
    },
    async submit(context) {
      if (usesCatalog) await waitOnce(context);
      const body = bodies.get(context) ?? build(context);
      bodies.set(context, body);
      return submitHiapiTask(context, body);
    },
    query: (context) => queryHiapiTask(context, result),
  };
}

export const hiapiAdapters: readonly RemoteMediaAdapter[] = [
  hiapi({ modality: "image", result: "image", usesCatalog: true, build: buildHiapiImageRequest }),
  hiapi({ modality: "video", result: "video", usesCatalog: true, build: buildHiapiVideoRequest }),
  hiapi({ modality: "speech", result: "audio", usesCatalog: false, build: buildHiapiSpeechRequest }),
  hiapi({ modality: "music", result: "audio", usesCatalog: false, build: buildHiapiMusicRequest }),
];
