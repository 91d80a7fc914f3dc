/*
 * Fills the shared asset store with nine made-up entries and drives the picker dialog in a real
 * browser. The steps build on one another: the second page is still open when the search starts,
 * and the search still holds when a kind is chosen. Their order therefore matters.
 */
import { expect, test, vi } from "vitest";
import { render } from "vitest-browser-react";
import type { AssetLibraryEntry } from "../../../generation/library/asset-entry.ts";
import { useAssetLibraryStore } from "../../../generation/library/asset-library-store.ts";
import "../../../app/styles.css";
import { AssetPickerDialog } from "./asset-picker-dialog.tsx";

const PIXEL = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7";
/**
 * Even indexes make pictures and odd ones texts; above 6 the tag is added. Of 0 to 8 that tags a7,
 * a text, and a8, a picture.
 */
const asset = (index: number): AssetLibraryEntry => ({
  ...{ id: `a${index}`, title: `Asset ${index}`, tags: index > 6 ? ["late"] : [], createdAt: "", updatedAt: "" },
  ...(index % 2
    ? { kind: "text", coverUrl: "", data: { content: `text ${index}` } }
    : {
        kind: "image",
        coverUrl: PIXEL,
        data: { dataUrl: PIXEL, width: 1, height: 1, bytes: 1, mimeType: "image/gif" },
      }),
});

test("assets are found by kind, name and tag, eight to a page, and the page is always one that exists", async () => {
  // Waits for the store to report itself hydrated before its assets are replaced.
  await vi.waitFor(() => expect(useAssetLibraryStore.getState().hydrated).toBe(true));
  useAssetLibraryStore.setState({ assets: Array.from({ length: 9 }, (_, index) => asset(index)) });
  const insert = vi.fn();
  const screen = await render(<AssetPickerDialog open onInsert={insert} onClose={() => undefined} />);
  const cards = () => screen.getByRole("listitem").elements().length;
  expect(cards()).toBe(8);
  await screen.getByRole("button", { name: "2 / 2" }).click();
  await expect.poll(cards).toBe(1);
  // The tag is stored as "late", so this also covers case and outer spaces. Two assets fit one
  // page, though page 2 was open.
  await screen.getByRole("searchbox").fill(" LATE ");
  await expect.poll(cards).toBe(2);
  expect(screen.getByRole("navigation").elements()).toEqual([]);
  await screen.getByRole("button", { name: "图片", exact: true }).click();
  await expect.poll(cards).toBe(1);
  await screen.getByRole("listitem").getByRole("button").click();
  expect(insert.mock.calls).toMatchObject([[{ id: "a8" }]]);
  await screen.getByRole("searchbox").fill("nothing like it");
  await expect.element(screen.getByText("暂无素材")).toBeVisible();
});
