/*
 * Runs the shared controls in a real browser page and checks where focus goes, what closes, and
 * which element gets a press. Small components defined here set up the awkward arrangements: a
 * popover over a canvas, a dialog opened from a menu, a button that vanishes under the pointer.
 * Where double clicks are the matter, a test usually starts takeDoubleClicksForOne first and calls
 * the function it returned at the end, so that the handling does not reach into later tests.
 * Pauses of 600 ms set one gesture apart from the next, because quick presses at one place are
 * treated as belonging together.
 */
import { useRef, useState } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../../app/styles.css";
import { AnchoredPopover } from "./anchored-popover.tsx";
import { confirm, Questions } from "./confirm.tsx";
import { Dialog, DialogContent, DialogTitle, DialogTrigger } from "./dialog.tsx";
import { takeDoubleClicksForOne } from "./double-click.ts";
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from "./dropdown-menu.tsx";
import { Input } from "./input.tsx";
import { dismissNotice, Notices, notify, notifyWhile } from "./notify.tsx";
import { NumericChoiceGrid } from "./numeric-choice-grid.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "./popover.tsx";
import { OptionSelect } from "./select.tsx";

const SIZES = [
  { value: "1k", label: "1K" },
  { value: "2k", label: "2K" },
];

/**
 * The outer div stands for a canvas that reacts to presses. React events bubble along the
 * component tree even out of a portal, so a press inside the popover would reach onCanvas unless
 * it is stopped. The anchor stops its own presses for the same reason, which leaves the popover as
 * the only thing under test.
 */
function PopoverOverCanvas({ onCanvas }: { onCanvas: () => void }) {
  const anchor = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  const [size, setSize] = useState("1k");
  return (
    <div onPointerDown={onCanvas} style={{ height: 600, paddingTop: 300 }}>
      <button
        type="button"
        ref={anchor}
        aria-expanded={open}
        onPointerDown={(event) => event.stopPropagation()}
        onClick={() => setOpen(!open)}
      >
        anchor
      </button>
      <p>canvas</p>
      <AnchoredPopover open={open} onOpenChange={setOpen} anchorRef={anchor} ariaLabel="panel">
        <button type="button">first</button>
        <OptionSelect value={size} options={SIZES} onChange={setSize} label="size" />
        <button type="button">last</button>
      </AnchoredPopover>
    </div>
  );
}

test("a popover over the canvas keeps its presses, and closes by Escape, its anchor or a press outside", async () => {
  const onCanvas = vi.fn();
  const screen = await render(<PopoverOverCanvas onCanvas={onCanvas} />);
  const panel = screen.getByRole("dialog", { name: "panel" });
  const anchor = screen.getByText("anchor");

  await anchor.click();
  // Tab from the anchor leads into the panel, and past the last button it comes round to the
  // first; Shift+Tab goes round the other way.
  await userEvent.keyboard("{Tab}");
  await expect.element(screen.getByText("first")).toHaveFocus();
  await screen.getByText("last").click();
  await userEvent.keyboard("{Tab}");
  await expect.element(screen.getByText("first")).toHaveFocus();
  await userEvent.keyboard("{Shift>}{Tab}{/Shift}");
  await expect.element(screen.getByText("last")).toHaveFocus();

  // Picking from the select's own list must not count as a press outside the panel, or the panel
  // would be gone before the new value could be seen.
  await screen.getByRole("combobox", { name: "size" }).click();
  await screen.getByRole("option", { name: "2K" }).click();
  await expect.element(panel).toBeInTheDocument();
  await expect.element(screen.getByRole("combobox", { name: "size" })).toHaveTextContent("2K");
  // Has to be checked before the canvas is pressed on purpose further down.
  expect(onCanvas).not.toHaveBeenCalled();

  await userEvent.keyboard("{Escape}");
  await expect.element(panel).not.toBeInTheDocument();
  await expect.element(anchor).toHaveFocus();
  // The second click must close the panel. Were a press on the anchor taken as one outside, the
  // panel would close on pointerdown, and the click would then toggle it open again.
  await anchor.click();
  await anchor.click();
  await expect.element(panel).not.toBeInTheDocument();
  await anchor.click();
  await screen.getByText("canvas").click();
  await expect.element(panel).not.toBeInTheDocument();
  // One call in all: the outside press both closes the panel and reaches the canvas, while the
  // earlier presses on panel, list and anchor added none.
  expect(onCanvas).toHaveBeenCalledOnce();
});

