/*
 * Keeps at most one picture reader and answers the host's requests with it. A missing reader or
 * one that fails becomes a refusal with its reason, and the port is closed in either case.
 */
import type { CanvasImageReader, CanvasImageRequest } from "#lib/desktop/agent.ts";
import type { BridgePort } from "./transport/types.ts";

/** Holds the reader that was put in last. The function given back takes out that one only. */
export function createCanvasImageReaderSlot() {
  // Each `install` makes an object of its own, so the same function put in twice is still told
  // apart.
  let current: { read: CanvasImageReader } | null = null;
  return {
    install(reader: CanvasImageReader): () => void {
      const installed = { read: reader };
      current = installed;
      return () => {
        if (current === installed) current = null;
      };
    },
    async answer(request: CanvasImageRequest, port: BridgePort): Promise<void> {
      const fail = (error: string) => port.postMessage({ ok: false, error });
      try {
        if (current) port.postMessage(await current.read(request));
        else fail("当前画布没有可用的图片读取器");
      } catch (failure) {
        fail(failure instanceof Error ? failure.message : String(failure));
      } finally {
        port.close();
      }
    },
  };
}
