import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import type { ChannelInput } from "../../generation/config/channels.ts";
import { type LoggedRequest, standInUser } from "../../generation/shared/stand-ins.ts";
import { useAiSourceStore } from "../../generation/sources/ai-source-store.ts";
import { deleteStoredImages, uploadImage } from "../../project/media/image-store.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import { buildImageMetadata } from "../../project/model/node-metadata.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { Size } from "../../types/canvas.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { drawMask } from "../images/image-work.ts";
import { canvasHost } from "../open/canvas-host.ts";
import { openSession } from "../open/canvas-session.ts";
import { generateAngleEdit, generateMaskEdit } from "./derived-edits.ts";
import { generateFromNode } from "./generate-node.ts";
import { retryNode } from "./retry.ts";

/**
 * Taken while the module loads, before openPhoto replaces the settings for the first time.
 */
const before = useAiConfigStore.getState().config;
beforeAll(async () => {
  setUiLanguage("en-US");
  await useAiSourceStore.getState().hydrate();
  // Projects are created in this store, so the tests wait until it has loaded what was kept.
  await vi.waitUntil(() => useProjectStore.getState().hydrated);
});
afterAll(() => {
  useAiConfigStore.setState({ config: before });
  setUiLanguage("zh-CN");
});

/** A photograph as a phone takes it upright: its pixels lie on their side, and a note says how to turn them. */
async function photoOnItsSide({ width, height }: Size): Promise<Blob> {
  // Width and height are swapped: for a picture seen as 60 by 90 the surface is 90 wide and 60
  // high.
  const surface = new OffscreenCanvas(height, width);
  surface.getContext("2d")?.fillRect(0, 0, 9, 9);
  const plain = await surface.convertToBlob({ type: "image/jpeg" });
  const entry = [0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0];
  const notes = [0x45, 0x78, 0x69, 0x66, 0, 0, 0x4d, 0x4d, 0, 42, 0, 0, 0, 8, 0, 1, ...entry, 0, 0, 0, 0];
  // The length counts its own two bytes as well: 32 bytes of notes give 34. Its upper byte is
  // fixed at 0, so the notes must stay below 254 bytes.
  const segment = new Uint8Array([0xff, 0xe1, 0, notes.length + 2, ...notes]);
  // The segment goes right behind the two bytes that open every JPEG, ahead of all other segments.
  return new Blob([plain.slice(0, 2), segment, plain.slice(2)], { type: "image/jpeg" });
}

async function openPhoto(key: string, name = "gpt-image-2", channel: ChannelInput = {}) {
  const user = standInUser(key, channel);
  const config = user.config({ name, capability: "image" }, { imageModel: `a::${name}` });
  useAiConfigStore.setState({ config });
  const { projectId, canvasId } = useProjectStore.getState().createProject(key);
  const size = { width: 60, height: 90 };
  const stored = await uploadImage(await photoOnItsSide(size));
  // The node is 400 by 600 while its picture has 60 by 90 pixels, so a test can tell the box on
  // the canvas from the size of the picture.
  const photo = { ...createCanvasNode("image", { x: 0, y: 0 }, buildImageMetadata(stored)), width: 400, height: 600 };
  useProjectStore.getState().updateCanvas(projectId, canvasId, { nodes: [photo] });
  const session = openSession(projectId, canvasId);
  const host = canvasHost(canvasId);
  // The mask has the upright size. Its stroke at y 70 would lie outside the stored pixels, which
  // are only 60 high, so a mix-up of the two orientations matters here.
  const mask = await drawMask(size, [{ mode: "paint", size: 10, points: [{ x: 20, y: 70 }] }]);
  if (!session || !mask) throw new Error("nothing to work on");
  // Looked up anew at each call, since a run replaces the nodes. The photo is node 0, so the first
  // result is node 1.
  const result = () => {
    const node = host.getNodes()[1];
    if (!node) throw new Error("nothing was made");
    return node;
  };
  return { user, host, photo, size, mask, result, close: session.close };
}

interface Part {
  name: string;
  value?: string;
  base64?: string;
  type?: string;
}
/**
 * A part that was not sent gives an empty object, which is how a test sees that a request had no
 * mask.
 */
const partOf = ({ body }: LoggedRequest, name: string): Part => body.find((part: Part) => part.name === name) ?? {};

async function pixelsAsSent({ base64, type }: Part): Promise<Size> {
  // Decodes the picture instead of trusting any noted size, so the measures are those a receiver
  // would see.
  const bitmap = await createImageBitmap(await (await fetch(`data:${type};base64,${base64}`)).blob());
  return { width: bitmap.width, height: bitmap.height };
}

test("a local edit keeps its mask until it succeeds, and without it there is no other try", async () => {
  const { user, host, photo, size, mask, result, close } = await openPhoto("repaint");
  await user.answerNext({ status: 500, body: { error: { message: "busy" } } });
  // The call resolves although the service refuses: the failure is to be read from the new node,
  // which has the box of the photo and is selected.
  await generateMaskEdit(host, photo.id, { prompt: "make it red", mask, size });
  expect(result()).toMatchObject({ title: "make it red", width: 400, height: 600, metadata: { status: "error" } });
  expect(host.getSelection()).toEqual([result().id]);

  await retryNode(host, result().id);
  expect(result().metadata).toMatchObject({ status: "success", content: expect.stringMatching(/^blob:/) });
  const [first, second] = await user.requests();
  if (!first || !second) throw new Error("nothing was sent");
  // A part is compared by its bytes if it is a file and by its text otherwise, so the retry must
  // repeat picture, mask and prompt exactly.
  const contentOf = (sent: LoggedRequest) =>
    ["image", "mask", "prompt"].map((name) => partOf(sent, name)).map(({ base64, value }) => base64 ?? value);
  expect(contentOf(second)).toEqual(contentOf(first));
  expect(partOf(first, "prompt").value).toMatch(/keep everything else unchanged\. make it red$/);
  // Both lie as the user saw them.
  expect(await pixelsAsSent(partOf(first, "image"))).toEqual(size);
  expect(await pixelsAsSent(partOf(first, "mask"))).toEqual(size);

  const ref = result().metadata.mask?.assetRef;
  // Takes away only the stored mask. The retry after it must send nothing, so the log stays at two
  // requests; a request without the mask would change the whole picture.
  await deleteStoredImages([ref?.backend === "indexeddb" ? ref.storageKey : ""]);
  await retryNode(host, result().id);
  expect(await user.requests()).toHaveLength(2);
  close();
});

