/*
 * Draws the card of a script node. The script is read from the node's metadata and its entities
 * from the shared store; a summary of both gives the counts, the progress and the few shots to
 * show as frames. The storyboard images are looked up among the canvas's nodes, and a shot without
 * a ready one gets a numbered placeholder. The script's status then decides between an empty hint,
 * an error text and the frames, and the zoom decides whether small print is drawn.
 */
import { Clapperboard, LoaderCircle } from "lucide-react";
import type { ReactNode } from "react";
import { useShallow } from "zustand/react/shallow";
import { readScriptRecord } from "../../lib/script/read-record.ts";
import { findStoryboardNode, storyboardImageStateOf, storyboardNodeIds } from "../../lib/script/shot-nodes.ts";
import type { NodeContext } from "../../project/model/node-context.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { ScriptOutput, ScriptShot } from "../../types/script.ts";
import { cn } from "../../ui/controls/cn.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { Cover } from "../surface/cover.tsx";
import { pictureOf } from "./medium-of.ts";
import { type ScriptSummary, summarizeScript } from "./script-summary.ts";
import { useNodeRecords } from "./use-canvas-nodes.ts";

/** From this width on there is room for a fourth frame. */
const WIDE = 280;
/** Below this zoom, small print is no more than dust. */
const READABLE = 0.75;

/**
 * Gives 7 as "07" and 12 as "12"; a number of three digits stays whole.
 */
const padded = (no: number) => String(no).padStart(2, "0");

/**
 * A failure or a running generation is told before the shots are looked at, so a script that has
 * shots from earlier doesn't appear ready meanwhile.
 */
function Status({ status, shotCount }: Pick<ScriptOutput, "status"> & { shotCount: number }) {
  const { t } = useTranslation();
  const line = (mark: ReactNode, text: string) => (
    <span className="flex shrink-0 items-center gap-1.5 text-(--node-muted) text-xs">
      {mark}
      {text}
    </span>
  );
  const dot = (colour: string) => <span className={cn("size-1.5 rounded-full", colour)} />;
  if (status === "error") return line(dot("bg-danger"), t("canvas.scriptNode.statusError"));
  if (status === "generating") {
    return line(<LoaderCircle className="size-3 animate-spin" aria-hidden />, t("canvas.scriptNode.statusGenerating"));
  }
  // Without shots this is false, which React draws as nothing: an idle, empty script has no
  // status.
  return shotCount > 0 && line(dot("bg-success"), t("canvas.scriptNode.statusReady"));
}

/**
 * One shot in the row: its storyboard image, or a dashed box with the shot's number and size.
 */
function Frame({ shot: { no, shotSize }, node }: { shot: ScriptShot; node: CanvasNode | undefined }) {
  // Used twice: when there is no ready image, and as the fallback handed to the cover.
  const empty = (
    <span className="flex size-full flex-col items-center justify-center rounded-lg border border-(--node-stroke) border-dashed text-(--node-muted)">
      <span className="font-medium text-sm">{padded(no)}</span>
      {shotSize && <span className="max-w-full truncate px-1 text-[10px]">{shotSize}</span>}
    </span>
  );
  // A node alone isn't enough, since its image may still be on the way or have failed.
  const isReady = storyboardImageStateOf(node) === "ready";
  return (
    <span className="h-full min-w-0 flex-1 overflow-hidden rounded-lg">
      {node && isReady ? <Cover medium={pictureOf(node.metadata)} fallback={empty} /> : empty}
    </span>
  );
}

function Frames({ output, summary }: { output: ScriptOutput; summary: ScriptSummary }) {
  const { frames, more } = summary;
  // A shot can have more than one candidate node, so the ids of all of them are gathered for the
  // shown shots; findStoryboardNode then picks one for each shot.
  const nodes = useNodeRecords(frames.flatMap(({ shotId }) => storyboardNodeIds(output, shotId)));
  // Pulsing boxes for shots still being written, at least one and at most two: with no frames yet
  // 4 is cut to 2, with three frames there is 1, and with four the lower bound still gives 1.
  // Outside generation there are none.
  const coming = output.status === "generating" ? Math.min(2, Math.max(1, 4 - frames.length)) : 0;
  return (
    <div aria-hidden className="flex min-h-0 flex-1 items-stretch gap-1.5">
      {frames.map((shot) => (
        <Frame key={shot.shotId} shot={shot} node={findStoryboardNode(output, shot.shotId, (id) => nodes.get(id))} />
      ))}
      {Array.from({ length: coming }, (_, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they are all alike
        <span key={index} className="flex-1 animate-pulse rounded-lg bg-(--node-stroke)/50" />
      ))}
      {more > 0 && <span className="self-center px-1 text-(--node-muted) text-xs">+{more}</span>}
    </div>
  );
}

