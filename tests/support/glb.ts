/** The sides of the cube, each in a colour of its own: what a picture shows tells from where it was drawn. */
export const CUBE_COLOURS = {
  front: [255, 0, 0],
  back: [255, 255, 0],
  right: [0, 255, 0],
  left: [0, 0, 255],
  top: [0, 255, 255],
  bottom: [255, 0, 255],
} as const;
type Vector = [number, number, number];
/** For each side its normal and the two directions in which it extends. */
const SIDES: Record<keyof typeof CUBE_COLOURS, [normal: Vector, across: Vector, up: Vector]> = {
  front: [
    [0, 0, 1],
    [1, 0, 0],
    [0, 1, 0],
  ],
  back: [
    [0, 0, -1],
    [-1, 0, 0],
    [0, 1, 0],
  ],
  right: [
    [1, 0, 0],
    [0, 0, -1],
    [0, 1, 0],
  ],
  left: [
    [-1, 0, 0],
    [0, 0, 1],
    [0, 1, 0],
  ],
  top: [
    [0, 1, 0],
    [1, 0, 0],
    [0, 0, -1],
  ],
  bottom: [
    [0, -1, 0],
    [1, 0, 0],
    [0, 0, 1],
  ],
};
/**
 * Two triangles per side, counterclockwise as seen from outside because across × up gives the
 * normal. glTF takes that winding as the front, so another order would let a viewer cull the side.
 */
const CORNERS = [
  [-1, -1],
  [1, -1],
  [1, 1],
  [-1, -1],
  [1, 1],
  [-1, 1],
] as const;

/**
 * Rounds the length up to a multiple of four, as GLB chunks need: 5 bytes become 8, the last three
 * being the filler.
 */
const padded = (bytes: Uint8Array, filler: number): Uint8Array => {
  const whole = new Uint8Array(Math.ceil(bytes.length / 4) * 4).fill(filler);
  whole.set(bytes);
  return whole;
};

/** A cube as a GLB file, its edges that long. */
export function cubeGlb(edge = 2): Uint8Array<ArrayBuffer> {
  // Side i gets material i below, so SIDES and CUBE_COLOURS must list their keys in the same
  // order.
  const sides = Object.values(SIDES);
  // Goes from the centre along the normal, then across and up. With edge 2, the front's first
  // corner is [-1, -1, 1].
  const points = sides.flatMap(([normal, across, up]) =>
    CORNERS.flatMap(([x, y]) =>
      normal.map((along, i) => ((along + x * (across[i] ?? 0) + y * (up[i] ?? 0)) * edge) / 2),
    ),
  );
  const vertices = new Uint8Array(new Float32Array(points).buffer);
  // 36 corners of 12 bytes make 432, so each side takes 72 and its accessor starts at i * 72.
  const ofSide = vertices.length / sides.length;
  const description = {
    asset: { version: "2.0" },
    extensionsUsed: ["KHR_materials_unlit"],
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: sides.map((_, i) => ({ attributes: { POSITION: i }, material: i })) }],
    materials: Object.values(CUBE_COLOURS).map((colour) => ({
      pbrMetallicRoughness: { baseColorFactor: [...colour.map((value) => value / 255), 1] },
      extensions: { KHR_materials_unlit: {} },
    })),
    accessors: sides.map((_, i) => ({
      bufferView: 0,
      byteOffset: i * ofSide,
      componentType: 5126,
      count: CORNERS.length,
      type: "VEC3",
      min: [-edge / 2, -edge / 2, -edge / 2],
      max: [edge / 2, edge / 2, edge / 2],
    })),
    bufferViews: [{ buffer: 0, byteLength: vertices.length }],
    buffers: [{ byteLength: vertices.length }],
  };
  // Padded with spaces, which JSON allows at its end. The vertices are already a multiple of four.
  const json = padded(new TextEncoder().encode(JSON.stringify(description)), 0x20);
  // 12 bytes of file header and 8 before each of the two chunks.
  const file = new Uint8Array(28 + json.length + vertices.length);
  const view = new DataView(file.buffer);
  const numbers = [0x46546c67, 2, file.length, json.length, 0x4e4f534a];
  numbers.forEach((value, i) => {
    view.setUint32(i * 4, value, true);
  });
  file.set(json, 20);
  // The second chunk's header follows the padded JSON, so its place depends on that length.
  view.setUint32(20 + json.length, vertices.length, true);
  view.setUint32(24 + json.length, 0x004e4942, true);
  file.set(vertices, 28 + json.length);
  return file;
}
