import { expect, test, vi } from "vitest";
import { useProjectStore } from "../../project/store/project-store.ts";
import { requestAudioGeneration } from "../entry/request-audio.ts";
import { requestGeneration } from "../entry/request-images.ts";
import { requestImageQuestion } from "../entry/request-text.ts";
import { standInUser } from "../shared/stand-ins.ts";
import { endOrders, useLastOrders } from "./last-orders.ts";
import { startRemoteGeneration } from "./remote-tasks.ts";

test("nothing is ordered once the user has quit, whoever asks for it, until the program has stayed open after all", async () => {
  await vi.waitUntil(() => useProjectStore.getState().hydrated);
  const user = standInUser("last-orders");
  const target = { ...useProjectStore.getState().createProject("last"), nodeId: "film" };
  const node = {
    ...{ id: "film", type: "video", title: "" },
    position: { x: 0, y: 0 },
    width: 1,
    height: 1,
    metadata: {},
  };
  useProjectStore.getState().updateCanvas(target.projectId, target.canvasId, { nodes: [node] });
  const film = { config: user.config({ name: "sora-2", capability: "video" }), capability: "video", target } as const;
  const picture = () => requestGeneration(user.config({ name: "gpt-image-2", capability: "image" }), "a cat");
  const orders = [
    picture,
    () => requestAudioGeneration(user.config({ name: "gpt-4o-mini-tts", capability: "audio" }), "a cat"),
    () => requestImageQuestion(user.config({ name: "gpt-5.5", capability: "text" }), [], () => {}),
    () => startRemoteGeneration({ ...film, prompt: "a cat" }),
  ];
  // Faked before the first `endOrders`, so that its 60-second timer stands still and the orders
  // below can't outlast the quit.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  // Its references are being made ready.
  const begun = startRemoteGeneration({ ...film, prompt: "a cat", onRecorded: endOrders });
  // A task that was already recorded comes back as failed, whereas orders begun after the quit
  // reject.
  expect(await begun).toMatchObject({ status: "failed", wasNeverTaken: true });
  // The first quit's timer is frozen, so the store is reopened by hand.
  useLastOrders.setState({ areOver: false });
  addEventListener("uploaded", endOrders, { once: true });
  const script = 'await http.get("/models"); dispatchEvent(new Event("uploaded")); return http.post("/images")';
  const uploading = requestGeneration(user.config({ name: "own", capability: "image", script }), "a cat");
  await expect(uploading).rejects.toThrow("生成已中断");
  for (const order of orders) await expect(order()).rejects.toThrow("生成已中断");
  // Fires the timers of both quits, which must happen before real timers return and drop them.
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  expect((await user.requests()).map(({ path }) => path)).toEqual(["/v1/models"]);
  expect(await picture()).toHaveLength(1);
});
