import type { CanvasTool } from "../board.ts";
import { OWN_INPUT } from "./press.ts";

const CONTROLS =
  "input,textarea,select,button,a[href],summary,video,audio,[contenteditable]:not([contenteditable=false]),[role]:not([role=application]):not([role=presentation]),[tabindex]:not([tabindex='-1'])";

export interface HeldKeys {
  space(): boolean;
  /** The other tool while Space or Ctrl is held. */
  effectiveTool(tool: CanvasTool, event?: { ctrlKey: boolean }): CanvasTool;
  listen(onChange: () => void): () => void;
}

export function createHeldKeys(): HeldKeys {
  let space = false;
  let ctrl = false;
  /** A button of a bar that the pointer pressed has kept the focus, and every Space would press it again. */
  let pressed: Element | null = null;
  /** Space belongs to whatever control has the focus; on the bare canvas it swaps the tool. */
  const isSpaceFree = (target: EventTarget | null) =>
    !(target instanceof Element && target.closest(CONTROLS)) || target === pressed;

  return {
    space: () => space,
    effectiveTool(tool, event) {
      if (!(space || (event ? event.ctrlKey : ctrl))) return tool;
      return tool === "pan" ? "select" : "pan";
    },
    listen(onChange) {
      const listening = new AbortController();
      const { signal } = listening;
      const set = (nextSpace: boolean, nextCtrl: boolean) => {
        if (nextSpace === space && nextCtrl === ctrl) return;
        [space, ctrl] = [nextSpace, nextCtrl];
        onChange();
      };
      addEventListener(
        "click",
        ({ detail, target }) => {
          if (detail > 0 && target instanceof Element && !target.closest(OWN_INPUT)) pressed = target.closest("button");
        },
        { signal, capture: true },
      );
      addEventListener(
        "keydown",
        (event) => {
          if (event.key === "Control") set(space, true);
          // Whoever comes to a button by keys presses it by them; a dialog that closes only gives the focus back.
          if (event.key === "Tab") pressed = null;
          if (event.code !== "Space" || !isSpaceFree(event.target)) return;
          event.preventDefault();
          set(true, ctrl);
        },
        { signal },
      );
      addEventListener(
        "keyup",
        (event) => {
          if (event.key === "Control") set(space, false);
          if (event.code === "Space") set(false, ctrl);
        },
        { signal },
      );
      addEventListener("blur", () => set(false, false), { signal });
      return () => listening.abort();
    },
  };
}
