import type {
  Api,
  AssistantMessageEvent,
  AssistantMessageEventStream,
  Model,
  ProviderStreams,
} from "@earendil-works/pi-ai";

type Ask = (streams: ProviderStreams, model: Model<Api>) => AssistantMessageEventStream;

const isFailure = (event: AssistantMessageEvent) => event.type === "error" && event.reason === "error";
/** What the service answered; nothing when it couldn't be asked, or was stopped. */
const statusOf = (event: AssistantMessageEvent): number =>
  event.type === "error" ? Number(/^\d{3}\b/.exec(event.error.errorMessage ?? "")?.[0] ?? 0) : 200;
/** There is no such interface, or no such model. */
const isMissing = (status: number): boolean => status === 404 || status === 405;

/**
 * Many servers know conversations only in the older form. One that says that there is nothing for the newer one is asked
 * in the older, and when it answers there, in no other from then on.
 */
export async function orInOlderForm(
  newer: ProviderStreams,
  older: ProviderStreams,
  { api, compat = {} }: Model<Api>,
): Promise<ProviderStreams> {
  const { createAssistantMessageEventStream } = await import("@earendil-works/pi-ai");
  let isOlder = false;

  async function* answer(model: Model<Api>, ask: Ask) {
    for await (const event of ask(newer, model)) {
      if (!isMissing(statusOf(event))) {
        yield event;
        continue;
      }
      let hasBegun = false;
      for await (const second of ask(older, { ...model, api, compat })) {
        const status = statusOf(second);
        isOlder ||= status > 0 && !isMissing(status);
        yield isFailure(second) && !hasBegun ? event : second;
        hasBegun = true;
      }
    }
  }
  function either(model: Model<Api>, ask: Ask): AssistantMessageEventStream {
    if (isOlder) return ask(older, { ...model, api, compat });
    const target = createAssistantMessageEventStream();
    void (async () => {
      for await (const event of answer(model, ask)) target.push(event);
      target.end();
    })();
    return target;
  }
  return {
    stream: (model, context, options) => either(model, (streams, its) => streams.stream(its, context, options)),
    streamSimple: (model, context, options) =>
      either(model, (streams, its) => streams.streamSimple(its, context, options)),
  };
}
