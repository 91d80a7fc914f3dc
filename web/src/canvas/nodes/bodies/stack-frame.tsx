/*
 * Draws what surrounds the front entry of a stack: edges behind it, a button that opens and closes
 * it, and the cards of the other entries. The button only changes the board through toggleStack;
 * isExpanded comes back from the caller. Cards and edges hand their numbers to the style sheet as
 * custom properties.
 */
import { ChevronRight } from "lucide-react";
import type { CSSProperties, ReactNode } from "react";
import type { CanvasNode } from "../../../types/canvas.ts";
import { cn } from "../../../ui/controls/cn.ts";
import { toggleStack } from "../../open/actions/stack-items.ts";
import { useCanvas } from "../../open/canvas-context.ts";
import { stackCardPlace } from "../stack-grid.ts";
import { NodeButton } from "./face.tsx";

/**
 * Two entries show 1 edge, ten show 3. With one entry or none the length is 0 or below, and
 * nothing is drawn.
 */
const GHOSTS = 3;

/** The edges of the other entries behind a closed stack. */
export const StackGhosts = ({ count, isExpanded }: { count: number; isExpanded: boolean }) =>
  Array.from({ length: Math.min(count - 1, GHOSTS) }, (_, i) => (
    <div
      // biome-ignore lint/suspicious/noArrayIndexKey: they differ in nothing else.
      key={i}
      className={cn("node-ghost", isExpanded && "opacity-0")}
      style={
        {
          "--ghost-x": `${10 + 6 * i}px`,
          "--ghost-y": `${4 + 3 * i}px`,
          "--ghost-turn": `${1.5 + i}deg`,
          zIndex: -1 - i,
        } as CSSProperties
      }
    />
  ));

interface StackToggleProps {
  nodeId: string;
  isExpanded: boolean;
  label: string;
  className: string;
  children: ReactNode;
}

export function StackToggle({ nodeId, isExpanded, label, className, children }: StackToggleProps) {
  const { board } = useCanvas();
  return (
    <NodeButton
      className={className}
      aria-label={label}
      aria-expanded={isExpanded}
      onClick={() => toggleStack(board, nodeId)}
    >
      {children}
      <ChevronRight className={cn("size-3.5 transition-transform", isExpanded && "rotate-90")} aria-hidden />
    </NodeButton>
  );
}

interface StackCardProps {
  node: CanvasNode;
  index: number;
  /**
   * The whole stack, the primary entry included, while index counts only the others, from 0.
   */
  count: number;
  children: ReactNode;
  onDoubleClick?: () => void;
}

/** One of the other entries of an open stack, in its cell of the grid. */
export function StackCard({ node, index, count, children, onDoubleClick }: StackCardProps) {
  // The negated place leads back to the point that left and top count from: a card at x 300 gets
  // --from-x of -300px. Card 2 has a turn of 8deg and a delay of 70ms.
  const { x, y } = stackCardPlace(index, count, node);
  const style = {
    left: x,
    top: y,
    width: node.width,
    height: node.height,
    "--from-x": `${-x}px`,
    "--from-y": `${-y}px`,
    "--from-turn": `${4 + 2 * index}deg`,
    animationDelay: `${35 * index}ms`,
  } as CSSProperties;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons have the keys.
    <div
      className="node-card"
      style={style}
      onDoubleClick={(event) => {
        // Stopped even when there is no handler, or the double click would also reach the elements
        // around the card.
        event.stopPropagation();
        onDoubleClick?.();
      }}
    >
      {children}
    </div>
  );
}
