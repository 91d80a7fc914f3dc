import { type ReactNode, useLayoutEffect, useRef, useState, useSyncExternalStore } from "react";
import type { Size } from "../../../types/canvas.ts";
import { cn } from "../../../ui/controls/cn.ts";
import type { EditorPicture } from "./editor-picture.ts";
import { listenToHand, movePicture } from "./listen-to-hand.ts";
import { PictureFace } from "./picture-face.tsx";
import { createPictureView, type PictureViewStore } from "./view.ts";

/** How an editor sees its picture. Whatever must follow each movement subscribes to it instead of rendering. */
export const usePictureView = (): PictureViewStore => useState(createPictureView)[0];

interface EditorViewportProps {
  view: PictureViewStore;
  picture: EditorPicture;
  /** Its height, above all. */
  className?: string;
  /** Stands on the picture and grows with it: places are fractions of the stage. */
  children?: ReactNode;
  /** Stands on the viewport, as large as that. */
  overlay?: ReactNode;
}

/** A picture to work on: it can be moved and enlarged, and what lies on it goes along. */
export function EditorViewport({ view, picture, className, children, overlay }: EditorViewportProps) {
  const viewport = useRef<HTMLDivElement>(null);
  const stage = useRef<HTMLDivElement>(null);
  const { width, height }: Partial<Size> = picture.size ?? {};
  // In steps: a face that is drawn anew for every event of the wheel would hold the hand.
  const edge = useSyncExternalStore(view.subscribe, () => {
    const { picture: size, scale } = view.get();
    return size ? 2 ** Math.ceil(Math.log2(Math.max(1, Math.max(size.width, size.height) * scale))) : 1;
  });

  useLayoutEffect(() => {
    view.setPicture(width && height ? { width, height } : null);
  }, [view, width, height]);
  useLayoutEffect(() => {
    const element = viewport.current;
    if (!element) return;
    const place = () => {
      const { picture: size, scale, zoom, x, y } = view.get();
      const style = stage.current?.style;
      if (!style) return;
      style.width = `${(size?.width ?? 0) * scale}px`;
      style.height = `${(size?.height ?? 0) * scale}px`;
      style.transform = `translate(${x}px, ${y}px)`;
      element.toggleAttribute("data-zoomed", zoom > 1);
      element.toggleAttribute("data-coarse", scale >= 4);
    };
    // Whole pixels, whatever a dialog that is still growing looks like.
    const measure = () => view.setViewport({ width: element.clientWidth, height: element.clientHeight });
    const resized = new ResizeObserver(measure);
    resized.observe(element);
    const stop = [view.subscribe(place), listenToHand(element, view)];
    measure();
    place();
    return () => {
      resized.disconnect();
      for (const end of stop) end();
    };
  }, [view]);

  return (
    <div
      ref={viewport}
      tabIndex={-1}
      className={cn("picture-ground picture-viewport", className)}
      onPointerDown={({ nativeEvent, currentTarget }) => {
        // What no part of the editor has taken moves the picture.
        if (nativeEvent.button === 0) movePicture(currentTarget, view, nativeEvent);
      }}
    >
      <div ref={stage} className="picture-stage">
        <PictureFace picture={picture} edge={edge} />
        {!picture.isMissing && children}
      </div>
      {overlay}
    </div>
  );
}
