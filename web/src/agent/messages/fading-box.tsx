import { type ReactNode, useLayoutEffect, useRef } from "react";
import { cn } from "../../ui/controls/cn.ts";
import "./messages.css";

/** A low box that scrolls, and fades out where it hides something. With `follows` its end stays in sight. */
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
    if (!follows || !content.current) return;
    const grown = new ResizeObserver(() => box.current?.scrollTo({ top: box.current.scrollHeight }));
    grown.observe(content.current);
    return () => grown.disconnect();
  }, [follows]);
  return (
    <div ref={box} className={cn("fading-box max-h-45 overflow-y-auto break-words", className)}>
      <div ref={content}>{children}</div>
    </div>
  );
}