test("a local edit that failed is one still when the user tells it in other words", async () => {
  const { user, host, photo, size, mask, result, close } = await openPhoto("reworded");
  await user.answerNext({ status: 500, body: { error: { message: "busy" } } });
  await generateMaskEdit(host, photo.id, { prompt: "make it red", mask, size });
  // The result has failed and holds no picture, so the new words go into the same node, together
  // with the mask of the first try.
  await generateFromNode(host, result().id, "image", "make it blue");
  const [first, second] = await user.requests();
  if (!first || !second) throw new Error("nothing was sent");
  expect(partOf(second, "mask")).toEqual(partOf(first, "mask"));
  expect(partOf(second, "prompt").value).toMatch(/unchanged\. make it blue$/);

  // What is made of the result is a new picture: nothing of it is masked.
  await generateFromNode(host, result().id, "image", "with a hat");
  const third = (await user.requests())[2];
  expect(third && partOf(third, "mask")).toEqual({});
  expect(host.getNodes()[2]?.metadata.mask).toBeUndefined();
  close();
});

test("a local edit is tried again in other words on the picture that was painted, whatever its source shows now", async () => {
  const { user, host, photo, size, mask, result, close } = await openPhoto("painted");
  const refuse = () => user.answerNext({ status: 500, body: { error: { message: "refused" } } });
  await refuse();
  await generateMaskEdit(host, photo.id, { prompt: "make it red", mask, size });
  host.setNodes((nodes) =>
    nodes.map((node) => {
      // Two changes in one pass: the photo loses its picture, and the failed result gets a new
      // prompt. A retry that looked at the source again would find nothing to send.
      const change = node.id === photo.id ? { content: "", storageKey: undefined } : { prompt: "make it blue" };
      return { ...node, metadata: { ...node.metadata, ...change } };
    }),
  );
  // The first retry is refused as well, so the second one shows that a failed retry does not lose
  // the painted picture or its mask.
  await refuse();
  await retryNode(host, result().id);
  await retryNode(host, result().id);
  // Each row holds picture, mask and the last 12 characters of the prompt. "make it blue" fills
  // all 12; "make it red" has 11, so the space before it is kept in the row.
  const sent = (await user.requests()).map((request) => [
    ...[partOf(request, "image"), partOf(request, "mask")].map(({ base64 }) => base64),
    partOf(request, "prompt").value?.slice(-12),
  ]);
  const [painted = []] = sent;
  // Without this check, rows with no picture at all would equal each other and the comparison
  // below would prove nothing.
  expect(painted[0]).toBeTruthy();
  const blue = [...painted.slice(0, 2), "make it blue"];
  expect(sent).toEqual([[...painted.slice(0, 2), " make it red"], blue, blue]);
  expect(result().metadata.status).toBe("success");
  close();
});

test("another view is titled by its angle, and given up before it has a place it leaves nothing", async () => {
  const { user, host, photo, result, close } = await openPhoto("angle");
  const angle = { horizontalAngle: -30, pitchAngle: 0, cameraDistance: 4.8, wideAngle: true };
  const controller = new AbortController();
  const edit = generateAngleEdit(host, photo.id, angle, { controller });
  // Comes in the same turn as the call, before anything the edit awaits can go on. The edit looks
  // at the signal again just before it would make the pictures, so no node is placed.
  controller.abort();
  await edit;
  expect(host.getNodes()).toHaveLength(1);

  await generateAngleEdit(host, photo.id, angle);
  // Minus 30 turns into "30 degrees left", since the sign picks the word and the number is shown
  // without it; a pitch of 0 has a wording of its own.
  const title = "AI multi-angle: rotated 30 degrees left, eye-level view, camera distance 4.8, Wide-angle lens";
  expect(result()).toMatchObject({ title, metadata: { status: "success", generationType: "edit" } });
  // One request in all: the edit that was given up sent none.
  const [sent, ...more] = await user.requests();
  expect(more).toEqual([]);
  expect(sent && partOf(sent, "prompt").value).toMatch(new RegExp(`perspective distortion\\. ${title}\\.$`));
  close();
});

test("a service that would make the whole picture anew gets no local edit, and the editor keeps what was painted", async () => {
  const { user, host, photo, size, mask, close } = await openPhoto("fal-mask", "fal-ai/flux-2-pro", {
    provider: "fal",
  });
  const onPlaced = vi.fn();
  // The mask edit asks whether the model takes a mask before it stores the mask or prepares a
  // request. So the photo stays the only node, onPlaced is not called and the log is empty.
  await generateMaskEdit(host, photo.id, { prompt: "make it red", mask, size }, { onPlaced });
  expect([host.getNodes().length, onPlaced.mock.calls, await user.requests()]).toEqual([1, [], []]);
  close();
});
