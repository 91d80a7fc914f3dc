/*
 * Passes values through `encode` and straight back through `decode`, with no connection between
 * them, and holds the result against the original or its structured clone. Parcels go by hand from
 * one to the other, and what can't travel, or comes in incomplete, has to throw.
 */
import { expect, test } from "vitest";
import { decode, encode, type Parcel } from "./wire.ts";

const copy = (value: unknown) => decode(encode(value));

test.each([
  ["plain data", { a: [1, "二", true, null, { b: "" }], "": 0 }],
  ["what JSON loses", { gap: undefined, list: [undefined, Number.NaN, Number.POSITIVE_INFINITY, -0, 12n] }],
  ["an object that looks like a marked value", { $: "undefined", v: { $: 1 } }],
  ["a key that names the prototype", JSON.parse('{"__proto__":{"admin":true},"x":{"__proto__":[1]}}')],
  ["dates, maps and sets", [new Date(5), new Date(Number.NaN), new Map([[{ a: 1 }, new Set([undefined])]])]],
  ["half a character", "\ud83d"],
])("%s arrives as it was", (_name, value) => {
  // `toStrictEqual` tells a key with `undefined` from a missing one, a difference that plain JSON
  // would lose.
  expect(copy(value)).toStrictEqual(structuredClone(value));
});

test("byte arrays and errors arrive with their kind, each array in a buffer of its own", () => {
  const whole = new Uint8Array([0, 1, 2, 3, 4, 5, 6, 7, 8]);
  const sent = {
    odd: "a",
    part: whole.subarray(1, 3),
    floats: new Float32Array([1.5, 2]),
    raw: whole.buffer,
    none: new Uint8Array(),
  };
  const received = copy(sent) as typeof sent;
  expect(received).toStrictEqual({ ...sent, part: new Uint8Array([1, 2]) });
  // Two bytes, not nine: the view's own stretch is packed, not the buffer under it.
  expect(received.part.buffer.byteLength).toBe(2);
  expect(copy(new TypeError("没有权限"))).toMatchObject({ name: "TypeError", message: "没有权限" });
  class Special extends Uint8Array {}
  expect(copy(new Special([7]))).toStrictEqual(new Uint8Array([7]));
});

test("blobs and large arrays travel beside the frame, uncopied", () => {
  // One byte more than the limit, so `subarray(1)` has exactly 1,000,000 and shows that the limit
  // itself already makes a parcel.
  const film = new Uint8Array(1_000_001).fill(7);
  const file = new Blob(["a"]);
  const parcels: Parcel[] = [];
  const frame = encode([film.subarray(1), film.buffer, new Uint8Array([1, 2]), { file }], parcels);
  expect(frame.length).toBeLessThan(1000);
  expect(parcels.map((part) => (part instanceof Blob ? part === file : part.buffer === film.buffer))).toEqual([
    true,
    true,
    true,
  ]);
  // Each array becomes a buffer of exactly its own length, which `take` insists on.
  const sent = parcels.map((part) => (part instanceof Blob ? part : new Uint8Array(part).buffer));
  const [part, whole, small, named] = decode(frame, sent) as [Uint8Array, ArrayBuffer, Uint8Array, { file: Blob }];
  expect(named.file).toBe(file);
  expect([part.length, part.buffer === sent[0], whole === sent[1]]).toEqual([1_000_000, true, true]);
  expect(small).toStrictEqual(new Uint8Array([1, 2]));
  // Without the first parcel, index 0 finds 1,000,001 bytes where 1,000,000 were announced.
  expect(() => decode(frame, sent.slice(1))).toThrow("cut off");
});

test("what can't be copied is refused by the sender", () => {
  const loop: Record<string, unknown> = {};
  // An array stands between, so the check has to know all parents, not just the nearest.
  loop.self = [loop];
  expect(() => encode(loop)).toThrow("contains itself");
  expect(() => encode({ run() {} })).toThrow("function");
  expect(() => encode(new Blob(["a"]))).toThrow("blob");
  expect(() => decode(encode(new Uint8Array(9)).subarray(0, -1))).toThrow("cut off");
});
