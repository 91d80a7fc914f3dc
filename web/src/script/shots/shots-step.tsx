/*
 * Shows the shots as a list beside the inspector of the selected one, or an invitation to add the
 * first. Script, selection and the means to change them come from the studio context, and through
 * it the list and the inspector stay in step. The list keeps the focus itself and moves the
 * selection with the arrow keys. A shot added with the button is selected at once, and its
 * description gets the focus as soon as the inspector shows it.
 */
import { Clapperboard, Plus } from "lucide-react";
import { type KeyboardEvent, useCallback, useEffect, useId, useMemo, useRef } from "react";
import { useNodeRecords } from "../../canvas/script/use-canvas-nodes.ts";
import { randomId } from "../../lib/ids.ts";
import { findStoryboardNode, storyboardNodeIds } from "../../lib/script/shot-nodes.ts";
import { Button } from "../../ui/controls/button.tsx";
import { EmptyState } from "../../ui/controls/empty-state.tsx";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { AgentButton } from "../shell/agent-button.tsx";
import { useStudio } from "../studio-context.ts";
import { addShot } from "./edit-shots.ts";
import { ShotInspector } from "./shot-inspector.tsx";
import { ShotRow } from "./shot-row.tsx";

/** What went wrong while the shots were written. They can be edited all the same. */
function FailureNotice() {
  const { t } = useTranslation();
  const { status, errorMessage } = useStudio().script.output;
  // Both layouts of the step include this notice, and it draws nothing unless the status is
  // "error".
  if (status !== "error") return null;
  const retry = <AgentButton size="sm">{t("canvas.scriptStudio.errorBannerRetry")}</AgentButton>;
  // An empty message falls back to the general error text. The message is cut to one line, so the
  // title holds it in full.
  return (
    <InlineNotice kind="error" action={retry}>
      <span className="line-clamp-1" title={errorMessage}>
        {errorMessage || t("canvas.scriptNode.statusError")}
      </span>
    </InlineNotice>
  );
}

/** The shots in their order. */
function ShotList() {
  const { t } = useTranslation();
  const { script, entities, shot: selected, selectShot, update } = useStudio();
  const { shots, status } = script.output;
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  // Asks for the storyboard nodes of all shots in one call, since a hook can't be called in a loop
  // over the rows.
  const frames = useNodeRecords(shots.flatMap(({ shotId }) => storyboardNodeIds(script.output, shotId)));
  const names = useMemo(() => new Map(entities.map((entity) => [entity.id, entity.name])), [entities]);
  // Stays the same function until the entities change, which the memoised rows depend on.
  const nameOf = useCallback((entityId: string) => names.get(entityId), [names]);
  // Puts the shot behind the given one and leaves the selection where it is. An id that isn't
  // found puts it at the end.
  const insert = useCallback((after: string) => update(addShot(`shot_${randomId(8)}`, after)), [update]);
  const rowOf = (shotId: string) => `${id}-${shotId}`;

  const row = selected && rowOf(selected.shotId);
  // Depends on the row's id, so editing the selected shot doesn't scroll. With "nearest" a row
  // already in view stays put.
  useEffect(() => {
    if (row) document.getElementById(row)?.scrollIntoView({ block: "nearest" });
  }, [row]);
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // Arrow keys pressed on a button inside a row are left alone.
    if (!step || event.target !== list.current) return;
    event.preventDefault();
    // Numbers start at 1 and indexes at 0, so no has to follow the order of the array. From shot
    // 3, down reads index 3, the fourth shot, and up reads index 1. Beyond either end there is no
    // shot and the selection stays. With nothing selected, both keys take the first shot.
    const next = shots[selected ? selected.no - 1 + step : 0];
    if (next) selectShot(next.shotId);
  };
  // Placeholders for shots still to be written: 12 planned and 5 there give 7. More shots than
  // planned, or no plan, give 0.
  const coming = status === "generating" ? Math.max(0, (script.template?.shotCount ?? 0) - shots.length) : 0;
  // A row is selected by identity, so the selected shot must be the very object that stands in the
  // shots array.
  return (
    <div
      ref={list}
      role="listbox"
      tabIndex={0}
      aria-label={t("canvas.scriptStudio.navLabel")}
      aria-activedescendant={row}
      className={`grid content-start gap-0.5 rounded-2xl border border-border bg-card p-1.5 ${FOCUS_RING}`}
      onKeyDown={onKeyDown}
    >
      {shots.map((shot) => (
        <ShotRow
          key={shot.shotId}
          id={rowOf(shot.shotId)}
          shot={shot}
          isSelected={shot === selected}
          frame={findStoryboardNode(script.output, shot.shotId, (nodeId) => frames.get(nodeId))}
          nameOf={nameOf}
          onSelect={selectShot}
          onInsert={insert}
        />
      ))}
      {Array.from({ length: coming }, (_, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they are all alike
        <div key={index} className="h-13 animate-pulse rounded-xl bg-item-hover" />
      ))}
    </div>
  );
}

/** What happens in the film, shot by shot. */
export function ShotsStep() {
  const { t } = useTranslation();
  const { script, shot, update, selectShot } = useStudio();
  const { shots, status } = script.output;
  const inspector = useRef<HTMLDivElement>(null);
  // The id of the shot just added with the button, or empty when none waits for the focus. A ref
  // is enough, as it changes nothing on screen.
  const added = useRef("");
  const add = () => {
    const shotId = `shot_${randomId(8)}`;
    // Noted before the selection changes, because the effect below compares the shown shot with
    // it.
    added.current = shotId;
    update(addShot(shotId));
    selectShot(shotId);
  };
  const shownId = shot?.shotId;
  // A new shot can be written at once.
  useEffect(() => {
    if (!shownId || shownId !== added.current) return;
    // Cleared so that returning to this shot later doesn't move the focus again.
    added.current = "";
    // Finds an element with an explicit textbox role. Plain inputs have that role without the
    // attribute and aren't matched.
    inspector.current?.querySelector<HTMLElement>("[role=textbox]")?.focus();
  }, [shownId]);
  const button = (
    <Button onClick={add}>
      <Plus aria-hidden />
      {t("canvas.scriptStudio.addShot")}
    </Button>
  );
  // While shots are being generated the list is shown even without any, to hold the placeholders.
  if (shots.length === 0 && status !== "generating") {
    return (
      <div className="flex flex-1 flex-col gap-4">
        <FailureNotice />
        <EmptyState
          icon={Clapperboard}
          title={t("canvas.scriptStudio.emptyShotsTitle")}
          description={t("canvas.scriptStudio.emptyShots")}
          action={<div className="mt-2">{button}</div>}
          className="flex-1"
        />
      </div>
    );
  }
  // A shot without a duration counts as 0, so 5, 0 and 4 give 9.
  const duration = shots.reduce((sum, one) => sum + one.duration, 0);
  return (
    <div className="grid gap-4">
      <div className="flex items-center justify-between gap-3">
        <p className="text-muted-foreground text-[13px] tabular-nums">
          {t("canvas.scriptStudio.shotsSummary", { count: shots.length, duration })}
        </p>
        {button}
      </div>
      {status === "generating" && <InlineNotice>{t("canvas.scriptStudio.orchestratingStatus")}</InlineNotice>}
      <FailureNotice />
      <div className="grid items-start gap-4 lg:grid-cols-[minmax(0,1fr)_minmax(400px,480px)]">
        <ShotList />
        <div ref={inspector} className="lg:sticky lg:top-0">
          {shot && <ShotInspector shot={shot} />}
        </div>
      </div>
    </div>
  );
}
