import type { ReactNode } from "react";
import type { AiConfig } from "../../types/ai-config.ts";
import type { NodeMetadata, Size } from "../../types/canvas.ts";
import { cn } from "../../ui/controls/cn.ts";
import { NumberField } from "../../ui/controls/number-field.tsx";
import { OptionPill } from "../../ui/controls/option-pill.tsx";
import { SettingsSection } from "../../ui/controls/settings-section.tsx";

export interface PanelProps {
  /** The settings that hold for the node. */
  config: AiConfig;
  metadata: NodeMetadata;
  onChange: (patch: NodeMetadata) => void;
}

export const PanelSection = ({ title, children }: { title: string; children: ReactNode }) => (
  <SettingsSection title={<span className="font-medium text-muted-foreground text-xs">{title}</span>} className="gap-2">
    {children}
  </SettingsSection>
);

export interface Choice {
  value: string;
  label: string;
  /** What stands small behind the label. */
  detail?: string;
}

/** One of a few; choosing what is chosen already changes nothing. */
export const Choices = ({
  choices,
  value,
  onChange,
  className,
}: {
  choices: readonly Choice[];
  value: string;
  onChange: (value: string) => void;
  className?: string;
}) => (
  <div className={cn("grid grid-cols-[repeat(4,auto)] gap-2", className)}>
    {choices.map(({ value: choice, label, detail }) => (
      <OptionPill
        key={choice}
        selected={choice === value}
        onClick={() => choice !== value && onChange(choice)}
        className="px-1"
      >
        <span className="truncate">{label}</span>
        {detail && <span className="text-[10px] opacity-60">{detail}</span>}
      </OptionPill>
    ))}
  </div>
);

const LONGEST = 16;
const SHORTEST = 7;

/** A small picture of a shape; one that the model decides is a word. */
export function SizeGlyph({ ratio }: { ratio?: Size }) {
  if (!ratio) return <span className="font-medium text-[9px] leading-4">AUTO</span>;
  const scale = LONGEST / Math.max(ratio.width, ratio.height);
  const [width, height] = [ratio.width * scale, ratio.height * scale].map((edge) => Math.max(SHORTEST, edge));
  return (
    <span className="flex size-4 items-center justify-center" aria-hidden>
      <span className="rounded-[3px] border-[1.5px] border-current" style={{ width, height }} />
    </span>
  );
}

/** A choice that is drawn as well as named. */
export const ShapeChoice = ({
  selected,
  ratio,
  label,
  detail,
  onClick,
}: {
  selected: boolean;
  ratio?: Size;
  label: string;
  detail?: string;
  onClick: () => void;
}) => (
  <OptionPill
    selected={selected}
    onClick={() => !selected && onClick()}
    className={cn(
      "h-auto flex-col gap-1 rounded-xl px-1 py-2 leading-4",
      selected && "bg-transparent text-foreground ring-1 ring-foreground",
    )}
  >
    <SizeGlyph ratio={ratio} />
    {label}
    {detail && <span className="-mt-1 text-[10px] opacity-60">{detail}</span>}
  </OptionPill>
);

/** A width and a height of one's own; an edge that is left blank stays as it was. */
export function DimensionFields({
  size: { width, height },
  disabled,
  onChange,
}: {
  size: Size;
  disabled?: boolean;
  onChange: (size: Size) => void;
}) {
  const edge = (text: number, current: number) => Math.max(1, Math.floor(text) || current);
  return (
    <div className="flex items-center gap-2 text-muted-foreground">
      <NumberField
        label="W"
        suffix="W"
        disabled={disabled}
        value={width}
        onChange={(text) => onChange({ width: edge(text, width), height })}
        className="flex-1"
      />
      <span aria-hidden>↔</span>
      <NumberField
        label="H"
        suffix="H"
        disabled={disabled}
        value={height}
        onChange={(text) => onChange({ width, height: edge(text, height) })}
        className="flex-1"
      />
    </div>
  );
}

/** Four numbers, and one of the user's own that has room for its word. */
export const COUNT_GRID = "grid-cols-[repeat(4,1fr)_auto]";

/** The whole number that was typed, within bounds. */
export const wholeWithin =
  (min: number, max: number) =>
  (text: string): number | null => {
    const number = Math.floor(Number(text));
    return Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : null;
  };