/**
 * The popover hangs from the settings button, yet data-popover-clear wraps that button together
 * with the generate row, so the panel has to stand below both. It starts open, which lets the test
 * measure at once.
 */
function SettingsOfNode({ onChange }: { onChange: (value: number) => void }) {
  const anchor = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(true);
  return (
    <div id="node" style={{ position: "absolute", top: 100, left: 40 }}>
      <div data-popover-clear>
        <button type="button" ref={anchor}>
          settings
        </button>
        <div>generate</div>
      </div>
      <AnchoredPopover open={open} onOpenChange={setOpen} anchorRef={anchor} ariaLabel="settings">
        <NumericChoiceGrid values={[1, 2]} value={2} format={String} parse={Number} onChange={onChange} />
      </AnchoredPopover>
    </div>
  );
}

test("a popover follows its anchor and keeps clear of the row; Escape takes over no number", async () => {
  const onChange = vi.fn();
  const screen = await render(<SettingsOfNode onChange={onChange} />);
  const panel = screen.getByRole("dialog", { name: "settings" });
  // Both positions are read anew at each call, since node and panel move during the test.
  const top = () => panel.element().getBoundingClientRect().top;
  const generate = () => screen.getByText("generate").element().getBoundingClientRect().bottom;
  expect(top()).toBeGreaterThanOrEqual(generate());
  // A transform sets off neither a scroll nor a resize event, so the panel has to notice the move
  // by itself. The row's bottom moves down by 20 px as well, and the gap must settle at 8 px
  // again.
  (document.querySelector("#node") as HTMLElement).style.transform = "translate(0, 20px)";
  await expect.poll(() => top() - generate()).toBe(8);

  await panel.getByRole("button").last().click();
  // The 7 is typed but not confirmed. Escape closes the panel and takes the field away with it,
  // and that loss of focus must not hand the number over.
  await userEvent.keyboard("7{Escape}");
  await expect.element(panel).not.toBeInTheDocument();
  expect(onChange).not.toHaveBeenCalled();
});

test("the custom number is kept in its bounds; nothing, letters and the same number change nothing", async () => {
  const onChange = vi.fn();
  // Rounds down and clamps to 1 to 15: "40" gives 15, "2.9" gives 2, and letters give null. An
  // empty text becomes 0 and so 1, which means that the grid itself has to leave an empty field
  // out of account.
  const parse = (text: string) => {
    const number = Math.floor(Number(text));
    return Number.isFinite(number) ? Math.min(15, Math.max(1, number)) : null;
  };
  const screen = await render(
    <NumericChoiceGrid
      values={[1, 2, 3, 4]}
      value={7}
      format={String}
      min={1}
      max={15}
      parse={parse}
      onChange={onChange}
    />,
  );
  // 7 is not among the offered values, so the custom button carries it and is the pressed one.
  const custom = screen.getByRole("button", { name: /7$/ });
  await expect.element(custom).toHaveAttribute("aria-pressed", "true");
  // Opens the field, waits for its focus so that no key is lost, and waits at the end for the
  // button to come back, because the next call clicks it again. The value prop stays 7 throughout,
  // so each call starts from the same state.
  const type = async (keys: string) => {
    await custom.click();
    await expect.element(screen.getByRole("spinbutton")).toHaveFocus();
    await userEvent.keyboard(keys);
    await expect.element(custom).toBeInTheDocument();
  };
  await type("{Backspace}{Enter}");
  // The typed 7 has to replace the one already there. Added to it, it would make 77, which parse
  // clamps to 15 and which would count as a change.
  await type("7{Enter}");
  await type("9{Escape}");
  expect(onChange).not.toHaveBeenCalled();
  await type("40{Enter}");
  // Comparing the whole list of calls also shows that Enter reports once, and that the field's
  // going away afterwards does not report a second time.
  expect(onChange.mock.calls).toEqual([[15]]);
});

/**
 * The menu item that opens the dialog is gone by the time the dialog closes, so focus cannot
 * return to it and has to go to the menu's button. The question is asked from within the dialog,
 * which puts one layer on top of another.
 */
function MenuWithDialog() {
  const [open, setOpen] = useState(false);
  return (
    <>
      <DropdownMenu modal={false}>
        <DropdownMenuTrigger>more</DropdownMenuTrigger>
        <DropdownMenuContent>
          <DropdownMenuItem onSelect={() => setOpen(true)}>rename</DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <Dialog open={open} onOpenChange={setOpen}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>Rename</DialogTitle>
          <input autoFocus />
          <button type="button" onClick={() => void confirm({ title: "Sure?", confirmText: "Yes" })}>
            ask
          </button>
        </DialogContent>
      </Dialog>
      <Questions />
    </>
  );
}

