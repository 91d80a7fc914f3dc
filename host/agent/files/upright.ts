/** From where in a stored picture of this size the pixel at `x`, `y` of the upright one comes. */
const SOURCES: Record<number, (x: number, y: number, width: number, height: number) => [number, number]> = {
  2: (x, y, width) => [width - 1 - x, y],
  3: (x, y, width, height) => [width - 1 - x, height - 1 - y],
  4: (x, y, _, height) => [x, height - 1 - y],
  5: (x, y) => [y, x],
  6: (x, y, _, height) => [y, height - 1 - x],
  7: (x, y, width, height) => [width - 1 - y, height - 1 - x],
  8: (x, y, width) => [width - 1 - y, x],
};

/** Turns pixels of four bytes as the camera was held. */
export function upright(pixels: Uint8Array, width: number, height: number, orientation: number) {
  const sourceOf = SOURCES[orientation];
  if (!sourceOf) return { pixels, width, height };
  const turned = orientation > 4 ? { width: height, height: width } : { width, height };
  const stored = new Uint32Array(pixels.slice().buffer);
  const shown = new Uint32Array(stored.length);
  for (let y = 0; y < turned.height; y += 1) {
    for (let x = 0; x < turned.width; x += 1) {
      const [fromX, fromY] = sourceOf(x, y, width, height);
      shown[y * turned.width + x] = stored[fromY * width + fromX] ?? 0;
    }
  }
  return { ...turned, pixels: new Uint8Array(shown.buffer) };
}
