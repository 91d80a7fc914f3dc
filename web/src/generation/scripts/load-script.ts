export type LoadedScript = (...values: unknown[]) => Promise<unknown>;

const loaded = new Map<string, Promise<LoadedScript>>();

async function load(source: string): Promise<LoadedScript> {
  const url = URL.createObjectURL(new Blob([source], { type: "text/javascript" }));
  try {
    const module = (await import(/* @vite-ignore */ url)) as { default: LoadedScript };
    return module.default;
  } finally {
    URL.revokeObjectURL(url);
  }
}

/**
 * Makes a function of a script's text. The text is the body of an inner function, so that it may declare names of
 * its own that equal the given ones; its last line may be a comment. A polling script is loaded once.
 */
export function loadScript(script: string, names: readonly string[]): Promise<LoadedScript> {
  const source = `export default async function (${names.join(", ")}) {\nreturn (async function () {\n${script}\n})();\n}\n`;
  const known = loaded.get(source);
  if (known !== undefined) return known;
  const loading = load(source);
  loaded.set(source, loading);
  loading.catch(() => loaded.delete(source));
  return loading;
}
