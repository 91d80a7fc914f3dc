/**
 * Both ends of the connection between page and host speak this: one binary frame a message, made of a JSON text and the
 * byte arrays that it mentions. JSON alone loses `undefined` and NaN, and bytes as text take twice the memory and time.
 *
 * Frame: length of the text (4 bytes, little-endian), text, then the byte arrays one after another. Large arrays can
 * travel beside the frame, as parcels: every copy of a film takes a good part of a second. Blobs always do.
 */

export type Parcel = Uint8Array | Blob;

const PARCEL_BYTES = 1_000_000;

/** In the text, an object with this key stands for a value that JSON doesn't know. */
const MARK = "$";
type Marked = { [MARK]: string; v?: unknown };

const ARRAY_TYPES = {
  Uint8Array,
  Uint8ClampedArray,
  Int8Array,
  Uint16Array,
  Int16Array,
  Uint32Array,
  Int32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
};
type ArrayType = keyof typeof ARRAY_TYPES;

/** Puts blobs and large arrays into `parcels`, as they are, when that is given. */
export function encode(value: unknown, parcels?: Parcel[]): Uint8Array<ArrayBuffer> {
  const blocks: Uint8Array[] = [];
  const text = new TextEncoder().encode(JSON.stringify(pack(value, { blocks, parcels }, [])));
  const frame = new Uint8Array(4 + text.length + blocks.reduce((sum, block) => sum + block.length, 0));
  new DataView(frame.buffer).setUint32(0, text.length, true);
  frame.set(text, 4);
  let at = 4 + text.length;
  for (const block of blocks) {
    frame.set(block, at);
    at += block.length;
  }
  return frame;
}

export function decode(frame: Uint8Array, parcels: (ArrayBuffer | Blob)[] = []): unknown {
  const end = 4 + new DataView(frame.buffer, frame.byteOffset).getUint32(0, true);
  const text = new TextDecoder().decode(frame.subarray(4, end));
  return unpack(JSON.parse(text), { frame, at: end, parcels });
}

interface Bytes {
  blocks: Uint8Array[];
  parcels?: Parcel[];
}

function pack(value: unknown, bytes: Bytes, parents: object[]): unknown {
  switch (typeof value) {
    case "string":
    case "boolean":
      return value;
    case "number":
      return Number.isFinite(value) && !Object.is(value, -0)
        ? value
        : mark("number", Object.is(value, -0) ? "-0" : `${value}`);
    case "undefined":
      return mark("undefined");
    case "bigint":
      return mark("bigint", `${value}`);
    case "object":
      return value === null ? null : packObject(value, bytes, parents);
    default:
      throw new TypeError(`A ${typeof value} can't be sent between page and host`);
  }
}

function packObject(value: object, bytes: Bytes, parents: object[]): unknown {
  if (parents.includes(value))
    throw new TypeError("An object that contains itself can't be sent between page and host");
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return packBytes(value, bytes);
  if (value instanceof Blob) return packBlob(value, bytes);
  parents.push(value);
  const packed = packParts(value, (part) => pack(part, bytes, parents));
  parents.pop();
  return packed;
}

function packParts(value: object, packed: (part: unknown) => unknown): unknown {
  if (Array.isArray(value)) return Array.from(value, packed);
  if (value instanceof Date) return mark("date", packed(value.getTime()));
  if (value instanceof Map) return mark("map", Array.from(value, packed));
  if (value instanceof Set) return mark("set", Array.from(value, packed));
  if (value instanceof Error) return mark("error", packed([value.name, value.message]));
  const entries = Object.entries(value).map(([key, part]) => [key, packed(part)]);
  // An object that has the mark itself travels as its entries, so nothing of the page can pass for a marked value.
  return Object.hasOwn(value, MARK) ? mark("object", entries) : Object.fromEntries(entries);
}

function packBytes(value: ArrayBuffer | ArrayBufferView, { blocks, parcels }: Bytes): Marked {
  const block =
    value instanceof ArrayBuffer
      ? new Uint8Array(value)
      : new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  const isParcel = parcels !== undefined && block.length >= PARCEL_BYTES;
  const place = [block.length, isParcel ? parcels.length : -1];
  (isParcel ? parcels : blocks).push(block);
  if (value instanceof ArrayBuffer) return mark("buffer", place);
  // Node's Buffer is a Uint8Array of its own kind and arrives as a plain one.
  const type = Object.keys(ARRAY_TYPES).find((name) => value instanceof ARRAY_TYPES[name as ArrayType]);
  return mark("bytes", [type ?? "Uint8Array", ...place]);
}

function packBlob(value: Blob, { parcels }: Bytes): Marked {
  if (!parcels) throw new TypeError("A blob can only be sent with a call or its answer");
  return mark("blob", parcels.push(value) - 1);
}

const mark = (kind: string, v?: unknown): Marked => ({ [MARK]: kind, v });

interface Rest {
  frame: Uint8Array;
  at: number;
  parcels: (ArrayBuffer | Blob)[];
}

/** The parsed text is ours alone, so it is completed in place. */
function unpack(value: unknown, rest: Rest): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) {
    for (let index = 0; index < value.length; index += 1) value[index] = unpack(value[index], rest);
    return value;
  }
  if (Object.hasOwn(value, MARK)) return unmark(value as Marked, rest);
  const record = value as Record<string, unknown>;
  for (const key of Object.keys(record)) {
    const part = record[key];
    if (typeof part === "object" && part !== null) record[key] = unpack(part, rest);
  }
  return record;
}

function unmark({ [MARK]: kind, v }: Marked, rest: Rest): unknown {
  switch (kind) {
    case "undefined":
      return undefined;
    case "number":
      return Number(v);
    case "bigint":
      return BigInt(v as string);
    case "buffer":
      return take(rest, ...(v as [number, number]));
    case "bytes": {
      const [type, ...place] = v as [ArrayType, number, number];
      return new ARRAY_TYPES[type](take(rest, ...place));
    }
    case "blob":
      return rest.parcels[v as number] ?? cutOff();
    case "date":
      return new Date(unpack(v, rest) as number);
    case "map":
      return new Map(unpack(v, rest) as [unknown, unknown][]);
    case "set":
      return new Set(unpack(v, rest) as unknown[]);
    case "error": {
      const [name, message] = v as [string, string];
      return Object.assign(new Error(message), { name });
    }
    case "object":
      return Object.fromEntries(unpack(v, rest) as [string, unknown][]);
    default:
      throw new TypeError(`An unknown kind of value came in: ${kind}`);
  }
}

/** A copy, unless it is a parcel: whoever reads `bytes.buffer` must not find the whole frame there. */
function take(rest: Rest, length: number, parcel: number): ArrayBuffer {
  // Not `slice`: Node's Buffer gives a view with it.
  const bytes =
    parcel < 0 ? new Uint8Array(rest.frame.subarray(rest.at, rest.at + length)).buffer : rest.parcels[parcel];
  if (!(bytes instanceof ArrayBuffer) || bytes.byteLength !== length) return cutOff();
  if (parcel < 0) rest.at += length;
  return bytes;
}

function cutOff(): never {
  throw new TypeError("A message between page and host is cut off");
}