test("the wheel scrolls the page and leaves the number alone that is being typed", async () => {
  const screen = await render(<Input type="number" aria-label="seconds" defaultValue="5" />);
  const field = screen.getByRole("spinbutton");
  await field.click();
  // A browser may step a focused number field when the wheel turns over it. The field is expected
  // to give up its focus instead, which leaves the 5 as it was.
  await userEvent.wheel(field, { delta: { y: 100 }, times: 3 });
  await expect.element(field).not.toHaveFocus();
  await expect.element(field).toHaveValue(5);
});

test("a closed dialog gives the focus back, to the menu's button when it came out of a menu", async () => {
  const screen = await render(<MenuWithDialog />);
  await screen.getByText("more").click();
  await screen.getByText("rename").click();
  await screen.getByText("ask").click();
  await expect.element(screen.getByText("Sure?")).toBeVisible();
  // Presses the corner of the page, beside the question. The root element is clicked with force
  // because an overlay may lie over it. The question must survive this and keep the keyboard, so
  // that the following Enter answers it and focus goes back to the button that asked.
  await userEvent.click(document.documentElement, { position: { x: 5, y: 5 }, force: true });
  await userEvent.keyboard("{Enter}");
  await expect.element(screen.getByText("ask")).toHaveFocus();
  // This Escape closes the rename dialog, and focus skips the vanished menu item for the menu's
  // button.
  await userEvent.keyboard("{Escape}");
  await expect.element(screen.getByText("more")).toHaveFocus();
});

test("a menu's button has its ring back for the keyboard, and none for the mouse", async () => {
  const screen = await render(
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger>more</DropdownMenuTrigger>
      <DropdownMenuContent>
        <DropdownMenuItem>copy</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>,
  );
  const more = screen.getByText("more");
  await more.click();
  // Focus returns to the button after a mouse choice too, but without matching :focus-visible, so
  // no ring is drawn.
  await screen.getByText("copy").click();
  await expect.element(more).toHaveFocus();
  expect(more.element().matches(":focus-visible")).toBe(false);
  // The first Enter opens the menu from the button, the second chooses copy. As the keyboard did
  // it, the returned focus must show.
  await userEvent.keyboard("{Enter}{Enter}");
  await expect.element(more).toHaveFocus();
  expect(more.element().matches(":focus-visible")).toBe(true);
});

/**
 * Counts its presses beside the state, because two switches end where they began: false, true,
 * false looks the same as no press at all.
 */
function Toggle() {
  const [on, setOn] = useState(false);
  const [presses, setPresses] = useState(0);
  const toggle = () => {
    setOn(!on);
    setPresses(presses + 1);
  };
  return (
    <>
      <button type="button" aria-pressed={on} onClick={toggle}>
        toggle
      </button>
      <output>{presses}</output>
    </>
  );
}

// Runs once with a modal menu and once without, as a modal one also shuts off the page behind it.
test.each([true, false])(
  "a double click opens menus and lists, the next click closes them, and a switch switches twice",
  async (modal) => {
    const stop = takeDoubleClicksForOne();
    const screen = await render(
      <>
        <DropdownMenu modal={modal}>
          <DropdownMenuTrigger>menu</DropdownMenuTrigger>
          <DropdownMenuContent>
            <DropdownMenuItem>in menu</DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
        <Popover>
          <PopoverTrigger>popover</PopoverTrigger>
          <PopoverContent>in popover</PopoverContent>
        </Popover>
        <OptionSelect value="" placeholder="select" options={[{ value: "a", label: "in select" }]} onChange={vi.fn()} />
        <Toggle />
      </>,
    );
    for (const name of ["menu", "popover", "select"]) {
      const opener = screen.getByText(name, { exact: true });
      const inside = screen.getByText(`in ${name}`);
      await opener.dblClick();
      // Long enough for a late close to show itself, and for the next click to count as a gesture
      // of its own rather than a third click.
      await new Promise((done) => setTimeout(done, 600));
      await expect.element(inside).toBeVisible();
      // An open menu or list may keep the pointer from its opener, so the click goes to the
      // opener's place by way of the root element, 5 px inside its corner. The rectangle is
      // measured from the window, which fits the root element as long as the page is not scrolled.
      const { x, y } = opener.element().getBoundingClientRect();
      await userEvent.click(document.documentElement, { position: { x: x + 5, y: y + 5 }, force: true });
      await expect.element(inside).not.toBeInTheDocument();
    }
    await screen.getByText("toggle").dblClick();
    // An output element has the role status. Both presses must arrive, so the count is 2 and the
    // switch is off again.
    await expect.element(screen.getByRole("status")).toHaveTextContent("2");
    await expect.element(screen.getByText("toggle")).toHaveAttribute("aria-pressed", "false");
    stop();
  },
);

