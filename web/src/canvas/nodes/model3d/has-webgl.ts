let answer: boolean | undefined;

/** Machines without a graphics card have none. Asked once: each answer takes a context, and there are few. */
export function hasWebgl(): boolean {
  answer ??= new OffscreenCanvas(1, 1).getContext("webgl2") !== null;
  return answer;
}
