import { isFields, isText } from "../fields.ts";

/** The fields of a value from outside, when it is an object and no list. */
export const fieldsOf = (value: unknown): Record<string, unknown> | undefined => (isFields(value) ? value : undefined);

export { isText };
export const isFilledText = (value: unknown): value is string => isText(value) && value !== "";
export const isOptional = (value: unknown, check: (value: unknown) => boolean): boolean =>
  value === undefined || check(value);
export const isListOf = <T>(value: unknown, check: (element: unknown) => element is T): value is T[] =>
  Array.isArray(value) && value.every(check);

export const isSize = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
