import { expect, test } from "vitest";
import { render } from "vitest-browser-react";
import "../../app/styles.css";
import type { Turn } from "../transcript/types.ts";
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
