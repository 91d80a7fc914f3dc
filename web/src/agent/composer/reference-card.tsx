/*
 * Shows the title and a preview of a referenced node in a popover that hangs on its chip. While it
 * is up, a listener on the window follows the pointer and asks the parent to close the card once
 * the pointer has been away from both chip and card for a moment. `Content` picks the preview by
 * kind.
 */
import { useEffect, useRef } from "react";
import { KIND_ICONS } from "../../canvas/prompt/kind-icons.ts";
import type { ComposerReference } from "../../project/graph/references.ts";
import { AnchoredPopover } from "../../ui/controls/anchored-popover.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";

/**
 * In milliseconds: time enough to cross the gap between the chip and the card.
 */
const CLOSE_DELAY = 200;

/** What a chip of the prompt stands for, while the pointer is on the one or the other. */
export function ReferenceCard({
  reference,
  chip,
  onClose,
}: {
  reference: ComposerReference;
  chip: HTMLElement;
  onClose: () => void;
}) {
  const anchor = useRef(chip);
  anchor.current = chip;
  const card = useRef<HTMLDivElement>(null);
  // The parent passes a new function on each render. Through the ref the timer calls the latest
  // one, and the effect needn't restart, which would cancel a closing that is under way.
  const close = useRef(onClose);
  close.current = onClose;
  useEffect(() => {
    let closing: ReturnType<typeof setTimeout> | undefined;
    const follow = ({ target }: PointerEvent) => {
      // Every move onto another element starts the decision over, so coming back to the chip or
      // the card in time keeps it open.
      clearTimeout(closing);
      const isOn = target instanceof Node && (chip.contains(target) || card.current?.contains(target));
      if (!isOn) closing = setTimeout(() => close.current(), CLOSE_DELAY);
    };
    addEventListener("pointerover", follow);
    // The timer has to go too, or it would close the card of the chip that is shown next.
    return () => {
      clearTimeout(closing);
      removeEventListener("pointerover", follow);
    };
  }, [chip]);
  const Icon = KIND_ICONS[reference.kind];
  return (
    <AnchoredPopover
      open
      anchorRef={anchor}
      width={240}
      padding={8}
      ariaLabel={reference.title}
      onOpenChange={(open) => !open && onClose()}
    >
      <div ref={card} className="flex flex-col gap-2 text-xs">
        <div className="flex items-center gap-1.5 px-1 text-(--canvas-muted)">
          <Icon className="size-3.5 shrink-0" aria-hidden />
          <span className="truncate">{reference.title}</span>
        </div>
        <Content {...reference} />
      </div>
    </AnchoredPopover>
  );
}

/**
 * A kind whose address or text is missing or empty falls through to the notice at the end.
 */
function Content({ kind, title, previewUrl: url, text }: ComposerReference) {
  const { t } = useTranslation();
  const media = "max-h-60 w-full rounded-xl";
  if (kind === "image" && url) return <img src={url} alt={title} className={`${media} object-contain`} />;
  // biome-ignore-start lint/a11y/useMediaCaption: what users bring along has no captions.
  if (kind === "video" && url) return <video src={url} controls preload="metadata" className={media} />;
  if (kind === "audio" && url) return <audio src={url} controls preload="metadata" className="w-full" />;
  // biome-ignore-end lint/a11y/useMediaCaption: what users bring along has no captions.
  if (kind === "text" && text) {
    return <p className="max-h-45 overflow-y-auto whitespace-pre-wrap break-words px-1 leading-relaxed">{text}</p>;
  }
  return <p className="px-1 pb-1 text-(--canvas-muted)">{t("agent.composer.mentions.previewUnavailable")}</p>;
}
