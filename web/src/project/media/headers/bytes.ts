/** What a film or a sound says of itself, as far as it does. */
export interface MediaHeader {
  width?: number;
  height?: number;
  seconds?: number;
}

/** A part of a file: films are never in memory whole. Shorter where the file ends. */
export const partOf = async (file: Blob, start: number, length: number): Promise<DataView> =>
  new DataView(await file.slice(start, start + length).arrayBuffer());

export function textAt(view: DataView, at: number, length: number): string {
  const bytes = new Uint8Array(view.buffer, view.byteOffset, view.byteLength).subarray(at, at + length);
  return String.fromCharCode(...bytes);
}
