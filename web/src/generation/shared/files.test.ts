/*
 * Checks the file helpers and the canvas events, both without a page or a network. Sizes and data
 * URLs are compared with fixed results, while the event test lets handlers leave or fail in the
 * middle of a delivery.
 */
import { expect, test, vi } from "vitest";
import { emitCanvasEvent, onCanvasEvent } from "./canvas-events.ts";
import { dataUrlToFile, formatBytes, getDataUrlByteSize } from "./files.ts";

// The last row shows that the units end at GB: five times 1024 GB stay 5120 GB.
test.each([
  [0, ""],
  [Number.NaN, ""],
  [512, "512 B"],
  [1024, "1.0 KB"],
  [1536, "1.5 KB"],
  [10_240, "10 KB"],
  [5 * 1024 ** 4, "5120 GB"],
])("%d bytes read %s", (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text);
});

test("a data URL becomes a file named after its type", async () => {
  const jpeg = "data:image/jpeg;base64,AAAA";
  expect(dataUrlToFile({ dataUrl: jpeg, name: "photo" }).name).toBe("photo.jpg");
  // Only the last ending gives way to the one of the declared type.
  expect(dataUrlToFile({ dataUrl: jpeg, name: "a.b.png" }).name).toBe("a.b.jpg");
  // The payload decodes to the two bytes 0 and 255, and the missing name brings in the default.
  const file = dataUrlToFile({ dataUrl: "data:image/png;base64,AP8=" });
  expect([file.name, file.type, ...new Uint8Array(await file.arrayBuffer())]).toEqual([
    "reference.png",
    "image/png",
    0,
    255,
  ]);
  const sizes = ["data:image/png;base64,AAAA", "data:image/png;base64,AP8=", "data:image/png;base64,", "x"];
  expect(sizes.map(getDataUrlByteSize)).toEqual([3, 2, 0, 0]);
});

test("one handler's failure or farewell doesn't keep the others from hearing", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const heard: unknown[] = [];
  // The first handler unsubscribes itself while the event is delivered and the second throws; the
  // third must still hear it.
  const stops = [
    onCanvasEvent("x", () => stops[0]?.()),
    onCanvasEvent("x", () => {
      throw new Error("no");
    }),
    onCanvasEvent("x", (payload) => heard.push(payload)),
  ];
  emitCanvasEvent("x", 1);
  expect(log).toHaveBeenCalledWith('[canvas-event] handler for "x" failed', expect.any(Error));
  for (const stop of stops) stop();
  emitCanvasEvent("x", 2);
  expect(heard).toEqual([1]);
  log.mockRestore();
});
