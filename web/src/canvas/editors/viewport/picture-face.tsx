import { useState } from "react";
import { MissingFile } from "../../nodes/bodies/canvas-image.tsx";
import type { EditorPicture } from "./editor-picture.ts";

const WHOLE = "absolute inset-0 size-full object-contain";

/** The whole picture in its box; the copy until the picture itself can be drawn. */
export function PictureFace({ picture }: { picture: EditorPicture }) {
  const { url, copy, isMissing, onLoad, onError } = picture;
  const [sharp, setSharp] = useState("");
  if (isMissing) return <MissingFile />;
  return (
    <>
      {copy && sharp !== url && <img src={copy} alt="" draggable={false} className={WHOLE} />}
      {url && (
        <img
          src={url}
          alt=""
          draggable={false}
          decoding="async"
          className={WHOLE}
          onError={onError}
          onLoad={({ currentTarget: image }) => {
            onLoad({ width: image.naturalWidth, height: image.naturalHeight });
            const show = () => setSharp(url);
            image.decode().then(show, show);
          }}
        />
      )}
    </>
  );
}
