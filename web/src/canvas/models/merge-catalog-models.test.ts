/*
 * Checks mergeCatalogModels on a fal channel with two stored models, choosing four names so that
 * each result, read by position, shows another way through the merge.
 */
import { expect, test } from "vitest";
import { normalizeChannel } from "../../generation/config/channels.ts";
import type { CatalogEntry } from "../../generation/sources/model-catalog.ts";
import { mergeCatalogModels } from "./merge-catalog-models.ts";

const EDIT = "fal-ai/nano-banana/edit";
const falSchema = { profileId: EDIT, profileVersion: 1, status: "compatible", diagnostics: [] };
const entry = (id: string, more: object = {}): CatalogEntry => ({
  id,
  displayName: id,
  provider: "fal",
  category: "image-to-video",
  metadata: { version: 1, source: "provider_models", providerStatus: "active", inputModalities: ["text"], ...more },
  availability: "ready",
});

test("chosen models take what the catalogue tells and keep what it doesn't", () => {
  const channel = normalizeChannel({
    provider: "fal",
    models: [
      { name: "old", capability: "image", supportsImageInput: true, script: "x", catalog: { version: 1, falSchema } },
      { name: "later", capability: "audio", catalog: { version: 2 } },
    ],
  });
  const [fresh, old, later, unknown] = mergeCatalogModels(
    channel,
    [EDIT, "old", "later", "new/model"],
    [entry("old"), entry("later")],
  );
  // Neither the channel nor the given entries hold this name, so its data comes from the entry
  // that is built for fal models.
  expect(fresh).toMatchObject({ name: EDIT, capability: "image", supportsImageInput: true, catalog: { version: 1 } });
  // The entry's category has no row in the capability table, so "image" turns into "video". The
  // script stays, and so does the stored falSchema, as the entry brings none.
  expect(old).toMatchObject({ capability: "video", supportsImageInput: false, script: "x", catalog: { falSchema } });
  // Catalog version 2 makes the merge hand back the very same object, hence toBe.
  expect(later).toBe(channel.models[1]);
  expect(unknown).toEqual({ name: "new/model", capability: "text" });
});
