import { lazy, Suspense, useEffect } from "react";
import { create } from "zustand";
import type { SkillDocument } from "../../lib/skills/skill-file.ts";
import { followSkillDrafts } from "./follow-drafts.ts";

const SkillEditor = lazy(async () => ({ default: (await import("./skill-editor.tsx")).SkillEditor }));

/** By canvas, so that a skill that is looked through waits there when the mouse's "back" takes its editor away. */
const useDrafts = create<Readonly<Record<string, SkillDocument | undefined>>>(() => ({}));

/** Offers to save the skill that the skill creator has written. */
export function SkillCreatorWatcher({ canvasId }: { canvasId: string }) {
  const draft = useDrafts((drafts) => drafts[canvasId]);
  useEffect(() => {
    const offer = async (texts: readonly string[]) => {
      const { findSkill } = await import("./find-skill.ts");
      const found = texts.toReversed().map(findSkill).find(Boolean);
      if (found) useDrafts.setState({ [canvasId]: found });
    };
    return followSkillDrafts((texts) => void offer(texts));
  }, [canvasId]);
  if (!draft) return null;
  const change = (now?: SkillDocument) => useDrafts.setState({ [canvasId]: now });
  return (
    <Suspense>
      <SkillEditor draft={draft} onChange={change} onClose={() => change()} />
    </Suspense>
  );
}
