/*
 * Checks in a real browser that the arrow of ComboField opens and closes its list and that a
 * pressed option ends up in the field. Size holds the value, as the field keeps none itself.
 */
import { useState } from "react";
import { expect, test } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import { takeDoubleClicksForOne } from "../../ui/controls/double-click.ts";
import { ComboField } from "./combo-field.tsx";
import "../../app/styles.css";

function Size() {
  const [size, setSize] = useState("");
  return <ComboField label="Size" value={size} options={["close-up", "wide"]} onChange={setSize} />;
}

test("the arrow opens the list by one press and by two, and closes it again", async () => {
  const stop = takeDoubleClicksForOne();
  await render(<Size />);
  const arrow = page.getByRole("button", { name: "Size" });
  const wide = page.getByRole("option", { name: "wide" });
  await arrow.dblClick();
  // Gives a late second reaction to the double click time to happen; without the wait, a list
  // about to close would still pass as visible.
  await new Promise((done) => setTimeout(done, 600));
  await expect.element(wide).toBeVisible();
  await arrow.click();
  await expect.element(wide).not.toBeInTheDocument();
  await arrow.click();
  await wide.click();
  await expect.element(page.getByRole("combobox", { name: "Size" })).toHaveValue("wide");
  stop();
});
