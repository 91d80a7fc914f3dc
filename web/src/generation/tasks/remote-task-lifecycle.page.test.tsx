import { afterEach, expect, test, vi } from "vitest";
import { render } from "vitest-browser-react";
import type { LumavaneBridge } from "../../lib/desktop/types.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { useAiConfigStore } from "../config/ai-config-store.ts";
import { standInUser } from "../shared/stand-ins.ts";
import { awaitAnswer } from "./awaited-answers.ts";
import { onRemoteTaskDelivery } from "./canvas-delivery.ts";
import { useLastOrders } from "./last-orders.ts";
import { RemoteTaskLifecycle } from "./remote-task-lifecycle.ts";
import { startRemoteGeneration } from "./remote-tasks.ts";

const before = useAiConfigStore.getState().config;
afterEach(() => {
  useAiConfigStore.setState({ config: before });
  delete window.lumavane;
});

test.each(["success", "degraded"] as const)(
  "with projects read with %s, the page follows its tasks, tells the host how many run and the canvas what has arrived",
  async (hydrationStatus) => {
    const counts: number[] = [];
    // The store has to finish its own reading before its status is set by hand.
    await vi.waitUntil(() => useProjectStore.getState().hydrated);
    useProjectStore.setState({ hydrationStatus });
    const user = standInUser(`lifecycle-${hydrationStatus}`);
    const config = user.config({ name: "sora-2", capability: "video" });
    useAiConfigStore.setState({ config });
    await user.setTasks("done");
    const place = useProjectStore.getState().createProject("lifecycle");
    const frame = { title: "", position: { x: 0, y: 0 }, width: 1, height: 1 };
    const film: CanvasNode = { id: "film", type: "video", ...frame, metadata: {} };
    // Comes from elsewhere: nobody here knows its task.
    const remoteTask = { id: "foreign", status: "pending", submittedAt: 0 } as const;
    // Shown as loading without a record behind it, so the component must end it with an error.
    const foreign = { ...film, id: "foreign", metadata: { status: "loading" as const, remoteTask } };
    useProjectStore.getState().updateCanvas(place.projectId, place.canvasId, { nodes: [film, foreign] });
    const heard: string[] = [];
    // Replaced by the component's own listener when it registers, which lets the test play the
    // host's quit.
    let quit = (_: null) => {};
    const tasks: LumavaneBridge["tasks"] = {
      setActiveCount: (count) => counts.push(count),
      onQuit(listener) {
        quit = listener;
        return () => {};
      },
      freeSpace: async () => 1e12,
    };
    // Set before rendering, so that the component finds the host from the start.
    window.lumavane = { tasks } as LumavaneBridge;
    const stopHearing = onRemoteTaskDelivery(({ task, output }) =>
      heard.push(`${task.target.nodeId} ${output?.capability}`),
    );

    const screen = await render(<RemoteTaskLifecycle />);
    const order = { config, capability: "video", prompt: "a cat" } as const;
    await startRemoteGeneration({ ...order, target: { ...place, nodeId: "film" } });
    const statuses = () =>
      useProjectStore
        .getState()
        .findCanvas(place.canvasId)
        ?.canvas.nodes.map(({ metadata }) => metadata.status);
    await vi.waitFor(() => expect(statuses()).toEqual(["success", "error"]));
    // The whole list is compared, so a count told twice in a row would fail as well.
    await vi.waitFor(() => expect(counts).toEqual([0, 1, 0]));
    // dispatchEvent returns false when a listener prevented the default, which is how a page asks
    // before it closes. The event must be cancelable for that.
    const isAsked = () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true }));
    // Nobody could ask for a film whose order isn't confirmed yet.
    await user.answerNext({ lost: "late" });
    const ordering = startRemoteGeneration({ ...order, target: { ...place, nodeId: "foreign" } });
    // Asked while the order is on its way, and no longer once it is confirmed, though the film
    // itself may still be in the making.
    await vi.waitFor(() => expect(isAsked()).toBe(true));
    await ordering;
    await vi.waitFor(() => expect(isAsked()).toBe(false));
    let arrive = () => {};
    // Stays open until arrive is called, so the test decides when the picture comes.
    const picture = awaitAnswer(() => new Promise<void>((resolve) => (arrive = resolve)));
    await vi.waitFor(() => expect([counts.at(-1), isAsked()]).toEqual([1, true]));
    // Whoever quits waits for no pictures.
    quit(null);
    await vi.waitFor(() => expect(counts.at(-1)).toBe(0));
    // With the last orders no longer over, the picture still awaited counts again.
    useLastOrders.setState({ areOver: false });
    await vi.waitFor(() => expect(counts.at(-1)).toBe(1));
    arrive();
    await picture;
    await vi.waitFor(() => expect([counts.at(-1), isAsked()]).toEqual([0, false]));
    expect(heard).toContain("film video");
    stopHearing();
    await screen.unmount();
  },
);
