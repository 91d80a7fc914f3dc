/*
 * Checks scrolling in a real browser, first on Turns inside a box of 300 pixels, then on
 * MessageList fed from the conversation store. The first test wanders through 60 turns and makes
 * sure that few are drawn and that drawing them doesn't move what is read. The other two measure
 * how much is hidden below the view while the store or the height changes. They share that store,
 * so each sets its transcript before it renders.
 */
import { expect, test } from "vitest";
import { render } from "vitest-browser-react";
import "../../app/styles.css";
import { useConversationStore } from "../state/conversation-store.ts";
import type { Turn } from "../transcript/types.ts";
import { MessageList } from "./message-list.tsx";
import { Turns } from "./turns.tsx";

/**
 * With 21 lines of text, one turn alone is taller than the box of 300 pixels.
 */
const turns = Array.from({ length: 60 }, (_, at): Turn => {
  const text = `Step ${at}\n${"line\n".repeat(20)}`;
  return { id: `t${at}`, prompt: { role: "user", id: `p${at}`, text, attachments: [] }, items: [] };
});

test("of a long conversation only what is near is drawn, and what is read stays in its place", async () => {
  const screen = await render(
    <div className="overflow-y-auto" style={{ height: 300 }}>
      <Turns turns={turns} />
    </div>,
  );
  const box = screen.container.firstElementChild as HTMLElement;
  const drawn = () => [...box.querySelectorAll("article")];
  const inView = () => {
    const { top } = box.getBoundingClientRect();
    return drawn().find((turn) => turn.getBoundingClientRect().bottom > top + 250) as HTMLElement;
  };
  const drawAll = async () => {
    const drawing = () => JSON.stringify([box.scrollHeight, box.scrollTop, drawn().map((turn) => turn.textContent)]);
    // Drawing a turn can change heights and so bring others near. Five looks in a row without a
    // change count as settled; a change starts the count again.
    for (let still = 0; still < 5; ) {
      const before = drawing();
      await new Promise((done) => setTimeout(() => requestAnimationFrame(done), 30));
      still = drawing() === before ? still + 1 : 0;
    }
  };
  box.scrollTop = box.scrollHeight;
  await drawAll();
  expect(inView().textContent).toContain("Step 59");
  expect(drawn().length).toBeLessThan(15);

  const selected = inView();
  // The selection would be lost if its turn were taken out of the page, so this turn has to stay
  // connected however far the view goes.
  getSelection()?.selectAllChildren(selected);
  for (const way of [-1, -1, -1, 1]) {
    box.scrollTop += way * 4000;
    await drawAll();
    for (let steps = 0; steps < 3; steps++) {
      const read = inView();
      const { top } = read.getBoundingClientRect();
      box.scrollTop += way * 200;
      await drawAll();
      // Scrolling up by 200 should move the turn down by 200, and 200 + -1 * 200 is 0.
      expect(Math.abs(read.getBoundingClientRect().top - top + way * 200)).toBeLessThan(2);
    }
  }
  expect(drawn().length).toBeLessThan(30);
  expect(selected.isConnected).toBe(true);
  box.scrollTop = 0;
  await expect.poll(() => inView()?.textContent).toContain("Step 0");
});

test("the end stays in sight when a turn is drawn anew and when the list gets less room", async () => {
  const [turn] = turns as [Turn];
  const show = (...transcript: Turn[]) => useConversationStore.setState({ transcript });
  // Two frames give the emptied list time to be laid out before the turn comes back.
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
  // Taking 60 pixels from the height would hide 60 pixels at the end if the list didn't follow.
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
  // Setting scrollTop sends no wheel event, so the one that a user would cause is sent by hand.
  box.dispatchEvent(new WheelEvent("wheel", { deltaY: -400 }));
  box.scrollTop -= 400;
  await expect.poll(hidden).toBeGreaterThan(300);
  // The transcript is still the old one: the phase alone has to bring the end back.
  useConversationStore.setState({ phase: "sending" });
  await expect.poll(hidden).toBeLessThan(2);
  useConversationStore.setState({ transcript: [...shown, { ...turn, id: "third" }], phase: "running" });
  // The three turns share one text, so the third match is the new turn.
  await expect.element(screen.getByText("Step 0").nth(2)).toBeVisible();
  await expect.poll(hidden).toBeLessThan(2);
});
