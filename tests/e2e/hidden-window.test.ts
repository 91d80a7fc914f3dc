import { afterAll, expect, test } from "vitest";
import { whileHidden } from "../support/hidden-window.ts";
import { type Relay, startRelay } from "../support/relay.ts";
import {
  control,
  openWith,
  ownProvider,
  page,
  program,
  standIns,
  startProgram,
  user,
} from "../support/running-program.ts";
import { CANVAS_STORE, storedProjects, storedText } from "../support/stored.ts";

let relay: Relay | undefined;
startProgram({
  async prepare() {
    relay?.stop();
    relay = await startRelay(standIns.url);
    await placeOrders(relay.url);
    await control("/__tasks", { key: "mine", state: "done" });
  },
});
afterAll(() => relay?.stop());

const KINDS = ["video", "audio", "image"] as const;
const date = new Date().toISOString();

/** A canvas with an order for each kind, which only waits to be given. */
async function placeOrders(baseUrl: string): Promise<void> {
  const nodes = KINDS.map((generationMode, index) => ({
    ...{ id: generationMode, type: "config", title: generationMode, width: 340, height: 260 },
    position: { x: 150 + index * 420, y: 150 },
    metadata: { generationMode, prompt: "waves", composerContent: "waves" },
  }));
  const canvas = { id: "c", title: "c", createdAt: date, updatedAt: date, nodes, connections: [] };
  const project = { id: "p", title: "p", createdAt: date, updatedAt: date, canvases: [canvas] };
  const config = ownProvider("mine", {
    "sora-2": "video",
    "gpt-4o-mini-tts": "audio",
    "gpt-image-2": "image",
  });
  await storedText(page, CANVAS_STORE, JSON.stringify({ state: { projects: [project] }, version: 0 }));
  await page.evaluate(() => {
    location.hash = "#/canvas/p/c";
  });
  await openWith({ ...config, channels: [{ ...config.channels[0], baseUrl }] });
  await user.putAgentAway();
}

test("a film, speech and a picture that are ready while the window is minimised arrive there, with size and length", async () => {
  let hide = () => {};
  const isHidden = new Promise<void>((resolve) => {
    hide = resolve;
  });
  relay?.watch(({ method, isAnswered }) => method === "POST" && isAnswered && isHidden);
  for (const kind of KINDS) {
    await page
      .locator(`[data-node-id=${kind}]`)
      .getByRole("button", { name: /^Generate / })
      .click();
  }
  const posts = () => standIns.requests.filter(({ method }) => method === "POST");
  await expect.poll(posts).toHaveLength(KINDS.length);

  await whileHidden(program, async (hidden) => {
    hide();
    const results = async () => {
      const [project] = await storedProjects(hidden);
      return project?.canvases[0]?.nodes.flatMap(({ type, metadata }) =>
        type === "config" ? [] : [{ type, metadata }],
      );
    };
    const made = { status: "success", assetRef: { backend: "project-file" } };
    await expect.poll(results, { timeout: 60_000 }).toMatchObject([
      { type: "video", metadata: { ...made, naturalWidth: 640, naturalHeight: 360, durationMs: 3000 } },
      { type: "audio", metadata: { ...made, durationMs: 1020 } },
      { type: "image", metadata: { ...made, naturalWidth: 1024, naturalHeight: 1024 } },
    ]);
  });
  expect(posts()).toHaveLength(KINDS.length);
});
