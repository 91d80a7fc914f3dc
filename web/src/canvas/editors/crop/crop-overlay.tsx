import { type CSSProperties, type PointerEvent, useRef } from "react";
import type { Point, Size } from "../../../types/canvas.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import type { CropRect } from "../../images/contract.ts";
import { cropBox } from "../../images/pixels.ts";
import { followPointer } from "../../open/gestures/follow-pointer.ts";
import { CROP_HANDLES, type CropHandle } from "./crop-rect.ts";
import "./crop.css";

const percent = (part: number, whole: number) => `${(part / whole) * 100}%`;

interface CropOverlayProps {
  rect: CropRect;
  picture: Size;
  /** Pulled by a handle, or moved as a whole; `from` is where it was at the press. */
  onDrag(from: CropRect, by: Point, handle?: CropHandle): void;
  /** The user gave the drag up. */
  onCancel(from: CropRect): void;
}

/** The frame of the crop on the picture. It lies on whole pixels: what is in it is what will be cut out. */
export function CropOverlay({ rect, picture, onDrag, onCancel }: CropOverlayProps) {
  const { t } = useTranslation();
  const stage = useRef<HTMLDivElement>(null);
  const { x, y, width, height } = cropBox(rect, picture);
  const sides = {
    "--left": percent(x, picture.width),
    "--right": percent(x + width, picture.width),
    "--top": percent(y, picture.height),
    "--bottom": percent(y + height, picture.height),
  } as CSSProperties;

  const drag = (event: PointerEvent, handle?: CropHandle) => {
    const shown = stage.current?.getBoundingClientRect();
    if (event.button !== 0 || !shown) return;
    event.preventDefault();
    event.stopPropagation();
    // From whole pixels: between them, the side that stays would jump to and fro.
    const from = {
      x: x / picture.width,
      y: y / picture.height,
      width: width / picture.width,
      height: height / picture.height,
    };
    followPointer(event.nativeEvent, {
      move: ({ dx, dy }) => onDrag(from, { x: dx / shown.width, y: dy / shown.height }, handle),
      end() {},
      cancel: () => onCancel(rect),
    });
  };
  return (
    <div ref={stage} className="crop-overlay" style={sides}>
      <div className="crop-shade" />
      <div className="crop-box" onPointerDown={(event) => drag(event)}>
        {CROP_HANDLES.map((handle) => (
          <button
            key={handle}
            type="button"
            aria-label={t("canvas.editors.adjustCrop")}
            data-handle={handle}
            className="crop-handle"
            onPointerDown={(event) => drag(event, handle)}
          />
        ))}
      </div>
    </div>
  );
}