/**
 * Covers everything, so a double click aimed at its middle meets this element first and, once it
 * has gone, whatever lies behind at the same point.
 */
const OVER_ALL = { position: "fixed", inset: 0, zIndex: 9999 } as const;

/** A button over the whole window, in something that it closes. */
function Closing({ kind }: { kind: string }) {
  const [open, setOpen] = useState(true);
  const anchor = useRef<HTMLSpanElement>(null);
  // Shared by the dialog and the popover, which close on click; the list below closes earlier, on
  // pointerup.
  const close = (
    <button type="button" style={OVER_ALL} onClick={() => setOpen(false)}>
      done
    </button>
  );
  if (kind === "dialog") {
    return (
      <Dialog open={open} onOpenChange={setOpen}>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>edit</DialogTitle>
          {close}
        </DialogContent>
      </Dialog>
    );
  }
  if (kind === "popover") {
    return (
      <>
        <span ref={anchor}>anchor</span>
        <AnchoredPopover open={open} anchorRef={anchor} onOpenChange={setOpen}>
          {close}
        </AnchoredPopover>
      </>
    );
  }
  // Taken for "list". The option disappears on pointerup, before the click of that same press is
  // due, so even the first press could end on what lies behind.
  return (
    open && (
      <div role="listbox" tabIndex={-1}>
        <div role="option" tabIndex={-1} aria-selected style={OVER_ALL} onPointerUp={() => setOpen(false)}>
          done
        </div>
      </div>
    )
  );
}

test.each(["dialog", "popover", "list"])(
  "a double click in a %s that closes presses nothing behind it",
  async (kind) => {
    const stop = takeDoubleClicksForOne();
    // Listens to pointerdown and click alike, so one whole press counts as 2 calls, and half a
    // press getting through would be noticed as well.
    const onBehind = vi.fn();
    const screen = await render(
      <>
        <button type="button" style={{ position: "fixed", inset: 0 }} onPointerDown={onBehind} onClick={onBehind}>
          behind
        </button>
        <Closing kind={kind} />
      </>,
    );
    await screen.getByText("done").dblClick();
    await expect.element(screen.getByText("done")).not.toBeInTheDocument();
    expect(onBehind).not.toHaveBeenCalled();
    // After the pause the same button must work again: one ordinary click gives the 2 calls
    // expected below.
    await new Promise((done) => setTimeout(done, 600));
    await screen.getByText("behind").click();
    expect(onBehind).toHaveBeenCalledTimes(2);
    stop();
  },
);

test("a press beside a popover closes it, and the next one counts; so do three that remove three things", async () => {
  const stop = takeDoubleClicksForOne();
  const onBeside = vi.fn();
  const screen = await render(
    <>
      <Popover defaultOpen>
        <PopoverTrigger>popover</PopoverTrigger>
        <PopoverContent>inside</PopoverContent>
      </Popover>
      <button type="button" style={{ position: "fixed", bottom: 0 }} onClick={onBeside}>
        beside
      </button>
      <Dialog>
        <DialogTrigger>chips</DialogTrigger>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>kept</DialogTitle>
          <Chips />
        </DialogContent>
      </Dialog>
    </>,
  );
  // The first press closes the popover and still counts for the button, and so does the second,
  // which makes 2. Nothing under the pointer has changed here, so nothing may be held back.
  await screen.getByText("beside").dblClick();
  await expect.element(screen.getByText("inside")).not.toBeInTheDocument();
  expect(onBeside).toHaveBeenCalledTimes(2);
  await screen.getByText("chips").click();
  // Three quick clicks at one point take away 1, 2 and 3, each time meeting a button that has just
  // moved into place. Chip 4 being left shows that none of them was swallowed.
  await screen.getByText("remove 1").tripleClick();
  await expect.element(screen.getByText("remove 4")).toBeVisible();
  stop();
});