/**
 * A bar for a share between 0 and 1, where 0.426 becomes 43%. The figure beside it is left out on
 * failure, without shots, or when the share isn't known.
 */
function Progress({ progress, shotCount, isFailed }: { progress?: number; shotCount: number; isFailed: boolean }) {
  // An unknown progress fills the whole bar, which then pulses instead of claiming a value.
  const percent = `${Math.round((progress ?? 1) * 100)}%`;
  return (
    <div className="flex items-center gap-2 text-(--node-muted) text-[11px]">
      <span className="h-1 flex-1 overflow-hidden rounded-full bg-(--node-stroke)">
        <span
          className={cn("block h-full rounded-full bg-(--node-text)", progress === undefined && "animate-pulse")}
          style={{ width: percent }}
        />
      </span>
      {progress !== undefined && !isFailed && shotCount > 0 && percent}
    </div>
  );
}

/** What a script shows on the canvas: how far it has come, and its first frames. */
export function ScriptCard({ ctx }: { ctx: NodeContext }) {
  const { t } = useTranslation();
  const { title, width, metadata } = ctx.node;
  // The record is read from the metadata on each render; the card holds no copy that could grow
  // stale.
  const script = readScriptRecord(metadata.script);
  const { status, errorMessage } = script.output;
  // The filter builds a new array each time it runs. The shallow comparison keeps the former one
  // while it holds the same entities; without it, each run would look like a change.
  const entities = useScriptEntityStore(
    useShallow((state) => state.entities.filter(({ id }) => script.entityIds.includes(id))),
  );
  // A card 280 wide shows up to four frames, one of 279 up to three. The number is passed in
  // because the summary also tells how many shots are left over for the "+" mark.
  const summary = summarizeScript(script, entities, width >= WIDE ? 4 : 3);
  const { shotCount, seconds, assetsReady: ready, assetsTotal, confirmed: done } = summary;
  const [isWriting, isFailed] = [status === "generating", status === "error"];
  // At exactly 0.75 the small print is still drawn. Below it, the line of counts and the hint at
  // the bottom go, while title, shot count, frames and progress stay.
  const isReadable = ctx.scale >= READABLE;

  // The empty hint needs all three: no shots, no generation, no failure. A script that has just
  // begun writing thus shows 0 shots and pulsing boxes, and one that failed before its first shot
  // shows the error. The length in seconds is left out while shots are still being written and
  // after a failure.
  return (
    <div className="flex size-full flex-col gap-2.5 overflow-hidden p-4 text-(--node-text) text-sm tabular-nums">
      <div className="flex items-center gap-2">
        <Clapperboard className="size-4 shrink-0 text-(--node-muted)" aria-hidden />
        <span className="min-w-0 flex-1 truncate font-medium">{title || t("canvas.scriptNode.title")}</span>
        <Status status={status} shotCount={shotCount} />
      </div>
      {shotCount === 0 && !isWriting && !isFailed ? (
        <div className="flex flex-1 flex-col items-center justify-center gap-1.5 text-center">
          <Clapperboard className="mb-1 size-9 text-(--node-placeholder)" strokeWidth={1.25} aria-hidden />
          <span className="font-medium">{t("canvas.scriptNode.emptyTitle")}</span>
          <span className="text-(--node-muted) text-xs">{t("canvas.scriptNode.emptyHint")}</span>
        </div>
      ) : (
        <>
          <div className="flex items-baseline gap-1.5 text-(--node-muted) text-xs">
            <strong className="font-semibold text-(--node-text) text-xl leading-6">{shotCount}</strong>
            {t(isWriting ? "canvas.scriptNode.unitShotsWritten" : "canvas.scriptNode.unitShots", { count: shotCount })}
            {!isWriting && !isFailed && (
              <>
                <span className="mx-1 h-3 w-px self-center bg-(--node-stroke)" />
                <strong className="font-semibold text-(--node-text) text-xl leading-6">{seconds}</strong>
                {t("canvas.scriptNode.unitSeconds")}
              </>
            )}
          </div>
          {isFailed ? (
            <p className="line-clamp-2 flex-1 break-words text-danger text-xs leading-relaxed">{errorMessage}</p>
          ) : (
            <>
              {isReadable && (
                <div className="flex gap-3 text-(--node-muted) text-xs">
                  <span>{t("canvas.scriptNode.assetsMeta", { ready, total: assetsTotal })}</span>
                  <span>{t("canvas.scriptNode.promptsMeta", { done, total: shotCount })}</span>
                </div>
              )}
              <Frames output={script.output} summary={summary} />
            </>
          )}
          <Progress progress={summary.progress} shotCount={shotCount} isFailed={isFailed} />
          {isReadable && (
            <p className="text-(--node-placeholder) text-[11px]">
              {t(isFailed ? "canvas.scriptNode.errorHint" : "canvas.scriptNode.openHint")}
            </p>
          )}
        </>
      )}
    </div>
  );
}
