import { useEffect, useMemo, useState } from "react";
import type { Outcome } from "../../lib/desktop/agent.ts";
import { keepUnfinished, readUnfinished } from "../../lib/storage/unfinished.ts";
import { notify } from "../../ui/controls/notify.tsx";

export type MemoryScope = "user" | "project";
interface MemoryText {
  /** As it was last read or written. */
  saved: string;
  edited: string;
  /** Written before, as the editor went away unasked. As long as nobody touches it, it is kept without a question. */
  isRestored?: boolean;
}

/** What was being written comes back. Where the agent has replaced the text that it changes, it stands below the new one. */
function restore(content: string, { saved = content, edited = content }: Record<string, string>): MemoryText {
  if (content.startsWith(saved)) return { saved, edited, isRestored: true };
  return { saved: content, edited: `${content.trimEnd()}\n${edited}`.trimStart(), isRestored: true };
}

const failed = (failure: unknown) => ({ ok: false as const, error: String(failure) });

/** Nothing on the web site, and before a project has its folder. */
function memoryFile(scope: MemoryScope, workspacePath: string | undefined) {
  const bridge = window.lumavane?.agentMemory;
  if (!bridge || (scope === "project" && !workspacePath)) return undefined;
  const path = workspacePath ?? "";
  return {
    read: () => (scope === "user" ? bridge.readUser() : bridge.readProject(path)).catch(failed),
    write: (text: string) =>
      (scope === "user" ? bridge.writeUser(text) : bridge.writeProject(path, text)).catch(failed),
  };
}

/** A memory of the agent as the user edits it: `text` is undefined until it is read, and stays so when it can't be. */
export function useMemoryText(scope: MemoryScope, workspacePath: string | undefined) {
  const file = useMemo(() => memoryFile(scope, workspacePath), [scope, workspacePath]);
  const [text, setText] = useState<MemoryText>();
  const [isUnreadable, setIsUnreadable] = useState(false);
  const [attempt, setAttempt] = useState(0);
  const form = `memory ${workspacePath ?? ""}`;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads again.
  useEffect(() => {
    let isWanted = true;
    setText(undefined);
    setIsUnreadable(false);
    void file?.read().then((reply) => {
      if (!isWanted) return;
      if (reply.ok) setText(restore(reply.content, readUnfinished(form)));
      else setIsUnreadable(true);
    });
    return () => {
      isWanted = false;
    };
  }, [file, attempt]);

  /** What the user has typed meanwhile stays, as a change of `saved`. */
  async function write(content: string, saved = content): Promise<boolean> {
    const outcome: Outcome | undefined = await file?.write(content);
    if (!outcome?.ok) {
      if (outcome) notify("error", outcome.error);
      return false;
    }
    setText((now) => (now && now !== text ? { ...now, saved } : { saved: content, edited: content }));
    keepUnfinished(form);
    return true;
  }

  return {
    hasFile: !!file,
    isUnreadable,
    text,
    isDirty: !!text && text.edited !== text.saved,
    retry: () => setAttempt(attempt + 1),
    edit(edited: string) {
      setText((now) => now && { saved: now.saved, edited });
      keepUnfinished(form, text && text.saved !== edited ? { saved: text.saved, edited } : undefined);
    },
    discard() {
      setText((now) => now && { ...now, edited: now.saved });
      keepUnfinished(form);
    },

    async save(): Promise<boolean> {
      if (!text) return false;
      // The agent may have noted something since it was read.
      const now = await file?.read();
      const added = now?.ok && now.content.startsWith(text.saved) ? now.content.slice(text.saved.length) : "";
      if (!added.trim()) return write(text.edited);
      const edited = text.edited.trim();
      return write(edited ? `${edited}\n${added.trimStart()}` : added.trimStart(), edited);
    },
    clear: () => write(""),
  };
}
