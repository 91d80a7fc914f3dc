import { isFields } from "../../lib/fields.ts";
import type { JsonSchema } from "../../lib/models/fal/profile.ts";

const NAMED_SCHEMAS = ["properties", "patternProperties", "$defs", "definitions", "dependentSchemas"];
/** The keywords that decide what a schema admits; descriptions and a provider's own keys don't. */
const KEYWORDS = new Set(
  [
    ...NAMED_SCHEMAS,
    "type enum const allOf anyOf oneOf not if then else required items prefixItems contains additionalProperties",
    "propertyNames minItems maxItems uniqueItems minLength maxLength pattern format minimum maximum",
    "exclusiveMinimum exclusiveMaximum multipleOf minProperties maxProperties",
  ].flatMap((names) => names.split(" ")),
);

/** A text that is equal for schemas which admit the same values. */
function normalized(schema: unknown): string {
  const plain = (value: unknown, names: "keywords" | "free"): unknown => {
    if (Array.isArray(value)) return value.map((part) => plain(part, "keywords"));
    if (!isFields(value)) return value;
    const kept = Object.entries(value).filter(([name]) => names === "free" || KEYWORDS.has(name));
    const parts = kept.map(([name, part]) => {
      if (names === "keywords" && (name === "enum" || name === "const")) return [name, part];
      return [name, plain(part, names === "keywords" && NAMED_SCHEMAS.includes(name) ? "free" : "keywords")];
    });
    return Object.fromEntries(parts.sort(([a], [b]) => (String(a) < String(b) ? -1 : 1)));
  };
  return JSON.stringify(plain(schema, "keywords")) ?? "";
}

/** A reference that has a description of its own is published as the only part of an "allOf". */
function unwrapped(live: JsonSchema): JsonSchema {
  const [only, ...others] = Array.isArray(live.allOf) ? (live.allOf as unknown[]) : [];
  const isWrapper = Object.keys(live).every((name) => name === "allOf" || !KEYWORDS.has(name));
  return isWrapper && others.length === 0 && isFields(only) ? only : live;
}

/** The one of several alternatives that a profile sends; the others may change as they like. */
const offered = (live: JsonSchema, type: unknown): JsonSchema =>
  [live.anyOf, live.oneOf]
    .flatMap((variants) => (Array.isArray(variants) ? (variants as unknown[]) : []))
    .find((variant): variant is JsonSchema => isFields(variant) && variant.type === type) ?? live;

/** Why an endpoint may refuse what its reviewed schema admits, one line for each reason. */
export function diffFalSchema(reviewed: unknown, published: unknown, path: string, ownAllOf?: unknown): string[] {
  if (!isFields(reviewed) || !isFields(published)) return reviewed === published ? [] : [`${path}: schema changed`];
  const schema = reviewed as JsonSchema;
  const live = unwrapped(published);
  const variant = offered(live, schema.type);
  const found: string[] = [];

  const ownRule = live.allOf === undefined && normalized(schema.allOf) === normalized(ownAllOf);
  if (!ownRule && normalized(schema.allOf) !== normalized(live.allOf)) {
    found.push(`${path}: allOf composition changed; review required`);
  }
  if (schema.type !== undefined && schema.type !== variant.type) found.push(`${path}: type changed`);
  const admitted = variant.enum;
  if (admitted && !schema.enum?.every((value) => admitted.includes(value))) found.push(`${path}: enum narrowed`);

  const { properties = {}, required = [] } = schema;
  for (const name of variant.required ?? []) {
    if (required.includes(name)) continue;
    found.push(`${path}: newly required ${Object.hasOwn(properties, name) ? name : "unsupported field"}`);
  }
  for (const [name, property] of Object.entries(properties)) {
    found.push(...diffFalSchema(property, variant.properties?.[name], `${path}.${name}`));
  }
  if (schema.items) found.push(...diffFalSchema(schema.items, variant.items, `${path}[]`));
  return found;
}
