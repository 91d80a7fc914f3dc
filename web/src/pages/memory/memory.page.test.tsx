import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { cleanup, render } from "vitest-browser-react";
import { MEMORY_CHANGED } from "../../lib/desktop/agent-memory.ts";
import { Questions } from "../../ui/controls/confirm.tsx";
import { Notices } from "../../ui/controls/notify.tsx";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import "../../app/styles.css";
import { createProjectRecord } from "../../project/store/project-records.ts";
import { ProjectSettingsDialog } from "../projects/project-settings-dialog.tsx";
import { MemoryEditor } from "./memory-editor.tsx";

/** What lies in the two files; nothing where one can't be read. */
let kept: { user?: string; project?: string };
/** Holds writing up. */
let written: Promise<void> | undefined;
/**
 * The exact match keeps "Save" from also finding "Save & close".
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * Only undefined counts as unreadable. An empty string is a successful read of an empty memory.
 */
const read = (content?: string) =>
  content === undefined ? { ok: false, error: "EISDIR" } : { ok: true as const, content };

beforeEach(() => {
  kept = { user: "Likes blue", project: "A film" };
  vi.stubGlobal("lumavane", {
    agentMemory: {
      readUser: async () => read(kept.user),
      readProject: async () => read(kept.project),
      writeUser: async (user: string, before?: string) => {
        // Waits before comparing, so a test can hold a write open and type in the meantime. While
        // `written` is undefined this passes at once.
        await written;
        // The write only goes through if the file still holds what the editor last read. Clearing
        // passes no `before`, so it skips this comparison.
        if (before !== undefined && before !== kept.user) return { ok: false, error: MEMORY_CHANGED };
        if (user.includes("refused")) return { ok: false, error: "No room" };
        kept.user = user;
        return { ok: true };
      },
      writeProject: async (_: string, project: string) => {
        kept.project = project;
        return { ok: true };
      },
    },
  });
  // The tests find controls by their English labels, so this has to run before anything is
  // rendered.
  setUiLanguage("en-US");
});
afterEach(() => {
  vi.unstubAllGlobals();
  setUiLanguage("zh-CN");
});

/**
 * Questions and Notices are rendered beside the editor because the tests look for the confirmation
 * and the error messages on the page.
 */
async function openUserMemory() {
  await render(
    <>
      <MemoryEditor ref={null} />
      <Questions />
      <Notices />
    </>,
  );
  return page.getByRole("textbox", { name: "User memory" });
}

test("a memory that can't be read can't be written over either", async () => {
  kept = {};
  const box = await openUserMemory();
  await expect.element(page.getByText("Failed to load memory")).toBeVisible();
  await expect.element(box).toBeDisabled();
  await expect.element(button("Save")).toBeDisabled();
  await expect.element(button("Clear")).toBeDisabled();
  // The file becomes readable only now, so the value below can only come from a second read.
  kept.user = "Back";
  await button("Retry loading").click();
  await expect.element(box).toHaveValue("Back");
});

