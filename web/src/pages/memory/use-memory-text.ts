import { useEffect, useMemo, useState } from "react";
import { MEMORY_CHANGED } from "../../lib/desktop/agent-memory.ts";
import {
  addedBelow,
  keepUnfinished,
  readUnfinished,
  type Unfinished,
  withNewer,
} from "../../lib/storage/unfinished.ts";
import type { Project } from "../../types/canvas.ts";
import { notify } from "../../ui/controls/notify.tsx";

/** `saved` is the text as it was last read or written. */
interface MemoryText extends Unfinished {
  /** The agent has put another text in its place meanwhile. It stands there too, until the user has chosen. */
  holdsBoth?: boolean;
}

function withNewerMemory(text: Unfinished, now: string): MemoryText {
  const edited = withNewer(text, now);
  const isReplaced = addedBelow(text.saved, now) === undefined;
  return { saved: now, edited, holdsBoth: isReplaced && edited !== text.edited && edited !== now };
}

const failed = (failure: unknown) => ({ ok: false as const, error: String(failure) });

/** Nothing on the web site, and before a project has its folder. */
function memoryFile(isProject: boolean, path = "") {
  const bridge = window.lumavane?.agentMemory;
  if (!bridge || (isProject && !path)) return undefined;
  return {
    read: () => (isProject ? bridge.readProject(path) : bridge.readUser()).catch(failed),
    write: (text: string, before?: string) =>
      (isProject ? bridge.writeProject(path, text, before) : bridge.writeUser(text, before)).catch(failed),
  };
}

/**
 * A memory of the agent as the user edits it, his own or a project's: `text` is undefined until it is read, and stays so
 * when it can't be.
 */
export function useMemoryText(project?: Pick<Project, "id" | "workspacePath">) {
  const [isProject, path] = [project !== undefined, project?.workspacePath];
  const file = useMemo(() => memoryFile(isProject, path), [isProject, path]);
  const [text, setText] = useState<MemoryText>();
  const [isUnreadable, setIsUnreadable] = useState(false);
  const [attempt, setAttempt] = useState(0);
  const form = `memory ${project?.id ?? ""}`;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads again.
  useEffect(() => {
    let isWanted = true;
    setText(undefined);
    setIsUnreadable(false);
    void file?.read().then((reply) => {
      if (!isWanted) return;
      if (!reply.ok) return setIsUnreadable(true);
      const { content: saved } = reply;
      setText(withNewerMemory(readUnfinished(form).memory ?? { saved, edited: saved }, saved));
    });
    return () => {
      isWanted = false;
    };
  }, [file, attempt]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a text is kept for the form that it was read for.
  useEffect(() => {
    if (text) keepUnfinished(form, text.edited === text.saved ? {} : { memory: text });
  }, [text]);

  /** What the user has typed meanwhile stays, as a change of what he saw. */
  async function write(content: string, seen = content, before?: string): Promise<"saved" | "refused" | "changed"> {
    const outcome = await file?.write(content, before);
    if (outcome?.ok) {
      setText((now) => (now && now !== text ? { ...now, saved: seen } : { saved: content, edited: content }));
      return "saved";
    }
    if (outcome?.error === MEMORY_CHANGED) return save();
    if (outcome) notify("error", outcome.error);
    return "refused";
  }

  /** What the agent has noted meanwhile is kept too. Where it has written another text, nothing is saved yet. */
  async function save(): Promise<"saved" | "refused" | "changed"> {
    const reply = await file?.read();
    if (!text || !reply?.ok) {
      if (reply && !reply.ok) notify("error", reply.error);
      return "refused";
    }
    const next = withNewerMemory(text, reply.content);
    if (!next.holdsBoth) return write(next.edited, text.edited, reply.content);
    setText((now) => now && withNewerMemory(now, reply.content));
    return "changed";
  }

  return {
    hasFile: !!file,
    isUnreadable,
    text,
    isDirty: !!text && text.edited !== text.saved,
    retry: () => setAttempt(attempt + 1),
    edit: (edited: string) => setText((now) => now && { saved: now.saved, edited }),
    discard: () => setText((now) => now && { saved: now.saved, edited: now.saved }),
    save,
    clear: () => write(""),
  };
}
