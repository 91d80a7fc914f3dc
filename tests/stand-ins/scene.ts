/*
 * Paints a landscape into one raw buffer, three bytes per pixel, row after row from the top. A
 * SHA-256 digest of the text gives a list of fractions, and fixed positions in it steer palette,
 * sun, hills and ripples, so equal text, size and time give equal bytes. Painting runs from back
 * to front, sky, hills, water, because later steps overwrite earlier ones.
 */
import { createHash } from "node:crypto";

type Colour = readonly [red: number, green: number, blue: number];

/** Top of the sky, horizon, sun, far hills, near hills, sea. */
const PALETTES: readonly (readonly Colour[])[] = [
  [
    [46, 66, 122],
    [250, 176, 142],
    [255, 232, 190],
    [142, 108, 142],
    [62, 54, 96],
    [76, 84, 138],
  ],
  [
    [66, 142, 204],
    [214, 238, 240],
    [255, 252, 226],
    [128, 176, 172],
    [44, 104, 96],
    [52, 134, 166],
  ],
  [
    [30, 28, 66],
    [196, 92, 118],
    [255, 196, 148],
    [112, 62, 108],
    [44, 30, 66],
    [66, 46, 98],
  ],
  [
    [112, 186, 190],
    [252, 232, 196],
    [255, 250, 232],
    [222, 168, 132],
    [150, 92, 84],
    [92, 152, 158],
  ],
  [
    [14, 26, 52],
    [58, 108, 138],
    [236, 244, 240],
    [38, 72, 100],
    [14, 34, 56],
    [28, 62, 92],
  ],
  [
    [238, 136, 92],
    [255, 220, 150],
    [255, 248, 220],
    [198, 106, 92],
    [108, 54, 74],
    [206, 120, 98],
  ],
];
const BLACK: Colour = [0, 0, 0];
const HORIZON = 0.64;

const mix = (a: Colour, b: Colour, part: number): Colour => [
  a[0] + (b[0] - a[0]) * part,
  a[1] + (b[1] - a[1]) * part,
  a[2] + (b[2] - a[2]) * part,
];

/**
 * Draws sky, sun, hills and sea as rows of red, green and blue. Colours and shapes follow from the text, so that two
 * pictures can be told apart; the time, from 0 to 1, moves sun and water.
 */
export function paintScene(text: string, width: number, height: number, time = 0): Buffer {
  // Dividing by 256 keeps each of the 32 values below 1, so that multiplying by a list's length
  // and rounding down stays inside the list: byte 255 with six palettes gives 5, the last index.
  const chance = [...createHash("sha256").update(text).digest()].map((byte) => byte / 256);
  const pick = (index: number) => chance[index] ?? 0;
  /** One palette with a little of another. */
  const colourOf = (index: number): Colour => {
    const [own, other] = [0, 14].map((chosen) => PALETTES[Math.floor(pick(chosen) * PALETTES.length)]?.[index]);
    return mix(own ?? BLACK, other ?? BLACK, 0.15 * pick(15));
  };
  const [top, low, sun] = [colourOf(0), colourOf(1), colourOf(2)];
  const [far, near, sea] = [colourOf(3), colourOf(4), colourOf(5)];
  const unit = Math.min(width, height);
  const horizon = Math.round(height * HORIZON);
  const sunX = width * (0.2 + 0.6 * pick(1));
  // Rows count downwards, so a greater time makes this smaller and the sun climbs.
  const sunY = horizon - unit * (0.2 + 0.2 * pick(2) + 0.12 * time);
  const radius = unit * (0.055 + 0.045 * pick(3));

  // The memory is not cleared. The sky loop and the water loop together must fill each row, or old
  // memory would show.
  const pixels = Buffer.allocUnsafe(width * height * 3);
  const fillRow = (y: number, colour: Colour, from = 0, to = width) => {
    const start = y * width;
    if (to > from) pixels.fill(Buffer.from(colour), (start + from) * 3, (start + to) * 3);
  };
  const put = (x: number, y: number, [red, green, blue]: Colour) => {
    const at = (y * width + x) * 3;
    pixels[at] = red;
    pixels[at + 1] = green;
    pixels[at + 2] = blue;
  };
  // Keeps a column between 0 and the width; without it a glow or path wider than the picture would
  // run into neighbouring rows.
  const inRow = (x: number) => Math.max(0, Math.min(width, Math.round(x)));

  const glow = radius * 5;
  for (let y = 0; y < horizon; y += 1) {
    const sky = mix(top, low, (y / horizon) ** 1.4);
    fillRow(y, sky);
    if (Math.abs(y - sunY) > glow) continue;
    for (let x = inRow(sunX - glow); x < inRow(sunX + glow); x += 1) {
      const distance = Math.hypot(x - sunX, y - sunY) / radius;
      // Distance counts in sun radii: the disc is plain sun colour, and the glow fades to nothing
      // at 5. At 3 the share is 0.45 * 0.5 ** 2, about 0.11.
      if (distance < 5) put(x, y, mix(sky, sun, distance < 1 ? 1 : 0.45 * (1 - (distance - 1) / 4) ** 2));
    }
  }

  /** A range of hills along the horizon. */
  const raise = (seed: number, size: number, colour: Colour) => {
    for (let x = 0; x < width; x += 1) {
      const at = (x / unit) * (2 + 3 * pick(seed)) + 9 * pick(seed + 1);
      const wave = Math.sin(at) + 0.5 * Math.sin(2.3 * at + 7 * pick(seed + 2)) + 0.12 * Math.sin(9.1 * at);
      // A low wave can put the summit below the horizon; then the loop draws nothing in this
      // column.
      const summit = Math.max(0, Math.round(horizon - unit * size * (0.42 + 0.5 * wave)));
      for (let y = summit; y < horizon; y += 1) put(x, y, colour);
    }
  };
  // Each range uses three positions of the digest from its seed on, so seeds step by three. The
  // farthest is drawn first, for nearer ones to cover it.
  raise(4, 0.2, mix(far, low, 0.35));
  raise(7, 0.15, far);
  raise(10, 0.1, near);

  for (let y = horizon; y < height; y += 1) {
    const depth = (y - horizon) / (height - horizon);
    const water = mix(mix(low, sea, 0.55), sea, Math.min(1, depth * 1.6));
    fillRow(y, water);
    // The sun's path over the water gets broader and more broken towards the shore.
    const ripple = Math.sin(46 * Math.sqrt(depth) + 12 * time) * Math.sin(17 * depth + 3 * pick(13) - 7 * time);
    const path = radius * (0.5 + 1.5 * depth) * (1 + 0.8 * ripple);
    if (ripple > -0.25) fillRow(y, mix(water, sun, 0.55 - 0.35 * depth), inRow(sunX - path), inRow(sunX + path));
  }
  return pixels;
}