test("what the agent has noted meanwhile stays, and so does a refused text, or one that went away unsaved", async () => {
  await openUserMemory();
  const box = page.getByRole("textbox", { name: "User memory" });
  await expect.element(box).toHaveValue("Likes blue");
  await expect.element(button("Save")).toBeDisabled();
  await box.fill("Likes green");
  // Unmounts without saving. The draft has to come back from the store of unfinished texts, while
  // the file still says "Likes blue".
  await cleanup();
  await openUserMemory();
  await expect.element(box).toHaveValue("Likes green");
  // The agent has added a line below the text the user started from. The save merges the two: the
  // first line takes the user's wording and the added line stays.
  kept.user = "Likes blue\nLives in Rome\n";
  await button("Save").click();
  await expect.element(box).toHaveValue("Likes green\nLives in Rome\n");
  expect(kept.user).toBe("Likes green\nLives in Rome\n");
  await box.fill("Likes red");
  await cleanup();
  // Here the old text is gone altogether while the editor is closed. Reopening puts the draft
  // below the new text, so neither is lost.
  kept.user = "Moved to Oslo\n";
  await openUserMemory();
  await expect.element(box).toHaveValue("Moved to Oslo\nLikes red");
  await button("Save").click();
  await expect.poll(() => kept.user).toBe("Moved to Oslo\nLikes red");

  // The agent writes another text while the editor is open: first he sees both.
  await box.fill("Likes pink");
  kept.user = "Lives in Bergen\n";
  await button("Save").click();
  await expect.element(box).toHaveValue("Lives in Bergen\nLikes pink");
  await expect.element(page.getByText("This was changed elsewhere meanwhile.")).toBeVisible();
  expect(kept.user).toBe("Lives in Bergen\n");
  // The first Save only showed both texts and took the file's text as the new base. This one finds
  // the file unchanged since then and writes.
  await button("Save").click();
  await expect.poll(() => kept.user).toBe("Lives in Bergen\nLikes pink");

  let finish = () => {};
  // Keeps the next write pending until `finish` is called. The promise stays resolved afterwards,
  // so the later writes in this test don't wait.
  written = new Promise((resolve) => {
    finish = resolve;
  });
  await box.fill("Likes green trees");
  await button("Save").click();
  await box.fill("Likes green trees, too");
  finish();
  // The write stored "Likes green trees", but the box has moved on to "Likes green trees, too".
  // The longer text must stay and still count as unsaved.
  await expect.element(button("Save")).toBeEnabled();
  await expect.element(box).toHaveValue("Likes green trees, too");

  await box.fill("refused");
  await button("Save").click();
  await expect.element(page.getByText("No room")).toBeVisible();
  await expect.element(box).toHaveValue("refused");
  // One character over 2000 only brings a warning and can still be saved. One over 8000 blocks
  // saving.
  await box.fill("x".repeat(2001));
  await expect.element(page.getByText("never reaches the session")).toBeVisible();
  await expect.element(button("Save")).toBeEnabled();
  await box.fill("x".repeat(8001));
  await expect.element(button("Save")).toBeDisabled();

  await button("Clear").click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Clear" }).click();
  await expect.element(box).toHaveValue("");
  expect(kept.user).toBe("");
});

test("nothing takes unsaved text away unasked", async () => {
  const onClose = vi.fn();
  // A project without a workspace path has no memory file, so the path is needed for the editor to
  // have something to read.
  const project = { ...createProjectRecord("Film"), workspacePath: "/film" };
  await render(<ProjectSettingsDialog project={project} open onClose={onClose} />);
  await page.getByPlaceholder("Project name").fill("Short film");
  await page.getByRole("tab", { name: "Project memory" }).click();
  const box = page.getByRole("textbox", { name: "Project memory" });
  const question = page.getByRole("dialog", { name: "Unsaved changes" });
  await box.fill("A short film");

  // Escape must bring up the question instead of closing the dialog. Cancelling returns the text
  // and the focus to where they were.
  await userEvent.keyboard("{Escape}");
  await question.getByRole("button", { name: "Cancel" }).click();
  await expect.element(box).toHaveValue("A short film");
  await expect.element(box).toHaveFocus();
  expect(onClose).not.toHaveBeenCalled();

  await page.getByRole("tab", { name: "Appearance" }).click();
  await question.getByRole("button", { name: "Discard" }).click();
  // Discarding drops only the memory text. The project name typed on the other tab is still there.
  await expect.element(page.getByPlaceholder("Project name")).toHaveValue("Short film");
  await page.getByRole("tab", { name: "Project memory" }).click();
  await expect.element(box).toHaveValue("A film");

  await box.fill("A long film");
  await button("Close").click();
  await question.getByRole("button", { name: "Save & close" }).click();
  // Closing waits for the asynchronous write, hence the poll. By then the file must hold the new
  // text.
  await expect.poll(() => onClose.mock.calls.length).toBe(1);
  expect(kept.project).toBe("A long film");
});
