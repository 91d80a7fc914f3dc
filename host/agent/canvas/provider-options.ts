import { fieldsOf } from "#lib/agent/plain.ts";

type Fields = Record<string, unknown>;
type Validate = (options: unknown) => unknown;

/** The same list, once every node in it gets only options that its model knows. Fails with the code of the first that doesn't. */
export async function withSoundOptions(ops: readonly unknown[]): Promise<unknown[]> {
  const areOptionsThere = ops.some((op) => recordsOf(op).some((record) => "providerOptions" in record));
  if (!areOptionsThere) return [...ops];
  // The reviewed endpoints with their schemas; few lists need them.
  const { validateProviderOptions } = await import("#lib/models/fal/provider-options.ts");
  return ops.map((op) => (recordsOf(op).length > 0 ? checked(op as Fields, validateProviderOptions) : op));
}

/** Where a node's metadata can stand in an operation. */
function recordsOf(op: unknown): Fields[] {
  const { type, metadata, patch } = fieldsOf(op) ?? {};
  if (type !== "add_node" && type !== "update_node") return [];
  const patched = type === "update_node" ? fieldsOf(patch)?.metadata : undefined;
  return [metadata, patched].map(fieldsOf).filter((record) => record !== undefined);
}

function checked(op: Fields, validate: Validate): Fields {
  const metadata = fieldsOf(op.metadata);
  const patch = op.type === "update_node" ? fieldsOf(op.patch) : undefined;
  const patched = fieldsOf(patch?.metadata);
  return {
    ...op,
    ...(metadata && { metadata: withOptions(metadata, validate) }),
    ...(patched && { patch: { ...patch, metadata: withOptions(patched, validate) } }),
  };
}
function withOptions(metadata: Fields, validate: Validate): Fields {
  const { providerOptions } = metadata;
  // None are sound as well: they take away those that the node has.
  const isNone = providerOptions === undefined || providerOptions === null;
  return isNone ? metadata : { ...metadata, providerOptions: validate(providerOptions) };
}
