import { isFields } from "../../lib/fields.ts";

/** The value when it is a plain record, else an empty one, so that answers can be read without a check at each step. */
export const record = (value: unknown): Record<string, unknown> => (isFields(value) ? value : {});

export const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export const textOf = (value: unknown): string => rawText(value).trim();
/** As it came: in the pieces of an answer each space counts. */
export const rawText = (value: unknown): string => (typeof value === "string" ? value : "");

/** Services, and the scripts that speak with them, tell the ids of their tasks as texts or as numbers. */
export const idOf = (value: unknown): string => (typeof value === "number" ? String(value) : textOf(value));

/** Nothing when the text is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
