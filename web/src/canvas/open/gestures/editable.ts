const KEEPS_KEYS =
  "input,textarea,select,[contenteditable]:not([contenteditable=false]),[data-canvas-no-zoom],[data-canvas-shortcuts-ignore],[role=dialog],[role=alertdialog],[role=menu],[role=listbox]:not([data-canvas-shortcuts])";
/**
 * Nothing beneath it is the user's target. A button that is switched off while it has the focus leaves that to the body,
 * and a paste goes to the text that was selected last, wherever the focus is.
 */
const OPEN_DIALOG = ":is([data-slot=dialog-content],[data-slot=confirm-dialog])[data-state=open]";

/**
 * Whether keys and pastes belong to the element that has the focus, not to the canvas. A player isn't among them: it
 * takes the focus with every press on its node, and has no use for the keys that delete, copy or undo.
 */
export const isEditableTarget = (target: EventTarget | null): boolean =>
  target instanceof Element && (target.closest(KEEPS_KEYS) !== null || document.querySelector(OPEN_DIALOG) !== null);
