export class SilenceError extends Error {
  override name = "SilenceError";
}

/** Ends what it watches once nothing has moved for so long. */
export function watchSilence(limitMs: number) {
  const controller = new AbortController();
  const expire = () => controller.abort(new SilenceError(`Nothing moved for ${limitMs} ms`));
  const timer = setTimeout(expire, limitMs);
  return {
    signal: controller.signal,
    moved: (): void => void timer.refresh(),
    clear: (): void => clearTimeout(timer),
  };
}
