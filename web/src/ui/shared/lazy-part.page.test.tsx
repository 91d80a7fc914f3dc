/*
 * Checks that a part made by lazyPart shows an alert when its code can't be loaded, and loads when
 * it is mounted again with the connection back.
 */
import { expect, test, vi } from "vitest";
import { render } from "vitest-browser-react";
import { lazyPart } from "./lazy-part.tsx";

test("a part that can't be loaded leaves the page alone, and is there at the next opening", async () => {
  const silenced = vi.spyOn(console, "error").mockImplementation(() => {});
  let isOnline = false;
  const Part = lazyPart(async () => {
    if (!isOnline) throw new TypeError("Failed to fetch dynamically imported module");
    return { default: () => <p>the part</p> };
  });
  const page = await render(<Part />);
  await expect.element(page.getByRole("alert")).toBeVisible();
  isOnline = true;
  // A mounted part keeps the component it began with, so only a new mounting can use the next
  // attempt.
  await page.unmount();
  const again = await render(<Part />);
  await expect.element(again.getByText("the part")).toBeVisible();
  silenced.mockRestore();
});
