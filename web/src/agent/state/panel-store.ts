import { create } from "zustand";
import { DEFAULT_AGENT_APPROVAL_MODE } from "../../lib/agent/session.ts";
import type { AgentApprovalMode, AgentAttachmentKind } from "../../lib/desktop/agent.ts";

// The page loads this file at once: whoever hands the agent a prompt, or opens its panel, needs no more than this.

/** A file on its way to the agent. It is stored with its project when the prompt is sent. */
export interface PromptAttachment {
  id: string;
  name: string;
  kind: AgentAttachmentKind;
  mimeType: string;
  file: Blob;
}

/** A prompt for the agent of a canvas, with its files. */
export interface HandedPrompt {
  text: string;
  attachments: readonly PromptAttachment[];
  /** Sent as soon as the canvas is shown; otherwise it waits there for the composer. */
  send: boolean;
}

const WIDTH_KEY = "canvas-agent-panel-width";
const storedWidth = () => Number(globalThis.localStorage?.getItem(WIDTH_KEY)) || 440;
export const PANEL_WIDTH = { min: 360, max: 760 };

export interface AgentPanelState {
  open: boolean;
  /** In pixels. */
  width: number;
  /** By the ids of their canvases. */
  handed: Readonly<Record<string, HandedPrompt>>;
  /** Goes along with every prompt. */
  approvalMode: AgentApprovalMode;
  setOpen(open: boolean): void;
  resize(width: number): void;
  /** Keeps the width for the next start. */
  keepWidth(): void;
  /** Opens the panel and has a prompt sent there. */
  submitPrompt(canvasId: string, text: string, attachments?: readonly PromptAttachment[]): void;
  /** Leaves a prompt for the composer of a canvas, behind what waits there already. */
  draftPrompt(canvasId: string, text: string, attachments?: readonly PromptAttachment[]): void;
  /** The prompt that waits for this canvas, to be sent or to be written on. It is given out once. */
  takeHanded(canvasId: string, send: boolean): HandedPrompt | undefined;
}

export const useAgentPanelStore = create<AgentPanelState>()((set, get) => ({
  open: true,
  width: storedWidth(),
  handed: {},
  approvalMode: DEFAULT_AGENT_APPROVAL_MODE,
  setOpen: (open) => set({ open }),
  resize: (width) => set({ width: Math.min(PANEL_WIDTH.max, Math.max(PANEL_WIDTH.min, width)) }),
  keepWidth: () => localStorage.setItem(WIDTH_KEY, String(get().width)),
  submitPrompt(canvasId, text, attachments = []) {
    set(({ handed }) => ({ open: true, handed: { ...handed, [canvasId]: { text, attachments, send: true } } }));
  },
  draftPrompt(canvasId, text, attachments = []) {
    set(({ handed: { [canvasId]: waiting, ...handed } }) => {
      const draft = {
        text: [waiting?.text, text].filter(Boolean).join("\n"),
        attachments: [...(waiting?.attachments ?? []), ...attachments],
        send: false,
      };
      return { handed: { ...handed, [canvasId]: draft } };
    });
  },
  takeHanded(canvasId, send) {
    const { [canvasId]: prompt, ...handed } = get().handed;
    if (prompt?.send !== send) return undefined;
    set({ handed });
    return prompt;
  },
}));
