import { useState } from "react";
import { MissingFile } from "../../nodes/bodies/canvas-image.tsx";
import { coarserCopy } from "../../open/view/image-copies.ts";
import { useCopy } from "../../open/view/use-copy.ts";
import type { EditorPicture } from "./editor-picture.ts";
import "./viewport.css";

const WHOLE = "absolute inset-0 size-full object-contain";
const LARGEST_COPY = 4096;
/** Smaller pictures are shown as they are. */
const SMALL = 2048;

/** The edge of the copy that is as fine as the screen: a photograph itself would cost a moment with each zoom. */
export function faceEdge(shownEdge: number, { width, height }: EditorPicture["size"] & object): number | null {
  const natural = Math.max(width, height);
  const edge = 2 ** Math.ceil(Math.log2(Math.max(SMALL / 2, shownEdge * devicePixelRatio)));
  return natural > SMALL && edge <= LARGEST_COPY && edge < natural ? edge : null;
}

const NO_SIZE = { width: 0, height: 0 };

/** The whole picture in its box, whose longer edge has that many pixels; what there is already until it is drawn. */
export function PictureFace({ picture, edge }: { picture: EditorPicture; edge: number }) {
  const { url, size, isMissing } = picture;
  const shown = useCopy(url, size ?? NO_SIZE, size && url ? faceEdge(edge, size) : null);
  const [sharp, setSharp] = useState("");
  if (isMissing) return <MissingFile />;
  const before = coarserCopy(url, LARGEST_COPY);
  return (
    <>
      {before && sharp !== shown && <img src={before} alt="" draggable={false} className={WHOLE} />}
      {shown && (
        <img
          src={shown}
          alt=""
          draggable={false}
          decoding="async"
          className={WHOLE}
          onLoad={({ currentTarget: image }) => {
            const show = () => setSharp(shown);
            image.decode().then(show, show);
          }}
        />
      )}
    </>
  );
}
