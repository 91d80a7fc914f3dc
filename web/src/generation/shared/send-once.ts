import axios, { type AxiosAdapter, getAdapter } from "axios";

export interface OnceBody {
  data: Blob;
  /** Called as soon as all of it was sent, and when the request is over. */
  remove: () => void;
}

/** Bytes whose last one is a file of this page's own: without it they can't be read again. */
async function withRemovableEnd(whole: Blob): Promise<OnceBody> {
  const folder = await navigator.storage.getDirectory();
  const name = `sending-${crypto.randomUUID()}`;
  const remove = () => void folder.removeEntry(name).catch(() => undefined);
  try {
    const handle = await folder.getFileHandle(name, { create: true });
    const file = await handle.createWritable();
    await file.write(whole.slice(-1));
    await file.close();
    return { data: new Blob([whole.slice(0, -1), await handle.getFile()]), remove };
  } catch (error) {
    remove();
    throw error;
  }
}

/**
 * A body that the browser can't repeat. Chromium sends a request again by itself, a POST too, when a connection that
 * it kept from before is cut without an answer, however long the service has been at work by then: what costs money
 * would be paid twice. Here the body loses its end as soon as all of it was sent, so such a cut is a failure.
 * The page hears of that some 0.1 s late, or as long as something holds it up. Until then the browser can still repeat.
 * The price: an answer that asks to repeat the request at another address (307, 308) fails as well.
 * Where pages have no files of their own, the request goes out as it is.
 */
export const bodyToSendOnce = (whole: Blob): Promise<OnceBody> =>
  withRemovableEnd(whole).catch(() => ({ data: whole, remove: () => {} }));

export const sendOnce: AxiosAdapter = async (config) => {
  const send = getAdapter(axios.defaults.adapter, config);
  const body: unknown = config.data;
  if (!(typeof body === "string" || body instanceof FormData) || body === "") return send(config);

  const content = new Response(body);
  const type = content.headers.get("Content-Type");
  const { data, remove } = await bodyToSendOnce(await content.blob());
  if (body instanceof FormData) config.headers.setContentType(type);
  try {
    return await send({ ...config, data, onUploadProgress: ({ loaded, total }) => loaded === total && remove() });
  } finally {
    remove();
  }
};
