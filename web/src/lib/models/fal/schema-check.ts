import Format from "typebox/format";
import { Build, Check, Errors } from "typebox/schema";
import type { JsonSchema } from "./profile.ts";

// The usual pattern for addresses walks a data URL sign by sign and overflows the stack on one of some megabytes.
Format.Set("uri", (value) => /^data:/i.test(value) || URL.canParse(value));

export interface SchemaError {
  instancePath: string;
  keyword: string;
  params: object;
  message: string;
}

/** What a value lacks to fit a schema; nothing when it fits. Runs without evaluated code, which the page forbids. */
export function schemaErrors(schema: JsonSchema, value: unknown): SchemaError[] {
  return Check(schema, value) ? [] : Errors(schema, value)[1];
}

/** Throws when a schema can't be used. */
export function assertUsableSchema(schema: JsonSchema | boolean): void {
  Build(schema);
}
