import { settings } from "../../lib/storage/settings.ts";
import type { TextCopies } from "../../lib/storage/text-copy.ts";

/** As long as the number with its name can be. */
const END = 60;

/** Each text ends with a number that grows with every change; what an older version wrote may have none. */
export function numberOf(text: string): number | undefined {
  const [, number] = /"(?:persistenceRevision|number)":(\d+)\}$/.exec(text.slice(-END)) ?? [];
  return number === undefined ? undefined : Number(number);
}

export const withNumber = (text: string, number: number): string =>
  text.replace(/(,"number":\d+)?\}$/, `,"number":${number}}`);

/** The number of the last copy stands among the settings, which are never behind: no start has to read the copy. */
const noteOf = (key: string): string => `${key}:copied`;
export const numberOfCopy = (key: string): number => Number(settings.getItem(noteOf(key)) ?? 0);

/** Where the copies of one text go. */
export function copiesOf(key: string, host = globalThis.window?.lumavane?.textCopies): TextCopies | undefined {
  if (!host) return undefined;
  return {
    read: host.read,
    async keep(name, bytes) {
      const number = numberOf(new TextDecoder().decode(bytes.subarray(-END)));
      // First: a page that is closing doesn't live to hear that the copy has arrived.
      if (number !== undefined) settings.setItem(noteOf(key), String(number));
      await host.keep(name, bytes);
    },
  };
}
