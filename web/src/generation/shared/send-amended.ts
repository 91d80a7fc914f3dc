import type { AiConfig } from "../../types/ai-config.ts";
import { extractProviderMessage } from "./errors.ts";
import { record } from "./json.ts";

type Order = FormData | Record<string, unknown>;

/** What a refusal says, the part that it means, and its other name: without one the part is left out. */
const AMENDMENTS: readonly [refusal: RegExp, name: string, instead: string | null][] = [
  [/unknown parameter\W+response_format/i, "response_format", null],
  [/unknown parameter\W+resolution_name/i, "resolution_name", null],
  [/unknown parameter\W+preset/i, "preset", null],
  [/unknown parameter\W+input_reference\[\]/i, "input_reference[]", "input_reference"],
  [/'image\[\]/i, "image", "image[]"],
];

/** What has been learnt of each model, at its address. */
const learnt = new Map<string, Map<string, string | null>>();

function amend(order: Order, names: ReadonlyMap<string, string | null>): Order {
  const parts = [...(order instanceof FormData ? order : Object.entries(order))].flatMap(([name, value]) => {
    const instead = names.get(name);
    return instead === null ? [] : [[instead ?? name, value] as const];
  });
  if (!(order instanceof FormData)) return Object.fromEntries(parts);
  const form = new FormData();
  for (const [name, value] of parts) form.append(name, value as File);
  return form;
}

/**
 * Services of the common format differ in a few words: what some refuse, others can't do without. A refusal names the
 * word and costs nothing, so the order goes out again in the way that this service wants.
 */
export async function sendAmended<T>(
  { baseUrl, model }: AiConfig,
  order: Order,
  send: (order: Order) => Promise<T>,
): Promise<T> {
  const whose = `${model} ${baseUrl}`;
  const known = learnt.get(whose) ?? new Map<string, string | null>();
  learnt.set(whose, known);
  for (;;) {
    const used = new Map(known);
    try {
      return await send(amend(order, used));
    } catch (error) {
      const { status, data } = record(record(error).response);
      const said = status === 400 ? extractProviderMessage(data) : "";
      const [, name = "", instead = null] = AMENDMENTS.find(([refusal]) => refusal.test(said)) ?? [];
      if (!name || used.has(name)) throw error;
      known.set(name, instead);
    }
  }
}