/**
 * Shows only the first chip that is left. The key makes the next one a new element in the same
 * place, so the later clicks of a triple click land on buttons that were not there for the first.
 */
function Chips() {
  const [left, setLeft] = useState([1, 2, 3, 4]);
  return (
    <div className="flex flex-col">
      {left.slice(0, 1).map((chip) => (
        <button type="button" key={chip} onClick={() => setLeft(left.slice(1))}>
          remove {chip}
        </button>
      ))}
    </div>
  );
}

/**
 * Puts plain text where the button was. The second click of a double click would then select a
 * word by the browser's own doing.
 */
function Leaving() {
  const [isThere, setThere] = useState(true);
  return isThere ? (
    <button type="button" onClick={() => setThere(false)}>
      close
    </button>
  ) : (
    <p>words</p>
  );
}

/**
 * The menu or bar stops its own pointerdown, so a call of onBeneath can only come from a press
 * that landed after the button had gone.
 */
function Command({ isInBar, onBeneath }: { isInBar: boolean; onBeneath: () => void }) {
  const [isThere, setThere] = useState(true);
  return (
    <div onPointerDown={onBeneath} style={{ position: "fixed", inset: 0 }}>
      {isThere && (
        <div role={isInBar ? "toolbar" : "menu"} onPointerDown={(event) => event.stopPropagation()}>
          <button type="button" role={isInBar ? undefined : "menuitem"} onClick={() => setThere(false)}>
            add
          </button>
        </div>
      )}
    </div>
  );
}

/**
 * The cloth goes as soon as it is pressed. Its still being there after a double click on the
 * button shows that the second press never reached it.
 */
function Covered() {
  const [isCovered, setCovered] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setCovered(true)}>
        cover
      </button>
      {isCovered && (
        <div onPointerDown={() => setCovered(false)} style={{ position: "fixed", inset: 0 }}>
          cloth
        </div>
      )}
    </>
  );
}

test("a double click presses neither what has come over its button, nor what was beneath a menu or a bar", async () => {
  const stop = takeDoubleClicksForOne();
  const covered = await render(<Covered />);
  await covered.getByText("cover").dblClick();
  await expect.element(covered.getByText("cloth")).toBeVisible();
  // The cloth fills the window and would otherwise lie over what is rendered next.
  await covered.unmount();
  const onBeneath = vi.fn();
  for (const isInBar of [false, true]) {
    const screen = await render(<Command isInBar={isInBar} onBeneath={onBeneath} />);
    await screen.getByText("add").dblClick();
    await expect.element(screen.getByText("add")).not.toBeInTheDocument();
    expect(onBeneath).not.toHaveBeenCalled();
    await screen.unmount();
    // Keeps the next round's double click from being taken as a continuation of this one, since
    // the button may stand at the same place.
    await new Promise((done) => setTimeout(done, 600));
  }
  stop();
});

test("a double click on a button that goes marks no words beneath it", async () => {
  const stop = takeDoubleClicksForOne();
  const screen = await render(<Leaving />);
  await screen.getByText("close").dblClick();
  await expect.element(screen.getByText("words")).toBeVisible();
  expect(getSelection()?.toString()).toBe("");
  // A double click that starts on the words themselves must still select them, so selecting may
  // not be switched off altogether.
  await screen.getByText("words").dblClick();
  expect(getSelection()?.toString()).toBe("words");
  stop();
});

// Does without takeDoubleClicksForOne: the menu alone has to see to it that the second click does
// not choose the item again while it closes.
test("a command that is double-clicked is carried out once", async () => {
  const onSelect = vi.fn();
  const screen = await render(
    <DropdownMenu>
      <DropdownMenuTrigger>more</DropdownMenuTrigger>
      <DropdownMenuContent>
        <DropdownMenuItem onSelect={onSelect}>copy</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>,
  );
  await screen.getByText("more").click();
  await screen.getByText("copy").dblClick();
  expect(onSelect).toHaveBeenCalledOnce();
});

