/*
 * Checks the arithmetic of the picture view without a DOM: fitting, zooming about a point, the
 * bounds of the zoom, and moving. Expected numbers follow from the viewport less a margin of 16 on
 * each side.
 */
import { expect, test } from "vitest";
import { createPictureView, FIT_MARGIN, wheelFactor, ZOOM_STEP } from "./view.ts";

/**
 * The default viewport leaves 800 x 600 for the picture. `under` turns a viewport point back into
 * a picture point, so tests can compare what lies there before and after.
 */
function open(width: number, height: number, viewport = { width: 832, height: 632 }) {
  const view = createPictureView();
  view.setViewport(viewport);
  view.setPicture({ width, height });
  const under = (x: number, y: number) => {
    const { scale, ...corner } = view.get();
    return [(x - corner.x) / scale, (y - corner.y) / scale];
  };
  return { view, under };
}
const wheel = (deltaY: number, more = {}) => wheelFactor({ deltaY, deltaMode: 0, ctrlKey: false, ...more });

test("any picture is seen whole at first, up to the margin and in the middle", () => {
  expect(open(6000, 4000).view.get()).toMatchObject({ zoom: 1, x: FIT_MARGIN, scale: 800 / 6000 });
  // The height limits the scale to 37.5; the shown 600 px leave (832 - 600) / 2 = 116 on the left.
  expect(open(16, 16).view.get()).toMatchObject({ scale: 600 / 16, y: FIT_MARGIN, x: 116 });
  const unknown = createPictureView();
  unknown.setViewport({ width: 832, height: 632 });
  unknown.zoomBy(2);
  expect(unknown.get()).toMatchObject({ scale: 0, zoom: 1 });
});

test("zooming keeps the point under the pointer, and what fits stays in the middle", () => {
  const { view, under } = open(1200, 800);
  const at = { x: 300, y: 410 };
  // Four steps make about 2.07, enough for the picture to exceed the viewport both ways, so
  // centring no longer interferes.
  for (let i = 0; i < 4; i += 1) view.zoomBy(ZOOM_STEP, at);
  const before = under(at.x, at.y);
  view.zoomBy(ZOOM_STEP, at);
  const after = under(at.x, at.y);
  expect(after[0]).toBeCloseTo(before[0] ?? 0);
  expect(after[1]).toBeCloseTo(before[1] ?? 0);

  const upright = open(200, 1000);
  upright.view.zoomBy(1.5, { x: 400, y: 10 });
  const { x, scale } = upright.view.get();
  // At 180 px wide it still fits, so it stays centred on 416 although the pointer was at 400.
  expect(x + 100 * scale).toBeCloseTo(416);
});

test("the zoom has bounds that steps meet exactly, and one notch is one step however many events bring it", () => {
  const { view } = open(100, 100);
  view.zoomBy(wheel(-100));
  expect(view.get().zoom).toBe(1.2);
  view.zoomBy(wheel(300));
  expect(view.get().zoom).toBe(1);
  for (let i = 0; i < 20; i += 1) view.zoomBy(wheel(-5));
  expect(view.get().zoom).toBeCloseTo(1.2);
  // Rounding may leave the zoom a hair off 1; the clamp makes it exact.
  for (let i = 0; i < 20; i += 1) view.zoomBy(wheel(5));
  expect(view.get().zoom).toBe(1);
  for (let i = 0; i < 9; i += 1) view.zoomBy(ZOOM_STEP);
  expect(view.get().zoom).toBe(4);
  expect(wheel(0, { deltaX: 80 })).toBe(1);
  expect(wheel(-3, { deltaMode: 1 })).toBe(1.2);
});

test("a picture is moved as far as its edges, and a window that changes keeps what is in the middle", () => {
  const { view, under } = open(1000, 1000, { width: 532, height: 532 });
  view.zoomBy(2);
  view.moveTo({ x: 5000, y: -5000 });
  // Shown at 1000 px, the picture can go no further left than 532 - 1000 - 16 = -484.
  expect(view.get()).toMatchObject({ x: FIT_MARGIN, y: 532 - 1000 - FIT_MARGIN });
  view.moveTo({ x: -200, y: -200 });
  const before = under(266, 266);
  view.setViewport({ width: 732, height: 732 });
  expect(view.get().zoom).toBe(2);
  expect(under(366, 366)[0]).toBeCloseTo(before[0] ?? 0);
});
