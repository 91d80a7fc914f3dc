import { assertNoPage } from "../shared/errors.ts";
import { readEventStream } from "../shared/event-stream.ts";

/** The parts of an answer as they arrive. Some services ignore the wish for a stream and send one plain body. */
export async function* readAnswer(response: Response): AsyncGenerator<unknown[]> {
  const type = response.headers.get("content-type") ?? "";
  if (/\bhtml\b/i.test(type)) {
    // Some services call their answers so.
    const text = await response.text();
    assertNoPage(text, { isOrder: true });
    response = new Response(text);
  }
  const plain = /\bjson\b/i.test(type);
  if (response.body && !plain) {
    yield* readEventStream(response.body);
    return;
  }
  const body: unknown = await response.json();
  yield Array.isArray(body) ? body : [body];
}

export const isPlainAnswer = (response: Response): boolean =>
  !response.body || /\bjson\b/i.test(response.headers.get("content-type") ?? "");
