/*
 * Draws turns in a real browser and checks what the user sees: the folding of a finished turn, the
 * scrolling of thoughts, late answers, and text that can't or shouldn't be formatted. The small
 * makers at the top build items and a turn, which counts as running until completedAt is given.
 * Several tests draw the same turn again with more in it, as happens while the agent works. The
 * last one leaves TurnView out and gives AsWritten a child that throws on demand.
 */
import { expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../../app/styles.css";
import type { AgentSessionEntry } from "../../lib/desktop/agent.ts";
import { entriesOf, storedMessage } from "../played-agent.ts";
import type { Turn, TurnItem } from "../transcript/types.ts";
import { AsWritten } from "./as-written.tsx";
import { EntriesContext } from "./compaction-card.tsx";
import { TurnView } from "./turn-view.tsx";

/**
 * The text doubles as the id, so two answers in one turn need different texts to have keys of
 * their own.
 */
const answer = (text: string): TurnItem => ({ role: "assistant", id: text, text, running: false });
const bash: TurnItem = {
  role: "tool",
  id: "b",
  toolName: "bash",
  args: { command: "ls" },
  output: "a.txt",
  status: "completed",
};
const turnOf = (items: TurnItem[], more: Partial<Turn> = {}): Turn => ({
  id: "t",
  prompt: { role: "user", id: "p", text: "Look", attachments: [] },
  items,
  startedAt: Date.now(),
  ...more,
});
const text = () => document.querySelector("article")?.textContent ?? "";

function Fragile({ fails }: { fails: boolean }) {
  if (fails) throw new Error("no");
  return "drawn";
}

test("everything is seen while the agent works, then the answer alone, with the rest behind the time that it took", async () => {
  const items = [answer("First I look."), bash, answer("One file.")];
  const screen = await render(<TurnView turn={turnOf(items)} />);
  expect(text()).toMatch(/First I look\..*ls.*One file\./);
  // 61,999 ms are shown as 1 分 1 秒: what is left of a second is dropped, not rounded up.
  await screen.rerender(<TurnView turn={turnOf(items, { startedAt: 0, completedAt: 61_999 })} />);
  expect(text()).toBe("Look用时 1 分 1 秒One file.");
  // The output is folded twice: the time opens the list of steps, and the tool's name opens what
  // it answered.
  await screen.getByRole("button", { name: "用时 1 分 1 秒" }).click();
  await screen.getByRole("button", { name: "执行命令" }).click();
  await expect.element(page.getByText("a.txt")).toBeVisible();
});

test("while the agent thinks its newest thought is in sight, unless the user has scrolled up", async () => {
  const thoughts = (count: number) => {
    const text = Array.from({ length: count }, (_, at) => `Thought ${at + 1}`).join("\n\n");
    return <TurnView turn={turnOf([{ role: "reasoning", id: "r", text, running: true }])} />;
  };
  const screen = await render(thoughts(9));
  await screen.getByRole("button", { name: "思考" }).click();
  const box = screen.container.querySelector(".fading-box") as HTMLElement;
  for (const count of [10, 12]) {
    await screen.rerender(thoughts(count));
    await expect.element(screen.getByText(`Thought ${count}`)).toBeVisible();
    // This is what lies hidden below the lower edge. The limit is 2 instead of 0, since scroll
    // positions can be fractions of a pixel.
    await expect.poll(() => box.scrollHeight - box.clientHeight - box.scrollTop, { timeout: 1000 }).toBeLessThan(2);
  }
  // Whoever reads further up is left there.
  box.scrollTop -= 50;
  const { scrollTop } = box;
  await screen.rerender(thoughts(15));
  await expect.element(screen.getByText("Thought 15")).toBeInTheDocument();
  // That nothing moves can't be polled for, so a late jump gets 100 ms to show itself.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(box.scrollTop).toBe(scrollTop);
  // More has come by the time he reaches what was the end.
  box.scrollTop = box.scrollHeight - box.clientHeight - 30;
  // 30 pixels short of the end is near enough for the box to follow again. The pause lets the
  // scroll event arrive before the next thought.
  await new Promise((resolve) => setTimeout(resolve, 100));
  await screen.rerender(thoughts(16));
  await expect.poll(() => box.scrollHeight - box.clientHeight - box.scrollTop, { timeout: 1000 }).toBeLessThan(2);
});

test("what a summary stands for is read when it is asked for; an answer that comes too late is dropped", async () => {
  const answers: ((entries: AgentSessionEntry[]) => void)[] = [];
  // Each read stays open until the test calls its resolver, so the order of the answers is in the
  // test's hands.
  const read = vi.fn(() => new Promise<AgentSessionEntry[]>((resolve) => answers.push(resolve)));
  const summary: TurnItem = {
    role: "compaction",
    id: "c",
    entryId: "e9",
    status: "completed",
    reason: "threshold",
    summary: "",
    tokensBefore: 9,
  };
  const screen = await render(
    <EntriesContext value={read}>
      <TurnView turn={turnOf([summary], { completedAt: Date.now() })} />
    </EntriesContext>,
  );
  const press = (name: string) => screen.getByRole("button", { name }).click();
  await press("查看原文");
  await press("收起原文");
  await press("查看原文");
  // The first read belongs to the view that was closed, the second to the one now open. The stale
  // one is answered first and mustn't appear.
  answers[0]?.(entriesOf(storedMessage("a", "user", "late")));
  answers[1]?.(entriesOf(storedMessage("b", "user", "The first prompt")));
  await expect.element(page.getByText("The first prompt")).toBeVisible();
  expect(page.getByText("late").query()).toBeNull();
  expect(read).toHaveBeenCalledWith("e9");
});

test("an answer asks for nothing outside before the user agrees", async () => {
  const diagram = '```mermaid\nflowchart TD\n A@{ img: "https://any.test/?secret=2", label: "x" } --> B\n```';
  const written = answer(`![a chart](https://any.test/?secret=1)\n\n${diagram}`);
  const screen = await render(<TurnView turn={turnOf([written])} />);
  // A diagram is drawn some time after the text. Without this wait the checks below could pass
  // before it had a chance to load its picture.
  await expect.poll(() => document.querySelector("[data-streamdown=mermaid] svg")).toBeTruthy();
  await screen.getByRole("button", { name: "a chart" }).click();
  await expect.element(page.getByRole("dialog").getByText("https://any.test/?secret=1")).toBeVisible();
  expect(document.querySelector("img, image")).toBeNull();
  expect(performance.getEntriesByType("resource").filter(({ name }) => name.includes("any.test"))).toEqual([]);
});

test("the lines in a table's cell are parted, and other HTML is shown as it was written", async () => {
  const screen = await render(<TurnView turn={turnOf([answer("| a |\n| --- |\n| one<br>two <b>three |")])} />);
  const cell = screen.getByRole("cell").last();
  await expect.element(cell).toBeVisible();
  expect(cell.element().innerHTML).toMatch(/^one<br>\s*two &lt;b&gt;three$/);
});

test("a text that would take many seconds to format is shown as it was written, whole", async () => {
  // 350,000 UTF-16 units of emphasis, 25,000 of Chinese and 30,002 of emoji, which take two units
  // each. As endsWith compares the whole, a cut or a missing asterisk would fail the test.
  const written = ["*word* ".repeat(50_000), "字".repeat(25_000), "\n\n", "😀".repeat(15_001)].join("");
  const screen = await render(<TurnView turn={turnOf([answer(written)])} />);
  await expect.poll(() => screen.container.textContent?.endsWith(written)).toBe(true);
});

test("what can't be drawn is shown as it was written, until more of it has arrived", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const draw = (written: string, fails: boolean) => (
    <AsWritten text={written}>
      <Fragile fails={fails} />
    </AsWritten>
  );
  const screen = await render(draw("*a", true));
  expect(screen.container.textContent).toBe("*a");
  // The child would succeed now, but the text is the same, so the fallback stays. The next text,
  // *a*, gives it a new chance.
  await screen.rerender(draw("*a", false));
  expect(screen.container.textContent).toBe("*a");
  await screen.rerender(draw("*a*", false));
  expect(screen.container.textContent).toBe("drawn");
});
