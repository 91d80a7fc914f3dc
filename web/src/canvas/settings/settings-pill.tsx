/*
 * Shows a node's settings as a one-line button and opens the panel for its mode in a popover.
 * Whether it is open is state of this component, reported to the owner through `onOpenChange`; the
 * settings themselves come in as props and go back through `onChange`.
 */
import { SlidersHorizontal } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { AnchoredPopover } from "../../ui/controls/anchored-popover.tsx";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { SettingsPillProps } from "../node-settings/contract.ts";
import { nodeOverridesAny } from "../node-settings/settings-keys.ts";
import { AudioSettingsPanel } from "./audio-settings-panel.tsx";
import { ImageSettingsPanel } from "./image-settings-panel.tsx";
import { settingsSummary } from "./settings-summary.ts";
import { TextSettingsPanel } from "./text-settings-panel.tsx";
import { VideoSettingsPanel } from "./video-settings-panel.tsx";

/**
 * Every panel is given the same props, so a panel for a new mode has to accept them all.
 */
const PANELS = {
  image: ImageSettingsPanel,
  video: VideoSettingsPanel,
  audio: AudioSettingsPanel,
  text: TextSettingsPanel,
};

export function SettingsPill(props: SettingsPillProps) {
  const { mode, metadata, config, isSingle, ownSize, placement, onChange, onOpenChange, className } = props;
  // The summary is in the language of the moment.
  useTranslation();
  const anchor = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Holds the latest callback for the effect below. As a dependency, a callback made anew on each
  // render would report closed and open again every time.
  const tell = useRef(onOpenChange);
  tell.current = onOpenChange;
  // What is open ends with the node, too.
  useEffect(() => {
    // Nothing is reported for a pill that was never opened; the report of closing comes from the
    // cleanup, which also runs on unmount.
    if (!isOpen) return;
    tell.current?.(true);
    return () => tell.current?.(false);
  }, [isOpen]);
  const Panel = PANELS[mode];
  // Serves as label and as title, since the label may be cut short. On the button,
  // `data-overridden` is left out rather than set to false, because the dot's style asks only
  // whether the attribute is there.
  const summary = settingsSummary(mode, config);
  return (
    <>
      <Button
        ref={anchor}
        variant="ghost"
        title={summary}
        aria-expanded={isOpen}
        aria-haspopup="dialog"
        data-overridden={nodeOverridesAny(metadata, mode) || undefined}
        onClick={() => setOpen(!isOpen)}
        className={cn("group h-9 min-w-0 max-w-72 shrink px-2.5 text-[13px]", className)}
      >
        <span className="relative">
          <SlidersHorizontal aria-hidden />
          <span className="absolute -top-0.5 -right-0.5 hidden size-1.5 rounded-full bg-current group-data-overridden:block" />
        </span>
        <span className="truncate">{summary}</span>
      </Button>
      <AnchoredPopover
        open={isOpen}
        anchorRef={anchor}
        placement={placement}
        ariaLabel={`${mode} settings panel`}
        onOpenChange={setOpen}
      >
        <Panel config={config} metadata={metadata} onChange={onChange} isCountLocked={isSingle} ownSize={ownSize} />
      </AnchoredPopover>
    </>
  );
}
