/*
 * Plays the import of a connection from the page's address to its end: the address is set, taken
 * and cleaned, the question is answered through its buttons, and the settings store is compared
 * with what it held before. Address and store are shared by the tests, so both are put back after
 * each one.
 */
import { StrictMode, useEffect } from "react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { render } from "vitest-browser-react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { normalizeChannel } from "../../generation/config/channels.ts";
import { Questions } from "../../ui/controls/confirm.tsx";
import { createDirectImport } from "./direct-import.tsx";

const page = location.href;
const before = useAiConfigStore.getState().config;
/**
 * The channel that is there beforehand; its old key shows whether an import overwrites what the
 * address didn't bring.
 */
const mine = normalizeChannel({ id: "mine", name: "Mine", baseUrl: "https://old.test", apiKey: "old-key" });

beforeEach(() => useAiConfigStore.setState({ config: { ...before, channels: [mine] } }));
afterEach(() => {
  history.replaceState(null, "", page);
  useAiConfigStore.setState({ config: before, isConfigOpen: false });
});

/**
 * Asks from an effect, as the real root does, beside the place where the question appears.
 */
function Root({ ask }: { ask: () => Promise<void> }) {
  useEffect(() => void ask(), [ask]);
  return <Questions />;
}

/**
 * Each call makes its own import, because one import asks only once. The address is taken before
 * rendering, and StrictMode runs the effect twice, so a second question would show up here.
 */
async function openPage(query: string) {
  history.replaceState(null, "", `/${query}`);
  const direct = createDirectImport();
  direct.take();
  const screen = await render(<Root ask={direct.ask} />, { wrapper: StrictMode });
  return { direct, screen, address: location.pathname + location.search + location.hash };
}
const config = () => useAiConfigStore.getState().config;

test("a confirmed base URL goes to the first channel, whose key stays", async () => {
  const { screen, address, direct } = await openPage("?baseurl=https://x.test&foo=1#frag");
  expect(address).toBe("/?foo=1#frag");
  await expect.element(screen.getByRole("alertdialog")).toHaveTextContent("https://x.test");
  await screen.getByRole("button").last().click();
  await expect
    .poll(() => config().channels[0])
    .toMatchObject({ id: "mine", baseUrl: "https://x.test", apiKey: "old-key" });
  // The address brought no key, so the one outside the channels stays as well.
  expect([config().baseUrl, config().apiKey]).toEqual(["https://x.test", before.apiKey]);
  expect(useAiConfigStore.getState().isConfigOpen).toBe(true);

  // A second address in the same page's life is still cleaned, but no question follows it.
  history.replaceState(null, "", "/?baseurl=https://second.test");
  direct.take();
  void direct.ask();
  expect(location.search).toBe("");
  await expect.element(screen.getByRole("alertdialog")).not.toBeInTheDocument();
});

test("a declined import cleans the address and writes nothing", async () => {
  const { screen, address } = await openPage("?baseUrl=https://x.test&apiKey=secret");
  expect(address).toBe("/");
  // The first button declines, the last one confirms.
  await screen.getByRole("button").first().click();
  await expect.element(screen.getByRole("alertdialog")).not.toBeInTheDocument();
  expect(config().channels).toEqual([mine]);
});

test("a key alone makes a first channel with the usual address", async () => {
  // Without channels there is none to merge into, so a new one is made with the id "default".
  useAiConfigStore.setState({ config: { ...before, channels: [] } });
  const { screen } = await openPage("?apikey=secret");
  await screen.getByRole("button").last().click();
  await expect.poll(() => config().channels).toMatchObject([{ id: "default", apiKey: "secret" }]);
  expect(config().channels[0]?.baseUrl).toMatch(/^https:/);
  expect([config().baseUrl, config().apiKey]).toEqual([before.baseUrl, "secret"]);
});
