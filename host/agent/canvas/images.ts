/*
 * Asks the page over a message port for a picture of a canvas and turns the reply into a checked
 * result. If the reply names a project file, its bytes are read in first, then the fields are
 * checked one by one. An answer, an abort, a closed port and an exception compete to settle one
 * promise, and failures arrive as results with ok false.
 */
import { fieldsOf, isFilledText, isOptional, isSize, isText } from "#lib/agent/plain.ts";
import { AGENT, type CanvasImageReadResult, type CanvasImageRequest } from "#lib/desktop/agent.ts";
import { readInput } from "../../assets/project-channels.ts";
import { readProjectFile } from "../../assets/project-store.ts";
import { messageOf } from "../../channels.ts";
import type { HostContext } from "../../context.ts";

const failed = (error: string): CanvasImageReadResult => ({ ok: false, error });

/** Asks the page for a picture of a canvas, which it has in a form that models can read. Never fails. */
export function requestCanvasImage(
  { windows }: Pick<HostContext, "windows">,
  request: CanvasImageRequest,
  signal?: AbortSignal,
): Promise<CanvasImageReadResult> {
  const window = windows.getMainWindow();
  if (!window) return Promise.resolve(failed("当前没有可读取画布图片的窗口"));
  const stopped = failed("画布图片读取已停止");
  if (signal?.aborted) return Promise.resolve(stopped);
  return new Promise((resolve) => {
    const stop = () => end(stopped);
    const end = (result: CanvasImageReadResult) => {
      signal?.removeEventListener("abort", stop);
      // The first word counts.
      resolve(result);
      // The port is still undefined when opening it threw. Should closing it set off onClose, the
      // promise is already settled.
      port?.close();
    };
    signal?.addEventListener("abort", stop);
    // Reading a named file takes time, and the port may close meanwhile. Without this flag that
    // close would win over the answer.
    let isAnswered = false;
    let port: ReturnType<typeof window.page.pushWithPort> | undefined;
    try {
      port = window.page.pushWithPort(AGENT.canvasImage.channel, request);
      port.onMessage((answer) => {
        isAnswered = true;
        withFile(answer).then(
          (whole) => end(readAnswer(whole) ?? failed("renderer 返回了非法画布图片数据")),
          (failure) => end(failed(messageOf(failure))),
        );
      });
      port.onClose(() => isAnswered || end(failed("画布图片读取通道已关闭")));
    } catch (failure) {
      end(failed(`无法请求画布图片：${messageOf(failure)}`));
    }
  });
}

/** An answer may name a file of a project instead of bringing its bytes through the page. */
async function withFile(answer: unknown): Promise<unknown> {
  // An answer without a file goes on unchanged, malformed or not, for readAnswer to judge.
  const { ok, image } = fieldsOf(answer) ?? {};
  const { file, ...described } = fieldsOf(image) ?? {};
  if (!file) return answer;
  const bytes = await readProjectFile(readInput(file));
  // The size is that of the bytes just read, whatever the page said.
  return { ok, image: { ...described, bytes, sizeBytes: bytes.length } };
}

/**
 * Undefined means malformed, which includes a refusal with a blank error.
 */
function readAnswer(raw: unknown): CanvasImageReadResult | undefined {
  const { ok, error, image } = fieldsOf(raw) ?? {};
  if (ok === false) return isText(error) && error.trim() ? { ok, error } : undefined;
  const { nodeId, imageId, title, bytes, mimeType, width, height, sizeBytes, transformed, oversized } =
    fieldsOf(image) ?? {};
  // Number.isFinite converts nothing, so the string "12" is refused, while 0 passes.
  const isLength = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0;
  if (ok !== true || !isFilledText(nodeId) || !isText(title) || !isOptional(imageId, isText)) return undefined;
  if (!(bytes instanceof Uint8Array) || !isText(mimeType) || !/^image\//.test(mimeType)) return undefined;
  if (!isLength(width) || !isLength(height) || !isSize(sizeBytes)) return undefined;
  const named = { nodeId, ...(isText(imageId) && { imageId }), title };
  // Anything but a real true counts as false, a missing flag too.
  const state = { transformed: transformed === true, oversized: oversized === true };
  return { ok, image: { ...named, bytes, mimeType, width, height, sizeBytes, ...state } };
}
