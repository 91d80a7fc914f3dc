/*
 * Opens one script node as a layer over the window. useStudioOf gathers the script, its entities,
 * the selected shot and the step into one Studio value, which ScriptStudio hands down by context
 * to the header and to the component of the open step. Changes run the other way: the actions
 * write to the board, and the changed node comes back in through the props. Only the selected shot
 * and the open step are state of this component.
 */
import { ArrowLeft, X } from "lucide-react";
import { useEffect, useMemo, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { useShallow } from "zustand/react/shallow";
import { useCanvas } from "../../canvas/open/canvas-context.ts";
import { canvasHost } from "../../canvas/open/canvas-host.ts";
import type { EditorProps } from "../../canvas/open/features.ts";
import { createDefaultScript } from "../../lib/script/record.ts";
import { scriptOf, withScript } from "../../project/model/script-node.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import { Button } from "../../ui/controls/button.tsx";
import type { UndoDirection } from "../../ui/controls/editable/editable.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { AssetsStep } from "../assets/assets-step.tsx";
import { ComposeStep } from "../compose/compose-step.tsx";
import { ShotsStep } from "../shots/shots-step.tsx";
import { type Studio, StudioContext, type StudioStep } from "../studio-context.ts";
import { ScriptSettings } from "./script-settings.tsx";
import { StepBar } from "./step-bar.tsx";
import { useAgentQuestions } from "./use-agent-questions.ts";

/**
 * The keys are the values of StudioStep. A further step needs an entry here and one in the list of
 * StepBar.
 */
const STEPS = { 1: ShotsStep, 2: AssetsStep, 3: ComposeStep } as const;

/** Below dialogs and menus, above the agent's panel. */
const LAYER = 80;

function useStudioOf({ node, onClose }: EditorProps): Studio {
  const { board, canvasId, history } = useCanvas();
  const nodeId = node.id;
  const script = scriptOf(node) ?? createDefaultScript();
  const { shots } = script.output;
  const [shotId, selectShot] = useState(shots[0]?.shotId);
  // Read once, at mounting: the studio opens at the step stored in the script, but at step 1 as
  // long as there are no shots, whatever is stored.
  const [step, setStep] = useState<StudioStep>(shots.length > 0 ? (script.template?.lastStep ?? 1) : 1);
  // The filter makes a new array at each call. The shallow comparison hands back the former one
  // while its members are the same, which prevents needless renders and keeps the memo at the end
  // of this hook valid.
  const entities = useScriptEntityStore(
    useShallow((state) => state.entities.filter(({ id }) => script.entityIds.includes(id))),
  );
  // Holds the newest onClose, so that the actions can call it without having it as a dependency.
  // Otherwise a new callback from the parent would replace all of them.
  const close = useRef(onClose);
  close.current = onClose;

  const actions = useMemo(() => {
    // The key for typing gets the node's id in front, and updateShot adds the shot's id before
    // that. Typing under the key "title" in shot s2 of node n1 thus arrives as "n1:s2:title",
    // distinct from the same field of another shot. Without a key it stays undefined.
    const update: Studio["update"] = (change, typedInto) =>
      board.edit(({ nodes }) => ({ nodes: withScript(nodes, nodeId, change) }), {
        typedInto: typedInto && `${nodeId}:${typedInto}`,
      });
    return {
      host: canvasHost(canvasId),
      nodeId,
      selectShot,
      // Shows the step at once and also stores it in the script for the next opening. If it is
      // stored already, the same script object is returned unchanged.
      openStep(next: StudioStep) {
        setStep(next);
        // Where the user looked last is no step of undo.
        board.settle(({ nodes }) => ({
          nodes: withScript(nodes, nodeId, (now) =>
            now.template?.lastStep === next ? now : { ...now, template: { ...now.template, lastStep: next } },
          ),
        }));
      },
      update,
      updateShot: ((id, patch, typedInto) =>
        update(
          (now) => ({
            ...now,
            output: {
              ...now.output,
              shots: now.output.shots.map((shot) => (shot.shotId === id ? { ...shot, ...patch } : shot)),
            },
          }),
          typedInto && `${id}:${typedInto}`,
        )) satisfies Studio["updateShot"],
      undo: (direction: UndoDirection) => history[direction](),
      close: () => close.current(),
    };
    // Whoever draws many shots goes by these: they stay the same while the script changes.
  }, [board, canvasId, history, nodeId]);

  // Looked up anew at each render, so it follows edits of the shot. It is undefined when there are
  // no shots or the selected one has been removed.
  const shot = shots.find((one) => one.shotId === shotId);
  return useMemo(() => ({ ...actions, script, entities, shot, step }), [actions, script, entities, shot, step]);
}

/** A script with everything that is made from it, over the whole window. */
export default function ScriptStudio(props: EditorProps) {
  const { t } = useTranslation();
  const studio = useStudioOf(props);
  useAgentQuestions();
  // Each step is a different component type, so changing the step unmounts the former one and
  // drops its local state.
  const Step = STEPS[studio.step];
  const back = t("canvas.scriptStudio.backToCanvas");
  const layer = useRef<HTMLElement>(null);
  // What lies below isn't seen: the keys begin here, and Tab doesn't lead to the buttons there.
  useEffect(() => {
    // Runs once, at mounting. The section hangs on document.body through the portal, outside the
    // parent of main, and so is not made inert with it. The cleanup has to lift the attribute, or
    // the canvas would stay unusable after closing.
    layer.current?.focus();
    const below = document.querySelector("main")?.parentElement;
    below?.toggleAttribute("inert", true);
    return () => below?.removeAttribute("inert");
  }, []);
  return createPortal(
    <StudioContext value={studio}>
      <section
        ref={layer}
        tabIndex={-1}
        aria-label={props.node.title || t("canvas.scriptNode.title")}
        className="fixed inset-0 flex flex-col overflow-hidden bg-background text-foreground text-sm outline-none"
        style={{ zIndex: LAYER }}
      >
        <header className="mx-auto flex h-14 w-full max-w-[1800px] shrink-0 items-center gap-3 px-5">
          <div className="flex min-w-0 flex-1 items-center gap-2">
            <Button variant="ghost" onClick={studio.close}>
              <ArrowLeft aria-hidden />
              {back}
            </Button>
            <h1 className="truncate font-semibold">{props.node.title || t("canvas.scriptNode.title")}</h1>
          </div>
          <StepBar />
          <div className="flex flex-1 items-center justify-end gap-1">
            <ScriptSettings />
            <IconButton icon={X} label={back} size="lg" onClick={studio.close} />
          </div>
        </header>
        <div className="min-h-0 flex-1 overflow-y-auto">
          <div className="mx-auto flex min-h-full w-full max-w-[1800px] flex-col px-5 pt-2 pb-5">
            <Step />
          </div>
        </div>
      </section>
    </StudioContext>,
    document.body,
  );
}
