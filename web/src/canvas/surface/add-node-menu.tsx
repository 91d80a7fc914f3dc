import { type ReactElement, type ReactNode, useRef } from "react";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuTrigger,
} from "../../ui/controls/dropdown-menu.tsx";
import { Tooltip } from "../../ui/controls/tooltip.tsx";
import { NodeTypeIcon } from "./node-type-icon.tsx";

export interface AddNodeMenuProps {
  title: string;
  types: readonly { type: string; label: string }[];
  width: number;
  onAdd: (type: string) => void;
  /** What stands below the types. */
  footer?: ReactNode;
  /** The button of the bar that opens the menu. */
  children: ReactElement<{ id: string }>;
}

/** A menu of node types above a button of the bottom toolbar. */
export function AddNodeMenu({ title, types, width, onAdd, footer, children }: AddNodeMenuProps) {
  const hasAdded = useRef(false);
  return (
    <DropdownMenu
      modal={false}
      onOpenChange={(open) => {
        if (open) hasAdded.current = false;
      }}
    >
      <Tooltip text={title}>
        <DropdownMenuTrigger asChild>{children}</DropdownMenuTrigger>
      </Tooltip>
      <DropdownMenuContent
        // The button keeps its own id, not the one that the primitive would give it.
        aria-labelledby={children.props.id}
        side="top"
        align="center"
        sideOffset={12}
        className="max-h-[50vh]"
        style={{ width }}
        // The keys are the new node's then: a blank that is typed would open the menu again.
        onCloseAutoFocus={(event) => hasAdded.current && event.preventDefault()}
      >
        <DropdownMenuLabel>{title}</DropdownMenuLabel>
        {types.map(({ type, label }) => (
          <DropdownMenuItem
            key={type}
            className="gap-2.5"
            onSelect={() => {
              hasAdded.current = true;
              onAdd(type);
            }}
          >
            <NodeTypeIcon type={type} />
            {label}
          </DropdownMenuItem>
        ))}
        {footer}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
