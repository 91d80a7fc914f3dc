import { expect, test } from "vitest";
import { parseManagedVideoSpecs } from "./managed-video-specs.ts";

const duration = { min: 5, max: 15, default: 6, integer: true };
const spec = { resolution: "768p横", orientation: "landscape", quality: "768p", duration };

test("a list of films is taken whole or not at all", () => {
  const list = [spec, { ...spec, resolution: "768p竖", orientation: "portrait" }];
  expect(parseManagedVideoSpecs(list)).toEqual(list);
  const { quality: _, ...incomplete } = spec;
  for (const wrong of [
    { ...spec },
    { ...spec, resolution: " 768p" },
    { ...spec, resolution: "720p", orientation: "round" },
    { ...spec, resolution: "720p", extra: 1 },
    { ...incomplete, resolution: "720p" },
    ...[{ min: 0 }, { min: 7 }, { max: 15.5 }, { max: Number.NaN }, { integer: "yes" }, { step: 1 }].map((change) => ({
      ...spec,
      resolution: "720p",
      duration: { ...duration, ...change },
    })),
  ])
    expect(parseManagedVideoSpecs([spec, wrong]), JSON.stringify(wrong)).toBeNull();
  const many = Array.from({ length: 33 }, (_, index) => ({ ...spec, resolution: `${index}` }));
  expect(parseManagedVideoSpecs(many)).toBeNull();
  expect(parseManagedVideoSpecs(many.slice(1))).toHaveLength(32);
});
