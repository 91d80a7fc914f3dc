import { AlertDialog } from "radix-ui";
import type { ReactNode } from "react";
import { create } from "zustand";
import { translate, useTranslation } from "../i18n/runtime.ts";
import { Button, buttonClass } from "./button.tsx";
import { cn } from "./cn.ts";
import { DIALOG_FRAME, DIALOG_OVERLAY } from "./dialog.tsx";
import { FocusMemory, useFocusReturn } from "./focus-return.tsx";
import { Z_LAYERS } from "./layers.ts";
import { selectOwnTexts } from "./select-all.ts";

export interface Question {
  title: ReactNode;
  description?: ReactNode;
  /** Names what happens: "Delete", not "OK". */
  confirmText: string;
  cancelText?: string;
  /** Draws the confirming button as one that destroys something. */
  danger?: boolean;
}
interface AskedQuestion extends Question {
  id: number;
  answer: (confirmed: boolean) => void;
}

const useQuestions = create<{ asked: readonly AskedQuestion[] }>(() => ({ asked: [] }));
let lastId = 0;

/** Asks the user a yes-or-no question; resolves with false when it is closed in any other way. */
export const confirm = (question: Question): Promise<boolean> =>
  new Promise((answer) => {
    lastId += 1;
    const next = { ...question, id: lastId, answer };
    useQuestions.setState(({ asked }) => ({ asked: [...asked, next] }));
  });

/** For Escape, which is pressed by mistake: true when what was written may go. */
export const confirmDiscard = (description?: string): Promise<boolean> =>
  confirm({
    title: translate("canvas.editors.discardTitle"),
    description,
    confirmText: translate("canvas.editors.discard"),
    danger: true,
  });

function settle({ id, answer }: AskedQuestion, confirmed: boolean) {
  useQuestions.setState(({ asked }) => ({ asked: asked.filter((question) => question.id !== id) }));
  answer(confirmed);
}

/** Where questions appear, one after the other; the root of the page has one. */
export function Questions() {
  const { t } = useTranslation();
  const question = useQuestions((state) => state.asked[0]);
  const { openedFrom, giveFocusBack } = useFocusReturn();
  if (!question) return null;
  return (
    <AlertDialog.Root key={question.id} open onOpenChange={(open) => !open && settle(question, false)}>
      <AlertDialog.Portal>
        <AlertDialog.Overlay
          className={DIALOG_OVERLAY}
          style={{ zIndex: Z_LAYERS.dialog }}
          // A press beside the question leaves its keys alone: Enter did nothing any more.
          onMouseDown={(event) => event.preventDefault()}
        />
        <AlertDialog.Content
          data-slot="confirm-dialog"
          data-canvas-no-zoom
          className={cn(DIALOG_FRAME, "gap-2 p-5 sm:max-w-[420px]")}
          style={{ zIndex: Z_LAYERS.dialog }}
          onCloseAutoFocus={giveFocusBack}
          onKeyDown={selectOwnTexts}
          {...(!question.description && { "aria-describedby": undefined })}
        >
          <FocusMemory openedFrom={openedFrom} />
          <AlertDialog.Title className="break-words font-semibold text-[15px] leading-6">
            {question.title}
          </AlertDialog.Title>
          {question.description && (
            <AlertDialog.Description asChild>
              <div className="break-words text-muted-foreground text-sm leading-relaxed">{question.description}</div>
            </AlertDialog.Description>
          )}
          <div className="mt-3 flex justify-end gap-2">
            <AlertDialog.Cancel className={buttonClass("outline")}>
              {question.cancelText ?? t("common.cancel")}
            </AlertDialog.Cancel>
            <Button variant={question.danger ? "destructive" : "default"} onClick={() => settle(question, true)}>
              {question.confirmText}
            </Button>
          </div>
        </AlertDialog.Content>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  );
}
