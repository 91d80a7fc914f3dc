/*
 * Presents bytes from a callback as a Blob of a size given beforehand. Each read calls the
 * callback anew, so a second read works only if the callback can deliver twice.
 */
import { buffer, text } from "node:stream/consumers";

/** A blob that takes no memory: its content is only read by whoever asks for it. */
export class StreamedBlob extends Blob {
  override readonly size: number;
  readonly #read: () => AsyncIterable<Uint8Array>;

  constructor(size: number, read: () => AsyncIterable<Uint8Array>) {
    super([]);
    this.size = size;
    this.#read = read;
  }

  override stream() {
    const pieces = this.#read()[Symbol.asyncIterator]();
    return new ReadableStream({
      async pull(stream) {
        const { done, value } = await pieces.next();
        if (done) stream.close();
        else stream.enqueue(value);
      },
      // Ends the source early, so that a generator or request behind it can let go.
      cancel: async () => void (await pieces.return?.()),
    });
  }

  override async arrayBuffer() {
    // Copied because a Buffer may be a view into a larger ArrayBuffer.
    return new Uint8Array(await buffer(this.#read())).buffer;
  }

  override text = (): Promise<string> => text(this.#read());

  override slice(): never {
    throw new Error("This file can only be read as a whole");
  }
}
