/*
 * Tests the mention picker through a small text box that passes it the text after "@" and lets it
 * see each key first. The spies are shared by the whole file and cleared after each test. Choosing
 * a mention does not change the text here, so the "@" stays and typing on opens the list again.
 */
import { Image, type LucideIcon } from "lucide-react";
import { useRef, useState } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../../app/styles.css";
import { Dialog, DialogContent, DialogTitle } from "./dialog.tsx";
import { type Mention, type MentionGroup, useMentionPicker } from "./mentions.tsx";

const mention = (name: string): Mention => ({ id: name, name, detail: "", search: name, icon: Image as LucideIcon });
const GROUPS = [
  { title: "Cats", mentions: ["Tabby", "Siamese"].map(mention) },
  { title: "Dogs", mentions: ["Setter"].map(mention) },
];
const onChoose = vi.fn<(mention: Mention) => void>();
/**
 * The names chosen so far, oldest first.
 */
const chosen = () => onChoose.mock.calls.map(([{ name }]) => name);
const onSubmit = vi.fn();
afterEach(() => vi.clearAllMocks());

function Composer({ groups = GROUPS }: { groups?: readonly MentionGroup[] }) {
  const [text, setText] = useState("");
  const field = useRef<HTMLInputElement>(null);
  const picker = useMentionPicker({ anchor: field, groups, onChoose });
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
          // Enter submits only when the picker has not taken the key.
          if (picker.takeKey(event.nativeEvent)) event.preventDefault();
          else if (event.key === "Enter") onSubmit();
        }}
      />
      {picker.list}
      <button type="button">next</button>
    </>
  );
}

/**
 * The name must match exactly, or "Shot 1" would also find "Shot 10".
 */
const row = (name: string) => page.getByRole("button", { name, exact: true });
const list = page.getByRole("dialog", { name: "mention candidates" });

test("keys choose among what matches, however quick they come, and are the text box's own otherwise", async () => {
  const screen = await render(<Composer />);
  const field = screen.getByRole("textbox");
  // Sends the keys in one go without waiting for a render, so the picker has to work from its
  // latest state and not from the one last drawn.
  const press = (...keys: string[]) => {
    for (const key of keys) {
      field.element().dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
    }
  };
  await field.click();
  await userEvent.keyboard("@");
  await expect.element(row("Tabby")).toHaveAttribute("aria-current", "true");
  // From row 0 of 3, ArrowUp wraps to row 2 (Setter), then to row 1 (Siamese). The first Enter
  // chooses that and closes the list, so the second belongs to the text box and submits.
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
  // A press chooses on pointerdown and is followed by a click, which must not choose a second
  // time.
  await row("Setter").click();
  expect(chosen()).toEqual(["Setter"]);
  await expect.element(field).toHaveFocus();
  await userEvent.keyboard("t");
  await expect.element(row("Tabby")).toBeVisible();
  // Tab is not a key of this list, so focus moves on to the next button; the list then closes
  // after a short delay without choosing.
  await userEvent.keyboard("{Tab}");
  await expect.element(screen.getByText("next")).toHaveFocus();
  await expect.element(list).not.toBeInTheDocument();
  expect(chosen()).toHaveLength(1);
});

/**
 * Only ever grows, so the limits below hold for all rows drawn up to that point.
 */
const drawn = new Set<string>();
function Thumbnail({ name }: { name: string }) {
  drawn.add(name);
  return null;
}

test("of a long list only what is near the view is drawn, and keys, wheel and letters reach all of it", async () => {
  const many = (title: string, count: number) => ({
    title,
    mentions: Array.from({ length: count }, (_, row) => {
      const name = `${title} ${row + 1}`;
      return { ...mention(name), thumbnail: <Thumbnail name={name} /> };
    }),
  });
  const screen = await render(<Composer groups={[many("Shot", 100), many("Photo", 3000)]} />);
  await screen.getByRole("textbox").click();
  await userEvent.keyboard("@");
  await expect.element(row("Shot 1")).toBeVisible();
  // Out of 3100 rows. Each group starts with 8, so 16 are drawn before the view is measured.
  expect(drawn.size).toBeLessThan(40);

  // Wraps from the first row to the very last. Its neighbour must be drawn too, which happens only
  // once the list has scrolled there.
  await userEvent.keyboard("{ArrowUp}");
  await expect.element(row("Photo 3000")).toBeInViewport();
  await expect.element(row("Photo 2999")).toBeInViewport();
  expect(drawn.size).toBeLessThan(80);
  await userEvent.keyboard("{ArrowDown}");
  await expect.element(row("Shot 2")).toBeInViewport();
  // Rows are 48 px high: 100 shots and 1000 photos lie above this point. The headings push the
  // rows down a little, so a row slightly further on is looked for.
  list.element().scrollTop = 48 * 1100;
  await expect.element(row("Photo 1002")).toBeInViewport();
  expect(drawn.size).toBeLessThan(120);

  await userEvent.keyboard("Photo");
  await expect.element(row("Photo 2")).toBeInViewport();
  await expect.element(row("Shot 1")).not.toBeInTheDocument();
  // The new query has put the choice back on Photo 1, so one step down reaches Photo 2.
  await userEvent.keyboard("{ArrowDown}{Enter}");
  expect(chosen()).toEqual(["Photo 2"]);
});
