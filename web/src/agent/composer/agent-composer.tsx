import { ArrowUp, Square, Zap } from "lucide-react";
import { type DragEvent, type ReactNode, type Ref, useImperativeHandle, useRef } from "react";
import type { AgentApprovalMode } from "../../lib/desktop/agent.ts";
import { cn } from "../../ui/controls/cn.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { PromptAttachment } from "../state/panel-store.ts";
import { ApprovalModeSelector } from "./approval-mode-selector.tsx";
import { AttachmentButton } from "./attachment-button.tsx";
import { AttachmentTiles } from "./attachment-tiles.tsx";
import {
  type ComposerCommand,
  type ComposerMentions,
  ComposerText,
  type ComposerTextHandle,
} from "./composer-text.tsx";

export type AgentComposerHandle = Pick<ComposerTextHandle, "focus" | "replace">;

export interface AgentComposerProps {
  prompt: string;
  onPromptChange: (prompt: string) => void;
  attachments?: readonly PromptAttachment[];
  /** Takes chosen, pasted and dropped files; without it there is no way to add any. */
  onAddFiles?: (files: File[]) => void;
  onRemoveAttachment?: (id: string) => void;
  onSubmit: () => void;
  /** Stops what was sent, in the place of sending. */
  onStop?: () => void;
  /** A prompt is being sent or worked on. */
  sending?: boolean;
  disabled?: boolean;
  /** Why nothing can be sent here; the prompt can be written all the same. */
  blocked?: string;
  /** With more room for the text, where the composer is what the page is for. */
  roomy?: boolean;
  placeholder: string;
  mentions?: ComposerMentions;
  commands?: readonly ComposerCommand[];
  approvalMode?: AgentApprovalMode;
  onApprovalModeChange?: (mode: AgentApprovalMode) => void;
  /** The user turns to the text. */
  onFocus?: () => void;
  /** Where the lists of nodes and commands open. */
  menuPlacement?: "topLeft" | "bottomLeft";
  /** More controls, at the end of the tool row. */
  children?: ReactNode;
  ref?: Ref<AgentComposerHandle>;
}

/** The message box of the agent: a prompt with files, nodes of the canvas and commands. Its owner keeps the value. */
export function AgentComposer({
  prompt,
  onPromptChange,
  attachments = [],
  onAddFiles,
  onRemoveAttachment,
  onSubmit,
  onStop,
  sending = false,
  disabled = false,
  blocked,
  roomy = false,
  placeholder,
  mentions,
  commands,
  approvalMode,
  onApprovalModeChange,
  onFocus,
  menuPlacement = "topLeft",
  children,
  ref,
}: AgentComposerProps) {
  const { t } = useTranslation();
  const frame = useRef<HTMLDivElement>(null);
  const text = useRef<ComposerTextHandle>(null);
  useImperativeHandle(ref, () => ({
    focus: () => {
      if (!disabled) text.current?.focus();
    },
    replace: (next) => text.current?.replace(next),
  }));
  const isLocked = disabled || sending;
  const canSend = !isLocked && !blocked && (prompt.trim() !== "" || attachments.length > 0);
  const dropsFiles = ({ dataTransfer }: DragEvent) => !isLocked && onAddFiles && dataTransfer.types.includes("Files");
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: files can also be chosen and pasted.
    <div
      ref={frame}
      data-slot="agent-composer"
      className={cn(
        "@container rounded-2xl border border-input bg-card p-1.5 transition-colors",
        !isLocked && "focus-within:border-ring",
      )}
      onDragOver={(event) => dropsFiles(event) && event.preventDefault()}
      onDrop={(event) => {
        if (!dropsFiles(event)) return;
        event.preventDefault();
        onAddFiles?.([...event.dataTransfer.files]);
      }}
    >
      {attachments.length > 0 && <AttachmentTiles attachments={attachments} onRemove={onRemoveAttachment} />}
      <ComposerText
        ref={text}
        value={prompt}
        placeholder={placeholder}
        disabled={isLocked}
        onChange={onPromptChange}
        onSubmit={() => canSend && onSubmit()}
        onFocus={onFocus}
        onAddFiles={onAddFiles}
        mentions={mentions}
        commands={commands}
        frame={frame}
        menuPlacement={menuPlacement}
        roomy={roomy}
      />
      <div className="flex items-center gap-0.5 pt-1 text-muted-foreground">
        {commands && commands.length > 0 && (
          <IconButton
            icon={Zap}
            size="lg"
            label={t("agent.composer.skills.select")}
            disabled={isLocked}
            onClick={() => text.current?.showCommands()}
          />
        )}
        {onAddFiles && <AttachmentButton onAddFiles={onAddFiles} disabled={isLocked} />}
        {approvalMode && onApprovalModeChange && (
          <ApprovalModeSelector mode={approvalMode} onChange={onApprovalModeChange} />
        )}
        {children}
        <span className="flex-1" />
        {blocked && <span className="px-1.5 text-xs">{blocked}</span>}
        {sending && onStop ? (
          <IconButton
            icon={Square}
            size="lg"
            variant="solid"
            label={t("agent.composer.stop")}
            onClick={({ detail }) => {
              // The second press of a double click was meant for the button that was here before.
              if (detail === 2) return;
              text.current?.focus();
              onStop();
            }}
            className="rounded-full [&>svg]:size-3 [&>svg]:fill-current"
          />
        ) : (
          <IconButton
            icon={ArrowUp}
            size="lg"
            variant="solid"
            label={t("agent.composer.send")}
            loading={sending}
            disabled={!canSend}
            onClick={() => {
              // The button goes while the agent works, and the focus with it.
              text.current?.focus();
              onSubmit();
            }}
            className="rounded-full"
          />
        )}
      </div>
    </div>
  );
}
