/*
 * Gives a canvas a short title by asking a model, with a title cut from the prompt or the first
 * file's name to fall back on. The canvas is looked up before and after the request, since it may
 * be renamed or deleted meanwhile.
 */
import { useProjectStore } from "../../project/store/project-store.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { truncateTitle } from "../../ui/shared/format.ts";
import { requestAgentText } from "../model-source/request-text.ts";

/**
 * Canvases with a request under way; a second prompt on one of them asks for no other title.
 */
const naming = new Set<string>();

const LABEL = /^\s*(?:画布标题|标题|title)\s*[:：]/i;
const BEFORE = /^[\s「『"'“”*·•-]+/;
const AFTER = /[\s」』"'“”*。．.,，、;；:：-]+$/;

/** The title alone, out of what a model answers when it is asked for one. */
export function cleanGeneratedTitle(answer: string): string | null {
  const said = answer.replace(/<think>[\s\S]*?<\/think>/gi, "");
  const line = said.split(/\r?\n/).find((one) => one.trim()) ?? "";
  // The label goes first, as it hides the quotes behind it: "标题：「夜车」。" becomes "「夜车」。" and then
  // "夜车".
  const title = line.replace(LABEL, "").replace(BEFORE, "").replace(AFTER, "").replace(/\s+/g, " ");
  if (!title) return null;
  return title.length > 30 ? `${title.slice(0, 30)}…` : title;
}

async function askForTitle(prompt: string): Promise<string | null> {
  const content = [
    "为下面的创作请求起一个画布标题。",
    "要求：使用与请求相同的语言；不超过 12 个字；直接输出标题本身，不要引号、句号、前缀或任何解释。",
    `创作请求：${prompt}`,
  ].join("\n");
  return cleanGeneratedTitle(await requestAgentText([{ role: "user", content }]));
}

/** Names a canvas after the first prompt sent on it. A name that the user gave it stays. */
export async function nameCanvas(
  canvasId: string,
  prompt: string,
  firstFile = "",
  ask: (prompt: string) => Promise<string | null> = askForTitle,
): Promise<void> {
  const fallback = truncateTitle(prompt, firstFile);
  // Reads the store anew at each call. The fallback counts as unnamed, so a better title may still
  // replace it.
  const unnamed = () => {
    const found = useProjectStore.getState().findCanvas(canvasId);
    return found && ["", translate("canvas.canvas.untitled"), fallback].includes(found.canvas.title) ? found : null;
  };
  if (!unnamed() || naming.has(canvasId)) return;
  naming.add(canvasId);
  // A blank prompt asks nothing, and a failed request counts as no answer.
  const title = (prompt.trim() && (await ask(prompt.trim()).catch(() => null))) || fallback;
  naming.delete(canvasId);
  const found = unnamed();
  if (found && title && title !== found.canvas.title) {
    useProjectStore.getState().renameCanvas(found.project.id, canvasId, title);
  }
}
