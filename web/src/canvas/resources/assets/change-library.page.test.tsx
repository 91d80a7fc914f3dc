/*
 * Adds files to the library and checks the notices that the user gets as well as what was stored.
 * Both calls work on the same store, so the final count covers them together.
 */
import { expect, test } from "vitest";
import { render } from "vitest-browser-react";
import { useAssetLibraryStore } from "../../../generation/library/asset-library-store.ts";
import { Notices } from "../../../ui/controls/notify.tsx";
import { addToLibrary } from "./change-library.ts";

const PIXEL = Uint8Array.from(atob("R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7"), (c) => c.charCodeAt(0));

test("what can't be saved among the assets isn't left out without a word", async () => {
  const screen = await render(<Notices />);
  // One picture and one file of no accepted kind: success and warning must both appear.
  await addToLibrary([new File([PIXEL], "logo.gif", { type: "image/gif" }), new File(["la"], "jingle.mp3")]);
  await expect.element(screen.getByText("已添加 1 个素材")).toBeInTheDocument();
  await expect.element(screen.getByText("仅支持图片和视频文件")).toBeInTheDocument();
  // Without its first nine bytes the picture has no GIF header and can't be measured, so it is
  // named in a notice and the count stays at 1.
  await addToLibrary([new File([PIXEL.slice(9)], "phone.heic", { type: "image/heic" })]);
  await expect.element(screen.getByText("无法使用 phone.heic：图片格式不受支持")).toBeInTheDocument();
  expect(useAssetLibraryStore.getState().assets).toHaveLength(1);
});
