import { finishedCopy, smallCopy } from "../nodes/image-copies.ts";
import type { CanvasDocument } from "../page/canvas-document.ts";
import type { Camera } from "./camera.ts";
import type { FrameLayer } from "./frame-layer.ts";

/** More pictures at once would cost more to draw than a frame has time for: then they keep their plain colour. */
const MOST_PICTURES = 300;
/** The smallest copy that whole frames use: most of them are there already. */
const EDGE = 256;
const REST = 200;

/**
 * Gives the simple faces of pictures a small copy, whenever the camera rests. Only media that this session has read
 * already take part: looking at a whole board must not read all its files.
 */
export function showFarPictures(
  document: CanvasDocument,
  camera: Camera,
  frames: FrameLayer,
  isRead: (nodeId: string) => boolean,
): () => void {
  let timer = 0;
  const paint = ({ style }: HTMLElement, copy: string) => {
    style.background = `center / cover url("${copy}")`;
  };
  const look = () => {
    const pictures = [...frames.simple()].filter(([id]) => {
      const node = document.node(id);
      return node?.type === "image" && node.metadata.content && isRead(id);
    });
    if (pictures.length > MOST_PICTURES) {
      for (const [, element] of pictures) element.style.background = "";
      return;
    }
    for (const [id, element] of pictures) {
      const { content: url = "", naturalWidth: width, naturalHeight: height } = document.node(id)?.metadata ?? {};
      if (element.style.background || !width || !height) continue;
      const known = finishedCopy(url, EDGE);
      if (known) paint(element, known);
      else
        smallCopy(url, { width, height }, EDGE).then(
          (copy) => paint(element, copy),
          () => undefined,
        );
    }
  };
  const lookLater = () => {
    clearTimeout(timer);
    timer = Number(setTimeout(look, REST));
  };
  const stop = camera.subscribe(lookLater);
  lookLater();
  return () => {
    clearTimeout(timer);
    stop();
  };
}
