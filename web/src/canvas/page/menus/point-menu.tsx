import type { ReactNode } from "react";
import type { Point } from "../../../types/canvas.ts";
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from "../../../ui/controls/dropdown-menu.tsx";

export interface PointMenuProps {
  /** On the page, in pixels. */
  at: Point;
  label: string;
  className?: string;
  onClose: () => void;
  children: ReactNode;
}

/** A menu that opens at a point of the page instead of at a button. */
export const PointMenu = ({ at, label, className, onClose, children, ...props }: PointMenuProps) => (
  <DropdownMenu open modal={false} onOpenChange={(open) => !open && onClose()}>
    <DropdownMenuTrigger asChild>
      <span aria-hidden className="pointer-events-none fixed size-px" style={{ left: at.x, top: at.y }} />
    </DropdownMenuTrigger>
    <DropdownMenuContent aria-label={label} sideOffset={0} className={className} {...props}>
      {children}
    </DropdownMenuContent>
  </DropdownMenu>
);
