import type { EndpointSchemas, Json, JsonSchema } from "./profile.ts";

const initially = (value: Json | undefined): JsonSchema => (value === undefined ? {} : { default: value });

export const text = (more: JsonSchema = {}): JsonSchema => ({ type: "string", ...more });
export const flag = (initial: boolean): JsonSchema => ({ type: "boolean", default: initial });
export const choice = (options: readonly string[], initial?: string): JsonSchema => ({
  type: "string",
  enum: options,
  ...initially(initial),
});
/** Choices among whole numbers. */
export const count = (options: readonly number[], initial: number): JsonSchema => ({
  type: "integer",
  enum: options,
  default: initial,
});
export const orNull = (schema: JsonSchema, initial?: Json): JsonSchema => ({
  anyOf: [schema, { type: "null" }],
  ...initially(initial),
});
export const SEED: JsonSchema = orNull({ type: "integer" });

export const record = (properties: Record<string, JsonSchema>, ...required: string[]): JsonSchema => ({
  type: "object",
  properties,
  required,
});
export const endpoint = (inputSchema: JsonSchema, outputSchema: JsonSchema): EndpointSchemas => ({
  inputSchema,
  outputSchema,
});

export const FILE: Record<string, JsonSchema> = {
  url: text(),
  content_type: orNull(text()),
  file_name: orNull(text()),
  file_size: orNull({ type: "integer" }),
};
