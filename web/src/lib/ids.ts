import { customAlphabet, nanoid } from "nanoid";

/** 21 characters of the URL-safe alphabet, or as many as asked for. */
export const randomId = (length?: number): string => nanoid(length);

const suffix = customAlphabet("0123456789abcdefghijklmnopqrstuvwxyz", 5);

/** The id of a node made by hand: its type, the time in milliseconds and five characters. */
export const nodeId = (type: string, now = Date.now()): string => `${type}-${now}-${suffix()}`;
