import { Image, type LucideIcon } from "lucide-react";
import { useRef, useState } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../../app/styles.css";
import { Dialog, DialogContent, DialogTitle } from "./dialog.tsx";
import { type Mention, useMentionPicker } from "./mentions.tsx";

const mention = (name: string): Mention => ({ id: name, name, detail: "", search: name, icon: Image as LucideIcon });
const GROUPS = [
  { title: "Cats", mentions: ["Tabby", "Siamese"].map(mention) },
  { title: "Dogs", mentions: ["Setter"].map(mention) },
];
const onChoose = vi.fn<(mention: Mention) => void>();
const chosen = () => onChoose.mock.calls.map(([{ name }]) => name);
const onSubmit = vi.fn();
afterEach(() => vi.clearAllMocks());

function Composer() {
  const [text, setText] = useState("");
  const field = useRef<HTMLInputElement>(null);
  const picker = useMentionPicker({ anchor: field, groups: GROUPS, onChoose });
  return (
    <>
      <input
        ref={field}
        value={text}
        onChange={({ target }) => {
          setText(target.value);
          picker.type(/@(\w*)$/.exec(target.value)?.[1] ?? null);
        }}
        onKeyDown={(event) => {
          if (picker.takeKey(event.nativeEvent)) event.preventDefault();
          else if (event.key === "Enter") onSubmit();
        }}
      />
      {picker.list}
      <button type="button">next</button>
    </>
  );
}

const row = (name: string) => page.getByRole("button", { name });
const list = page.getByRole("dialog", { name: "mention candidates" });

test("keys choose among what matches, however quick they come, and are the text box's own otherwise", async () => {
  const screen = await render(<Composer />);
  const field = screen.getByRole("textbox");
  const press = (...keys: string[]) => {
    for (const key of keys) {
      field.element().dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
    }
  };
  await field.click();
  await userEvent.keyboard("@");
  await expect.element(row("Tabby")).toHaveAttribute("aria-current", "true");
  press("ArrowUp", "ArrowUp", "Enter", "Enter");
  expect(chosen()).toEqual(["Siamese"]);
  expect(onSubmit).toHaveBeenCalledOnce();
  await expect.element(list).not.toBeInTheDocument();

  await userEvent.keyboard("set");
  await expect.element(row("Setter")).toHaveAttribute("aria-current", "true");
  await expect.element(row("Tabby")).not.toBeInTheDocument();
  await userEvent.keyboard("{Escape}");
  await expect.element(list).not.toBeInTheDocument();
  await userEvent.keyboard("x{Enter}");
  expect([chosen().length, onSubmit.mock.calls.length]).toEqual([1, 2]);
});

test("a row is pressed once, above a dialog, and the list goes with the focus", async () => {
  const screen = await render(
    <Dialog open>
      <DialogContent aria-describedby={undefined}>
        <DialogTitle>shot</DialogTitle>
        <Composer />
      </DialogContent>
    </Dialog>,
  );
  const field = screen.getByRole("textbox");
  await field.click();
  await userEvent.keyboard("@");
  await row("Setter").click();
  expect(chosen()).toEqual(["Setter"]);
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard("t");
  await expect.element(row("Tabby")).toBeVisible();
  await userEvent.keyboard("{Tab}");
  await expect.element(screen.getByText("next")).toHaveFocus();
  await expect.element(list).not.toBeInTheDocument();
  expect(chosen()).toHaveLength(1);
});
