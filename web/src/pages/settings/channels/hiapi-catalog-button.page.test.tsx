/*
 * Runs the catalogue button against two stubbed origins and reads the notices that follow. Notices
 * is rendered beside the button because the outcome is told there, not in the button itself.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { loadHiapiCatalog } from "../../../generation/adapters/hiapi/catalog.ts";
import { Notices } from "../../../ui/controls/notify.tsx";
import { setUiLanguage } from "../../../ui/i18n/runtime.ts";
import { HiapiCatalogButton } from "./hiapi-catalog-button.tsx";

beforeAll(() => setUiLanguage("en-US"));
afterAll(() => {
  setUiLanguage("zh-CN");
  vi.unstubAllGlobals();
});

const catalogAt = (origin: string) => vi.stubGlobal("__RUNTIME_CONFIG__", { "SERVICE_hiapi-catalog": origin });

test("the list is fetched anew, and a failure is told as one though the old list stays", async () => {
  // The trailing # turns whatever path is appended to this origin into a fragment, so the request
  // still answers with the empty list.
  catalogAt('data:application/json,{"models":[]}#');
  await loadHiapiCatalog({ force: true });
  await render(
    <>
      <HiapiCatalogButton />
      <Notices />
    </>,
  );
  const refresh = page.getByRole("button", { name: "Refresh HiAPI model catalog" });
  // Without the page's styles the notices lie over the button.
  const press = async () => (await vi.waitFor(() => refresh.element() as HTMLButtonElement)).click();
  await press();
  await expect.element(page.getByText("HiAPI model catalog updated")).toBeVisible();
  // Browsers block port 9 for fetch, so this request fails without needing a server.
  catalogAt("http://127.0.0.1:9");
  await press();
  await expect.element(page.getByText("HiAPI catalog fetch failed; falling back to built-in rules")).toBeVisible();
});
