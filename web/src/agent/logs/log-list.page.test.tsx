/*
 * Checks in a real browser, with the app's styles, that the list follows its end when the last row
 * unfolds, and stays put once scrolled up.
 */
import { expect, test } from "vitest";
import { render } from "vitest-browser-react";
import "../../app/styles.css";
import { LogList } from "./log-list.tsx";

test("the details of the last row unfold in sight, unless the user has scrolled up", async () => {
  // Sixteen different titles, so no rows are merged and they overflow the 300 pixels.
  const logs = [..."abcdefghijklmnop"].map((id) => ({ id, time: "", title: `Step ${id}`, text: `Step ${id}` }));
  const screen = await render(
    <div className="flex flex-col" style={{ height: 300 }}>
      <LogList logs={logs} actions={null} />
    </div>,
  );
  const list = screen.getByRole("log").element();
  // Pixels still below the visible part; 0 at the very end.
  const hidden = () => list.scrollHeight - list.clientHeight - list.scrollTop;
  const last = screen.getByRole("button", { name: "Step p" });
  const latest = screen.getByRole("button", { name: "查看最新日志" });
  await last.click();
  await expect.element(screen.getByRole("heading")).toBeVisible();
  await expect.poll(hidden, { timeout: 1000 }).toBeLessThan(2);
  await last.click();

  list.scrollTop = 0;
  await expect.element(latest).toBeVisible();
  // A native click, because one through the locator may scroll the row into sight first and spoil
  // the check below.
  (last.element() as HTMLElement).click();
  await expect.element(screen.getByRole("heading")).toBeInTheDocument();
  expect(list.scrollTop).toBe(0);
});
