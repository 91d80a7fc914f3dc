/*
 * Draws the page of skills from the skills store and asks the store to scan when the page mounts.
 * Without the desktop bridge it shows only a hint under disabled buttons; with it a spinner stands
 * until the store is loaded, and then the diagnostics and the gallery. The filters, the opened
 * skill and the import dialog are state of this page, so its parts change them through callbacks.
 * Using a skill starts a prompt on a canvas and navigates there.
 */
import { FolderInput, Monitor, Plus, RefreshCw } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { useSkillsStore } from "../../agent/skills/skills-store.ts";
import { startPrompt } from "../../agent/state/start-prompt.ts";
import type { SkillListItem } from "../../lib/desktop/skills.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { Button } from "../../ui/controls/button.tsx";
import { EmptyState } from "../../ui/controls/empty-state.tsx";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { LoadingSpinner } from "../../ui/controls/loading-spinner.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { PageHeader } from "../projects/page-header.tsx";
import { NO_FILTERS } from "./filter-skills.ts";
import { SkillDetailDialog } from "./skill-detail-dialog.tsx";
import { SkillDiagnostics } from "./skill-diagnostics.tsx";
import { SkillGallery } from "./skill-gallery.tsx";
import { SkillImportDialog } from "./skill-import-dialog.tsx";
import { SourceSettings } from "./source-settings.tsx";

/** The skills that the agent can use, and the ways to get more of them. */
export function SkillsPage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { skills, errors, loading, loaded, scanSkills } = useSkillsStore();
  // Both a missing bridge object and a bridge without skills count as not here, because the
  // optional chain gives undefined for either.
  const isHere = window.lumavane?.skills !== undefined;
  // Canvases can't be added before the projects are read.
  const isReady = useProjectStore((state) => state.hydrated) && isHere;
  // Held here and not in the gallery, because a click in the diagnostics sets them too. That click
  // begins from NO_FILTERS, so a status chosen earlier can't hide the skill it searches for.
  const [filters, setFilters] = useState(NO_FILTERS);
  // The item as it was when it was clicked: a later scan replaces the store's list but not what
  // the dialog was given.
  const [opened, setOpened] = useState<SkillListItem>();
  const [isImporting, setIsImporting] = useState(false);
  // Here `void` drops the promise, since React takes what an effect returns for its cleanup. The
  // refresh button calls the same method with true.
  useEffect(() => void scanSkills(), [scanSkills]);

  // A ref and not state, because it changes at once: the second click of a double click may run
  // before any new render.
  const isLeaving = useRef(false);
  /** On a canvas of its own, whose agent gets the command at once. A second click finds this page still here. */
  const callSkill = (name: string) => {
    // For the skill "film" the prompt is "/film". When startPrompt gives no place, nothing is
    // marked and the user can press again.
    const place = isLeaving.current ? null : startPrompt(`/${name}`);
    if (!place) return;
    // Marked only once there is a place to go to, and not reset here: the next mount of the page
    // starts with a ref of its own.
    isLeaving.current = true;
    void navigate(`/canvas/${place.projectId}/${place.canvasId}`);
  };

  return (
    <div className="mx-auto flex min-h-full max-w-280 flex-col gap-8 px-8 py-10">
      <PageHeader
        title={t("skills.title")}
        description={t("skills.subtitle")}
        actions={
          <>
            <IconButton
              icon={FolderInput}
              size="lg"
              label={t("skills.list.import")}
              disabled={!isHere}
              onClick={() => setIsImporting(true)}
            />
            <IconButton
              icon={RefreshCw}
              size="lg"
              label={t("skills.list.refresh")}
              loading={loading}
              disabled={!isHere}
              onClick={() => void scanSkills(true)}
            />
            <SourceSettings disabled={!isHere} />
            <Button disabled={!isReady} onClick={() => callSkill("skill-creator")}>
              <Plus aria-hidden />
              {t("agent.skillManager.createSkill")}
            </Button>
          </>
        }
      />
      {!isHere && (
        <EmptyState
          icon={Monitor}
          title={t("skills.desktopOnly.title")}
          description={t("skills.desktopOnly.hint")}
          className="flex-1"
        />
      )}
      {isHere && !loaded && (
        <div role="status" className="flex flex-1 items-center justify-center gap-2 text-muted-foreground text-sm">
          <LoadingSpinner />
          {t("agent.skills.loading")}
        </div>
      )}
      {isHere && loaded && (
        <>
          {errors.length > 0 && (
            <SkillDiagnostics
              texts={errors}
              skills={skills}
              onFind={(search) => setFilters({ ...NO_FILTERS, search })}
            />
          )}
          <SkillGallery
            skills={skills}
            filters={filters}
            onFilter={setFilters}
            onOpen={setOpened}
            onImport={() => setIsImporting(true)}
          />
        </>
      )}
      {opened && (
        <SkillDetailDialog skill={opened} onClose={() => setOpened(undefined)} onUse={() => callSkill(opened.name)} />
      )}
      {isImporting && <SkillImportDialog onClose={() => setIsImporting(false)} />}
    </div>
  );
}
