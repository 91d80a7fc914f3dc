/*
 * Plays conversations with the skill creator and checks when the editor opens, what it saves and
 * what it keeps. `ask` puts a turn into the conversation store and `agent` feeds it events; the
 * watcher follows that store and opens the editor with the skill it finds. The desktop calls
 * `write` and `configure` are mocks, so a test decides how each half of saving ends.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { render } from "vitest-browser-react";
import "../../app/styles.css";
import { Questions } from "../../ui/controls/confirm.tsx";
import { Notices } from "../../ui/controls/notify.tsx";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { followConversation } from "../controller/conversation.ts";
import { NEW_CONVERSATION, useConversationStore } from "../state/conversation-store.ts";
import { transcriptChanges } from "../transcript/turns.ts";
import { SkillCreatorWatcher } from "./skill-creator-watcher.tsx";

/**
 * The first block has no instructions and is passed over for the second. Four ticks around that
 * one let the three-tick bash block stay inside.
 */
const ANSWER =
  "````markdown\n---\nname: Grid\ndescription: When asked\n---\n````\n````markdown\n---\nname: grid\ndescription: When asked\n---\n\n```bash\nls\n```\n\nThen stop\n````";
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * A refusal comes as a value with `ok: false`, not as a rejection.
 */
const refused = { ok: false, error: "skill already exists" };
const snapshot = { revision: 0, skills: [], sources: [], diagnostics: [] };
const skills = { write: vi.fn(), configure: vi.fn() };

const show = () =>
  render(
    <>
      <SkillCreatorWatcher canvasId="c" />
      <Notices />
      <Questions />
    </>,
  );
let shown: Awaited<ReturnType<typeof show>>;

// Rendering comes last, so the watcher starts with the mocks, the language and an empty
// conversation in place.
beforeEach(async () => {
  setUiLanguage("en-US");
  await page.viewport(1200, 800);
  skills.write.mockReset().mockResolvedValue({ ok: true });
  skills.configure.mockReset().mockResolvedValue({ fresh: true, snapshot });
  vi.stubGlobal("lumavane", { skills });
  useConversationStore.setState(NEW_CONVERSATION);
  shown = await show();
});
// The language and the size of the page outlive a test, so they are set back.
afterEach(async () => {
  vi.unstubAllGlobals();
  setUiLanguage("zh-CN");
  await page.viewport(414, 896);
});

const agent = (event: object) => followConversation({ sessionId: "s", kind: "agent", payload: event });
/**
 * Opens a turn and lets the whole answer arrive, but leaves the run open: the test sends
 * `agent_end` itself and can look at the page before that.
 */
function ask(text: string, answer = ANSWER): void {
  useConversationStore.setState(({ transcript }) => ({
    transcript: transcriptChanges.openTurn(transcript, { text, attachments: [] }, transcript.length),
  }));
  const message = { role: "assistant", content: [{ type: "text", text: answer }] };
  agent({ type: "message_start", message });
  agent({ type: "message_end", message });
}

test("a new skill is looked through and saved, once for each call", async () => {
  // This prompt doesn't begin with the call, so the end of its run offers nothing, though the
  // answer holds a skill.
  ask("Show me a skill");
  agent({ type: "agent_end" });
  ask("/skill-creator A grid");
  // The answer is complete, but the run hasn't ended yet.
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  agent({ type: "agent_end" });
  await expect.element(page.getByLabelText("Skill identifier")).toHaveValue("grid");
  await expect.element(page.getByLabelText("Instructions")).toHaveValue("```bash\nls\n```\n\nThen stop");

  await page.getByLabelText("When to use").fill("When <asked>");
  await button("Create Skill").click();
  await expect.element(page.getByText("The use-case description cannot contain angle brackets")).toBeVisible();
  expect(skills.write).not.toHaveBeenCalled();
  // The blanks around the words are gone in what `write` gets below.
  await page.getByLabelText("When to use").fill(" When asked ");

  // After a refusal the editor stays open, and the next click writes again.
  skills.write.mockResolvedValueOnce(refused);
  await button("Create Skill").click();
  await expect.element(page.getByText("skill already exists")).toBeVisible();

  // Written but not found again: only the second half is tried anew.
  skills.configure.mockResolvedValueOnce({ fresh: false, snapshot, error: "disk gone" });
  await button("Create Skill").click();
  await expect.element(page.getByText("disk gone")).toBeVisible();
  // The skill is already written under this identifier, so it can't be changed any more.
  await expect.element(page.getByLabelText("Skill identifier")).toHaveAttribute("readonly");
  await button("Create Skill").click();
  await expect.element(page.getByText("Skill created")).toBeVisible();
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
  // Four clicks, two writes: the brackets stopped the first click, and the last one needed
  // `configure` only.
  expect(skills.write).toHaveBeenCalledTimes(2);
  expect(skills.write).toHaveBeenLastCalledWith("grid", {
    description: "When asked",
    displayName: "",
    shortDescription: "",
    instructions: "```bash\nls\n```\n\nThen stop",
  });
  // The turn has its `completedAt` already, so a later event can't end it a second time.
  agent({ type: "agent_settled" });
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
});

test("a skill that the mouse's back button took away is there again as it was written, and Escape asks first", async () => {
  ask("/skill-creator");
  agent({ type: "agent_end" });
  await page.getByLabelText("When to use").fill("At night");
  // The draft lives in a store outside the component, by canvas, so a new watcher for "c" finds it
  // with the changed words.
  await shown.unmount();
  await show();
  await expect.element(page.getByLabelText("When to use")).toHaveValue("At night");
  await userEvent.keyboard("{Escape}");
  // That store isn't reset between tests, so each test has to close its editor, or the draft would
  // show up in the next one.
  await button("Discard").click();
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
});

test("a conversation that is shown again offers nothing", async () => {
  ask("/skill-creator");
  agent({ type: "agent_end" });
  await expect.element(page.getByRole("dialog")).toBeVisible();
  await button("Cancel").click();
  const { transcript } = useConversationStore.getState();
  // Emptied first, so that the finished turn comes back with no former turn of the same id.
  // `followSkillDrafts` needs to see one turn go from open to completed.
  useConversationStore.setState(NEW_CONVERSATION);
  useConversationStore.setState({ transcript, activity: "agent.pi.completed" });
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument();
});
