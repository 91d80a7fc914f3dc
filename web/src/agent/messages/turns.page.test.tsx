import { expect, test } from "vitest";
import { render } from "vitest-browser-react";
import "../../app/styles.css";
import { useConversationStore } from "../state/conversation-store.ts";
import type { Turn } from "../transcript/types.ts";
import { MessageList } from "./message-list.tsx";
import { Turns } from "./turns.tsx";

const turns = Array.from({ length: 60 }, (_, at): Turn => {
  const text = `Step ${at}\n${"line\n".repeat(20)}`;
  return { id: `t${at}`, prompt: { role: "user", id: `p${at}`, text, attachments: [] }, items: [] };
});

test("of a long conversation only what is near is drawn, and scrolling back keeps its place", async () => {
  const screen = await render(
    <div className="overflow-y-auto" style={{ height: 300 }}>
      <Turns turns={turns} from="latest" />
    </div>,
  );
  const box = screen.container.firstElementChild as HTMLElement;
  const drawn = () => box.querySelectorAll("article");
  box.scrollTop = box.scrollHeight;
  await expect.poll(() => drawn()[drawn().length - 1]?.textContent).toContain("Step 59");
  expect(drawn().length).toBeLessThan(30);

  const [first] = drawn();
  box.scrollTop = 0;
  await expect.poll(() => drawn()[0]).not.toBe(first);
  expect(Math.abs((first?.getBoundingClientRect().top ?? 0) - box.getBoundingClientRect().top)).toBeLessThan(10);
  const back = () => {
    box.scrollTop = 0;
    return drawn().length;
  };
  await expect.poll(back).toBe(60);
});

test("the end stays in sight when a turn is drawn anew and when the list gets less room", async () => {
  const [turn] = turns as [Turn];
  const show = (...transcript: Turn[]) => useConversationStore.setState({ transcript });
  const frames = () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
  show(turn);
  const screen = await render(
    <div className="flex flex-col" style={{ height: 300 }}>
      <MessageList />
    </div>,
  );
  const frame = screen.container.firstElementChild as HTMLElement;
  const box = frame.querySelector(".overflow-y-auto") as HTMLElement;
  const hidden = () => box.scrollHeight - box.clientHeight - box.scrollTop;
  await expect.poll(hidden).toBeLessThan(2);
  show();
  await frames();
  show(turn);
  await expect.poll(() => box.scrollHeight).toBeGreaterThan(400);
  await expect.poll(hidden).toBeLessThan(2);
  frame.style.height = "240px";
  await expect.poll(() => box.clientHeight).toBe(240);
  await expect.poll(hidden).toBeLessThan(2);
});

test("whoever has scrolled up sees the prompt that he sends, and the answer that comes at once", async () => {
  const [turn] = turns as [Turn];
  const shown = [turn, { ...turn, id: "second" }];
  useConversationStore.setState({ transcript: shown, phase: "idle" });
  const screen = await render(
    <div className="flex flex-col" style={{ height: 300 }}>
      <MessageList />
    </div>,
  );
  const box = screen.container.querySelector(".overflow-y-auto") as HTMLElement;
  const hidden = () => box.scrollHeight - box.clientHeight - box.scrollTop;
  await expect.poll(hidden).toBeLessThan(2);
  box.dispatchEvent(new WheelEvent("wheel", { deltaY: -400 }));
  box.scrollTop -= 400;
  await expect.poll(hidden).toBeGreaterThan(300);
  useConversationStore.setState({ phase: "sending" });
  await expect.poll(hidden).toBeLessThan(2);
  useConversationStore.setState({ transcript: [...shown, { ...turn, id: "third" }], phase: "running" });
  await expect.element(screen.getByText("Step 0").nth(2)).toBeVisible();
  await expect.poll(hidden).toBeLessThan(2);
});
