import { MemoryRouter, Route, Routes } from "react-router";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { uploadImage } from "../../project/media/image-store.ts";
import { registerBuiltinNodeTypes } from "../../project/model/builtin-node-types.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { buildImageMetadata } from "../../project/model/node-metadata.ts";
import { fitSizeInBox } from "../../project/model/node-size.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { Size } from "../../types/canvas.ts";
import { Notices } from "../../ui/controls/notify.tsx";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { type LentCanvas, lentCanvas } from "../open/canvas-host.ts";
import { CanvasPage } from "../page/canvas-page.tsx";
import "../../app/styles.css";

beforeAll(() => {
  setUiLanguage("en-US");
  registerBuiltinNodeTypes();
});
afterEach(() => useProjectStore.setState({ projects: [] }));

async function drawn({ width, height }: Size): Promise<Blob> {
  const surface = new OffscreenCanvas(width, height);
  const context = surface.getContext("2d");
  if (!context) throw new Error("no surface");
  context.fillStyle = "teal";
  context.fillRect(0, 0, width, height);
  return surface.convertToBlob();
}

let canvas: LentCanvas;
const state = () => canvas.board.getState();
const pictures = () =>
  state().nodes.map(({ title, position, metadata }) => ({
    title,
    position,
    size: [metadata.naturalWidth, metadata.naturalHeight],
  }));
const button = (name: string) => page.getByRole("button", { name, exact: true });

/** The page of a canvas with one picture on it, which is selected. */
async function openCanvasWith(size: Size) {
  await page.viewport(1280, 800);
  await vi.waitFor(() => expect(useProjectStore.getState().hydrationStatus).toBe("success"));
  const { createProject, updateCanvas } = useProjectStore.getState();
  const { projectId, canvasId } = createProject("p");
  const metadata = { ...buildImageMetadata(await uploadImage(await drawn(size))), prompt: "a bay" };
  const node = createCanvasNode("image", { x: 0, y: 0 }, metadata);
  const photo = {
    ...node,
    id: "photo",
    title: "Photo",
    ...fitSizeInBox(size.width, size.height),
    position: { x: 0, y: 0 },
  };
  updateCanvas(projectId, canvasId, { nodes: [photo], viewport: { x: 60, y: 120, k: 0.5 } });
  await render(
    <MemoryRouter initialEntries={[`/canvas/${projectId}/${canvasId}`]}>
      <div style={{ position: "fixed", inset: 0 }}>
        <Routes>
          <Route path="/canvas/:projectId/:canvasId" element={<CanvasPage />} />
        </Routes>
      </div>
      <Notices />
    </MemoryRouter>,
  );
  canvas = await vi.waitUntil(() => lentCanvas(canvasId));
  canvas.board.set({ selectedNodeIds: new Set(["photo"]) });
}

test("a crop shows the size that it will have, and stands beside its picture", async () => {
  await openCanvasWith({ width: 1000, height: 500 });
  await button("Crop into a new node").click();
  await expect.element(page.getByText("Crop size 760 x 380")).toBeVisible();
  await button("1:1").click();
  await expect.element(page.getByText("Crop size 380 x 380")).toBeVisible();
  await userEvent.keyboard("{Enter}");
  await expect.poll(pictures).toHaveLength(2);
  expect(pictures()[1]).toEqual({ title: "Cropped Image", position: { x: 736, y: 0 }, size: [380, 380] });
});
