/** Leaves out what holds itself and numbers that JSON doesn't know. */
function withoutUnwritable() {
  const holders: unknown[] = [];
  return function (this: unknown, _name: string, value: unknown): unknown {
    if (typeof value === "bigint") return undefined;
    if (typeof value !== "object" || value === null) return value;
    while (holders.length > 0 && holders.at(-1) !== this) holders.pop();
    if (holders.includes(value)) return undefined;
    holders.push(value);
    return value;
  };
}

/**
 * What a plug-in wants to have kept, as far as it can be written: all projects stand in one text, and a single value
 * that JSON refuses would keep every later change from being saved.
 */
export function keepable<T>(value: T): T {
  try {
    JSON.stringify(value);
    return value;
  } catch (error) {
    console.error("[plugin]", error);
    return JSON.parse(JSON.stringify(value, withoutUnwritable()));
  }
}
