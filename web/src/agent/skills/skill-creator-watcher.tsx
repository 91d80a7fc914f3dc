import { lazy, Suspense, useEffect, useState } from "react";
import type { SkillDocument } from "../../lib/skills/skill-file.ts";
import { followSkillDrafts } from "./follow-drafts.ts";

const SkillEditor = lazy(async () => ({ default: (await import("./skill-editor.tsx")).SkillEditor }));

/** Offers to save the skill that the skill creator has written. */
export function SkillCreatorWatcher() {
  const [draft, setDraft] = useState<SkillDocument>();
  useEffect(() => {
    const offer = async (texts: readonly string[]) => {
      const { findSkill } = await import("./find-skill.ts");
      const found = texts.toReversed().map(findSkill).find(Boolean);
      if (found) setDraft(found);
    };
    return followSkillDrafts((texts) => void offer(texts));
  }, []);
  if (!draft) return null;
  return (
    <Suspense>
      <SkillEditor draft={draft} onClose={() => setDraft(undefined)} />
    </Suspense>
  );
}
