import { expect, test } from "vitest";
import { translate } from "../../ui/i18n/runtime.ts";
import { normalizeChannel } from "../config/channels.ts";
import { standInUser } from "../shared/stand-ins.ts";
import { fetchChannelModels } from "./list-models.ts";

const channelOf = (key: string, more = {}) => {
  const user = standInUser(key);
  return { user, channel: normalizeChannel({ baseUrl: user.url, apiKey: key, ...more }) };
};

test("a provider's models come sorted, with one request", async () => {
  const { user, channel } = channelOf("models-1");
  expect(await fetchChannelModels(channel)).toEqual(["gpt-4o-mini-tts", "gpt-5.5", "gpt-image-2", "sora-2"]);
  expect(await user.requests()).toMatchObject([
    { method: "GET", path: "/v1/models", headers: { authorization: "Bearer models-1" } },
  ]);
});

test("Gemini's list is read page by page, without the prefix of its names", async () => {
  const { user, channel } = channelOf("models-2", { apiFormat: "gemini" });
  // This page is read first, yet "z" ends up last below: sorting happens over all pages together.
  await user.answerNext({ body: { models: [{ name: "models/z" }], nextPageToken: "2" } });
  expect(await fetchChannelModels(channel)).toEqual([
    "gemini-2.5-flash-preview-tts",
    "gemini-3-flash",
    "gemini-3-pro-image",
    "z",
  ]);
  // The first request carries no `pageToken`, not even an empty one.
  expect((await user.requests()).map(({ query }) => query)).toEqual([{}, { pageToken: "2" }]);
});

test("what is no list fails as one", async () => {
  const { user, channel } = channelOf("models-3");
  await user.answerNext({ headers: { "content-type": "text/html" }, body: "<!doctype html><p>Welcome" });
  await expect(fetchChannelModels(channel)).rejects.toThrow("Welcome");
  // Valid JSON without a list must not pass as a service that has no models.
  await user.answerNext({ body: { hello: "Welcome" } });
  await expect(fetchChannelModels(channel)).rejects.toThrow(translate("apiErrors.modelReadFailed"));
  await user.answerNext({ status: 404 });
  await expect(fetchChannelModels(channel)).rejects.toThrow(translate("apiErrors.notFound"));
  // AutoDL's list is built in, so nothing has to answer at this address.
  const autodl = normalizeChannel({ provider: "autodl", baseUrl: "http://127.0.0.1:9" });
  expect(await fetchChannelModels(autodl)).toHaveLength(11);
});
