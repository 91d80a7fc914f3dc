import { create } from "zustand";
import type { EditorPicture } from "../viewport/editor-picture.ts";
import { NO_STROKES, type Strokes } from "./strokes.ts";

/** By node and picture, so that what is half done when the mouse's "back" takes the editor away waits for its user. */
const useTexts = create<Readonly<Record<string, string>>>(() => ({}));
const useStrokes = create<Readonly<Record<string, Strokes>>>(() => ({}));

/** The words and strokes of a local edit, until it is sent or given up. */
export function useMaskDraft(nodeId: string, { key: pictureKey, size }: EditorPicture) {
  const key = `${nodeId} ${pictureKey}`;
  const text = useTexts(({ [key]: kept = "" }) => kept);
  // Until the picture is loaded its size is only what the record says.
  const painted = `${key} ${size?.width} ${size?.height}`;
  const strokes = useStrokes(({ [painted]: kept = NO_STROKES }) => kept);
  const setText = (now: string) => useTexts.setState({ [key]: now });
  const changeStrokes = (update: (now: Strokes) => Strokes) =>
    useStrokes.setState(({ [painted]: now = NO_STROKES }) => ({ [painted]: update(now) }));
  const forget = () => {
    setText("");
    changeStrokes(() => NO_STROKES);
  };
  return { text, strokes, setText, changeStrokes, forget };
}