test("a menu that is opened again as soon as it has gone stays open", async () => {
  const screen = await render(
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger>Actions</DropdownMenuTrigger>
      <DropdownMenuContent>
        <DropdownMenuItem>Rename</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>,
  );
  const button = screen.getByRole("button", { name: "Actions" });
  const entry = screen.getByRole("menuitem", { name: "Rename" });
  await button.click();
  // The observer is set up before the entry is clicked, so the removal cannot be missed. Its
  // callback runs right after the change to the page, which is sooner than a click driven from the
  // test could arrive.
  const opened = new Promise<void>((done) => {
    new MutationObserver((_, observer) => {
      if (document.querySelector("[role=menu]")) return;
      // Stops watching before the press, so the button is pressed just once, whatever else changes
      // afterwards.
      observer.disconnect();
      button
        .element()
        .dispatchEvent(new PointerEvent("pointerdown", { bubbles: true, button: 0, pointerType: "mouse" }));
      done();
    }).observe(document.body, { childList: true, subtree: true });
  });
  await entry.click();
  await opened;
  // Leaves time for anything still pending from the first closing to shut the new menu, which
  // would make the last check fail.
  await new Promise((resolve) => setTimeout(resolve, 400));
  await expect.element(entry).toBeVisible();
});

test("questions wait for each other, and only the confirming button says yes", async () => {
  const screen = await render(<Questions />);
  // Both questions are asked before either is answered, so the second has to wait while the first
  // is shown. That is also why the single Delete button can be found by its name alone.
  const answers = [
    confirm({ title: "Delete one?", confirmText: "Delete", danger: true }),
    confirm({ title: "Delete two?", confirmText: "Delete" }),
  ];
  await expect.element(screen.getByRole("alertdialog", { name: "Delete one?" })).toBeInTheDocument();
  await screen.getByRole("button", { name: "Delete" }).click();
  await expect.element(screen.getByRole("alertdialog", { name: "Delete two?" })).toBeInTheDocument();
  await userEvent.keyboard("{Escape}");
  // The answers keep the order of asking: the first was confirmed and gives true, the second was
  // left by Escape and gives false.
  expect(await Promise.all(answers)).toEqual([true, false]);
});

// Notices are raised by plain function calls, not by the rendered component, so one test's notice
// could still be standing when the next begins. The tests that pass a key use this one.
afterEach(() => dismissNotice("task"));

test("what lies under a notice can be pressed", async () => {
  const press = vi.fn();
  const screen = await render(
    <>
      <button type="button" style={{ position: "fixed", inset: 0 }} onClick={press}>
        under
      </button>
      <Notices />
    </>,
  );
  notify("error", "failed", { key: "task" });
  const place = () => screen.getByText("failed").element().getBoundingClientRect();
  // It slides in from above.
  await expect.poll(() => place().y).toBeGreaterThan(16);
  // Measured once the notice has slid in. The button under it fills the window, so window
  // coordinates serve as positions within it, and the point lies 5 px inside the notice's text.
  const { x, y } = place();
  await screen.getByRole("button", { name: "under" }).click({ position: { x: x + 5, y: y + 5 } });
  expect(press).toHaveBeenCalledOnce();
});

test("work that takes its time is told of until it ends, however it ends", async () => {
  const screen = await render(<Notices />);
  // Replaced inside the promise's executor, which runs at once, so the real function is in place
  // before anything calls it.
  let fail = () => {};
  const work = new Promise<string>((_, reject) => {
    fail = () => reject(new Error("over"));
  });
  // The catch is attached right away, so the later rejection is handled; it also turns the error
  // into its message, to be compared below.
  const told = notifyWhile(work, "coming").catch(({ message }) => message);
  await expect.element(screen.getByText("coming")).toBeVisible();
  // A second piece of work with the same text ends at once. Its end must not take away the notice
  // of the first, which is still running.
  await notifyWhile(Promise.resolve(), "coming");
  await expect.element(screen.getByText("coming")).toBeVisible();
  fail();
  expect(await told).toBe("over");
  await expect.element(screen.getByText("coming")).not.toBeInTheDocument();
});

test("a notice can be pressed above a dialog without closing it, and its key replaces it", async () => {
  const screen = await render(
    <>
      <Dialog open>
        <DialogContent aria-describedby={undefined}>
          <DialogTitle>settings</DialogTitle>
        </DialogContent>
      </Dialog>
      <Notices />
    </>,
  );
  notify("loading", "saving", { key: "task", duration: 0 });
  await expect.element(screen.getByText("saving")).toBeVisible();
  // Has the same key as the loading notice, so it must take that one's place and not stand beside
  // it.
  notify("info", "saved", { key: "task", duration: 0 });
  await expect.element(screen.getByText("saving")).not.toBeInTheDocument();
  await screen.getByRole("button", { name: /close toast/i }).click();
  await expect.element(screen.getByText("saved")).not.toBeInTheDocument();
  await expect.element(screen.getByRole("dialog", { name: "settings" })).toBeInTheDocument();
});
