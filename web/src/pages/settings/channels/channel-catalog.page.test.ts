import { afterEach, expect, test, vi } from "vitest";
import { normalizeChannel } from "../../../generation/config/channels.ts";
import { fetchChannelCatalogPage } from "./channel-catalog.ts";

const channel = normalizeChannel({ provider: "openrouter", apiKey: "k" });
const query = { q: "", category: "text" };
const model = (id: string, output: string[], more: object = {}) => ({
  id,
  architecture: { input_modalities: ["text", "image"], output_modalities: output },
  ...more,
});

afterEach(() => vi.unstubAllGlobals());

test("OpenRouter's text models are listed, searched, and remembered for a time without it", async () => {
  const asked = vi.fn(async () =>
    Response.json({
      data: [
        model("a/one", ["text"], { name: "First", supported_parameters: ["tools"] }),
        model("a/two", ["text", "image"]),
        model("a/picture", ["image"]),
        { id: "a/unknown" },
        null,
      ],
    }),
  );
  vi.stubGlobal("fetch", asked);
  const page = await fetchChannelCatalogPage(channel, query);
  expect(asked).toHaveBeenCalledWith(
    "https://openrouter.ai/api/v1/models?output_modalities=text",
    expect.objectContaining({ headers: { Authorization: "Bearer k" } }),
  );
  expect(page.entries.map(({ displayName, metadata }) => [displayName, metadata.supportsTools])).toEqual([
    ["First", true],
    ["a/two", undefined],
  ]);
  const found = await fetchChannelCatalogPage(channel, { ...query, q: " FIRST" });
  expect(found.entries.map(({ id }) => id)).toEqual(["a/one"]);

  vi.stubGlobal("fetch", async () => new Response("", { status: 502 }));
  expect(await fetchChannelCatalogPage(channel, query)).toEqual({ ...page, source: "cache" });
  await expect(fetchChannelCatalogPage(channel, { ...query, q: "new" })).rejects.toThrow("catalog_http_502");
  // A search that was given up is no failure to make up for.
  const stopped = AbortSignal.abort(new DOMException("stopped", "AbortError"));
  vi.stubGlobal("fetch", async (_: string, { signal }: RequestInit) => signal?.throwIfAborted());
  await expect(fetchChannelCatalogPage(channel, query, stopped)).rejects.toThrow("stopped");
});
