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
  useLayoutEffect(() => {
    if (follows && box.current) box.current.scrollTop = box.current.scrollHeight;
  });
  return (
    <div ref={box} className={cn("fading-box max-h-45 overflow-y-auto break-words", className)}>
      {children}
    </div>
  );
}
