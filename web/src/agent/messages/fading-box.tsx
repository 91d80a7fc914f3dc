import { type ReactNode, useLayoutEffect, useRef } from "react";
import { cn } from "../../ui/controls/cn.ts";
import "./messages.css";

/** In pixels: a few lines. */
const BACK_AT_END = 60;

/** Long content in a low box. With `follows` its newest line stays in sight, until the user scrolls up to read. */
export function FadingBox({
  follows = false,
  className,
  children,
}: {
  follows?: boolean;
  className?: string;
  children: ReactNode;
}) {
  const box = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  // Not with each drawing of the box: what it holds may be drawn some time later.
  useLayoutEffect(() => {
    const [view, text] = [box.current, content.current];
    if (!follows || !view || !text) return;
    let isLeft = false;
    let top = 0;
    const onScroll = () => {
      const hidden = view.scrollHeight - view.clientHeight - view.scrollTop;
      // More may come while the box is moved to its end: only a step upwards leaves it, and close to it is back.
      if (view.scrollTop < top) isLeft = hidden > 1;
      else if (hidden < BACK_AT_END) isLeft = false;
      top = view.scrollTop;
    };
    const grown = new ResizeObserver(() => {
      if (isLeft) return;
      view.scrollTop = view.scrollHeight;
      top = view.scrollTop;
    });
    view.addEventListener("scroll", onScroll);
    grown.observe(text);
    return () => {
      view.removeEventListener("scroll", onScroll);
      grown.disconnect();
    };
  }, [follows]);
  return (
    <div ref={box} className={cn("fading-box max-h-45 overflow-y-auto break-words", className)}>
      <div ref={content}>{children}</div>
    </div>
  );
}
