/*
 * Posts a body through XMLHttpRequest and answers with a fetch-style Response as soon as the
 * headers are in, while its body goes on arriving through a stream. Two checks and the wrapping of
 * the body come before the request is made. From then on the request's events drive both promise
 * and stream: headers settle the one, progress feeds the other, and a failure reaches whichever is
 * still open.
 */
import { AxiosError } from "axios";
import { providersAreLetIn } from "../config/let-in-providers.ts";
import { assertOrdersOpen } from "../tasks/last-orders.ts";
import { bodyToSendOnce } from "./send-once.ts";

interface StreamRequest {
  headers: Record<string, string>;
  body: string;
  signal?: AbortSignal;
}

/**
 * Only the first colon parts name from value, so a value with colons stays whole. Without headers
 * the split leaves one empty line, which the filter drops.
 */
const headersOf = (request: XMLHttpRequest): Headers =>
  new Headers(
    request
      .getAllResponseHeaders()
      .trim()
      .split("\r\n")
      .filter(Boolean)
      .map((line): [string, string] => [line.slice(0, line.indexOf(":")), line.slice(line.indexOf(":") + 1)]),
  );

/**
 * The Response constructor throws when one of these statuses comes with a body, even with an empty
 * stream.
 */
const WITHOUT_BODY = [204, 205, 304];

/**
 * Posts a question whose answer is read while it arrives. `fetch` doesn't tell when a body was sent, which is when it
 * must become unreadable.
 */
export async function openStream(url: string, { headers, body, signal }: StreamRequest): Promise<Response> {
  await providersAreLetIn();
  assertOrdersOpen();
  const { data, remove } = await bodyToSendOnce(new Blob([body]));
  const request = new XMLHttpRequest();
  const stop = () => request.abort();
  const answer = new Promise<Response>((resolve, reject) => {
    const encoder = new TextEncoder();
    let taken = 0;
    const stream = new ReadableStream<Uint8Array<ArrayBuffer>>({
      start(controller) {
        const take = () => {
          // The text holds everything received so far, so `taken` marks what was passed on: with 5
          // of 8 characters taken, only the last 3 are enqueued.
          const text = request.responseText;
          if (text.length > taken) controller.enqueue(encoder.encode(text.slice(taken)));
          taken = text.length;
        };
        const fail = (error: unknown) => {
          reject(error);
          controller.error(error);
        };
        request.onprogress = take;
        request.onload = () => {
          take();
          controller.close();
        };
        request.onerror = () => fail(new AxiosError("Network Error", AxiosError.ERR_NETWORK));
        request.ontimeout = request.onerror;
        request.onabort = () => fail(signal?.reason ?? new DOMException("Aborted", "AbortError"));
      },
      cancel: stop,
    });
    request.onreadystatechange = () => {
      if (request.readyState !== XMLHttpRequest.HEADERS_RECEIVED) return;
      const { status, statusText } = request;
      const content = WITHOUT_BODY.includes(status) ? null : stream;
      resolve(new Response(content, { status, statusText, headers: headersOf(request) }));
    };
  });
  request.onloadend = () => {
    remove();
    signal?.removeEventListener("abort", stop);
  };
  request.upload.onload = remove;
  request.open("POST", url);
  for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
  signal?.addEventListener("abort", stop, { once: true });
  request.send(data);
  // A signal that aborted during the awaits above no longer fires its listener. This has to follow
  // send(): aborting a request that was not yet sent raises no event, and the answer would stay
  // pending for ever.
  if (signal?.aborted) stop();
  return answer;
}
