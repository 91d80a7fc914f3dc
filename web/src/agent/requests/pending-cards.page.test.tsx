/*
 * Checks that a double click on `PendingCards` decides one approval only. The length of `allowed`
 * picks the command that is drawn, so each decision brings up the next one.
 */
import { expect, test } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import { PendingCards } from "./pending-cards.tsx";

test("a double click allows one command, not the next one that takes its place", async () => {
  const allowed: string[] = [];
  const asks = ["ls", "rm -rf .", "pwd"];
  const draw = () => {
    const approvals = asks
      .slice(allowed.length, allowed.length + 1)
      .map((command) => ({ requestId: command, method: "exec/command/requestApproval" as const, command }));
    return <PendingCards requests={{ approvals, questions: [] }} controller={controller} onAnswered={() => {}} />;
  };
  const controller = {
    answer: async () => true,
    decide: async (requestId: string) => {
      allowed.push(requestId);
      // Drawn within the decision, so that the next card can be in place for the second click.
      await screen.rerender(draw());
    },
  };
  const screen = await render(draw());
  const allow = page.getByRole("button", { name: "允许一次" });
  await userEvent.dblClick(allow);
  expect(allowed).toEqual(["ls"]);
  // A later click of its own does count for the new card.
  await allow.click();
  expect(allowed).toEqual(["ls", "rm -rf ."]);
});
