import { followPointer } from "../../open/gestures/follow-pointer.ts";
import { type PictureViewStore, wheelFactor } from "./view.ts";

/** What types its own letters, and undoes them. */
const TEXT_FIELDS = "input,textarea,select,[contenteditable]:not([contenteditable=false])";
const isTextField = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(TEXT_FIELDS) !== null;

/** Whether a key is for the editor: the settings can open over it, and have keys of their own. */
export function isForEditor({ target }: KeyboardEvent): boolean {
  const open = document.querySelectorAll(":is([role=dialog],[role=alertdialog])[data-state=open]");
  return [...open].at(-1)?.matches("[data-editor]") === true && !isTextField(target);
}

const take = (event: Event) => {
  event.preventDefault();
  event.stopPropagation();
};

/** Moves the picture with the pointer until it is released; `data-moving` tells so. */
export function movePicture(element: HTMLElement, view: PictureViewStore, press: PointerEvent): void {
  const { x, y } = view.get();
  const end = () => element.removeAttribute("data-moving");
  element.setAttribute("data-moving", "");
  followPointer(press, { move: ({ dx, dy }) => view.moveTo({ x: x + dx, y: y + dy }), end, cancel: end });
}

/**
 * The wheel zooms where the pointer is; the middle button, or the left one while Space is held, moves the picture
 * before any part of the editor hears of the press. `data-grab` tells that Space is held.
 */
export function listenToHand(element: HTMLElement, view: PictureViewStore): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  let isSpaceHeld = false;
  const hold = (held: boolean) => {
    isSpaceHeld = held;
    element.toggleAttribute("data-grab", held);
  };

  element.addEventListener(
    "wheel",
    (event) => {
      take(event);
      const { left, top } = element.getBoundingClientRect();
      view.zoomBy(wheelFactor(event), { x: event.clientX - left, y: event.clientY - top });
    },
    { signal, passive: false },
  );
  element.addEventListener(
    "pointerdown",
    (event) => {
      // Whoever cancels the press on the picture would leave the focus, and with it all keys, in a text field.
      element.focus({ preventScroll: true });
      if (event.button !== 1 && !(event.button === 0 && isSpaceHeld)) return;
      take(event);
      movePicture(element, view, event);
    },
    { signal, capture: true },
  );
  element.addEventListener("auxclick", (event) => event.button === 1 && take(event), { signal, capture: true });
  addEventListener(
    "keydown",
    (event) => {
      if (event.code !== "Space" || !isForEditor(event)) return;
      take(event);
      if (event.repeat) return;
      // A button that has the focus would be pressed when the key is let go.
      element.focus({ preventScroll: true });
      hold(true);
    },
    { signal, capture: true },
  );
  addEventListener(
    "keyup",
    (event) => {
      if (event.code !== "Space" || !isSpaceHeld) return;
      take(event);
      hold(false);
    },
    { signal, capture: true },
  );
  addEventListener("blur", () => hold(false), { signal });
  return () => listening.abort();
}
