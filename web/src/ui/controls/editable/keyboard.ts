type Key = Pick<KeyboardEvent, "key" | "shiftKey" | "ctrlKey" | "metaKey" | "isComposing" | "keyCode">;

/** What browsers report as the code of every key that an input method takes. */
const TAKEN_BY_IME = 229;

/** Whether the key belongs to the input method, as the Enter does that confirms a Chinese word. */
export const isImeComposing = ({ isComposing, keyCode }: Pick<Key, "isComposing" | "keyCode">): boolean =>
  isComposing || keyCode === TAKEN_BY_IME;

export const isSubmitEnter = (event: Key): boolean =>
  event.key === "Enter" && !event.shiftKey && !event.ctrlKey && !event.metaKey && !isImeComposing(event);
