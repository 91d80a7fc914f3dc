/*
 * Puts the view's controls in a row and connects each to the state it changes. Minimap, grid style
 * and image info live in the board, the theme in its own store, and the help dialog's open state
 * in the component. The buttons read their pressed look from that same state, so a change made
 * elsewhere shows here too. The parts return bare elements without a bar around them; the caller
 * supplies that.
 */
import { CircleHelp, LocateFixed, Map as MapIcon, Palette } from "lucide-react";
import { useState } from "react";
import type { BackgroundMode } from "../../types/canvas.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/controls/popover.tsx";
import { SegmentedChoice } from "../../ui/controls/segmented-choice.tsx";
import { SettingsRow } from "../../ui/controls/settings-section.tsx";
import { Switch } from "../../ui/controls/switch.tsx";
import { Tooltip } from "../../ui/controls/tooltip.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { type Theme, useThemeStore } from "../../ui/theme/theme-store.ts";
import { resetView } from "../open/actions/reset-view.ts";
import { useCanvas, useCanvasState, useZoom } from "../open/canvas-context.ts";
import { ShortcutHelpDialog } from "./shortcut-help-dialog.tsx";
import { ThemeToggleButton } from "./theme-toggle-button.tsx";

/**
 * Two attributes lead to one look: buttons that switch something set aria-pressed, while the
 * popover's trigger is marked by aria-expanded when open.
 */
const ACTIVE = "aria-pressed:bg-(--canvas-active) aria-expanded:bg-(--canvas-active)";

/**
 * Two buttons with fixed targets act as one choice. Each gets the store's theme as its current
 * one, so a press on the chosen side does nothing, and a press on the other passes its target to
 * setTheme.
 */
function ThemeChoice() {
  const { t } = useTranslation();
  const { theme, setTheme } = useThemeStore();
  // The short text is what is seen; the longer name goes into the aria-label, which screen readers
  // use in its place.
  const modes: { target: Theme; text: string; name: string }[] = [
    { target: "light", text: t("canvas.toolbar.light"), name: t("topNav.lightTheme") },
    { target: "dark", text: t("canvas.toolbar.dark"), name: t("topNav.darkTheme") },
  ];
  return (
    <div className="inline-flex rounded-lg bg-item-hover p-0.5">
      {modes.map(({ target, text, name }) => (
        <ThemeToggleButton
          key={target}
          theme={theme}
          targetTheme={target}
          onThemeChange={setTheme}
          aria-label={name}
          aria-pressed={theme === target}
          content={text}
          className={cn(
            "h-6 rounded-md px-2.5 text-muted-foreground text-xs hover:text-foreground aria-pressed:bg-card aria-pressed:font-medium aria-pressed:text-foreground aria-pressed:shadow-sm dark:aria-pressed:bg-border-strong",
            FOCUS_RING,
          )}
        />
      ))}
    </div>
  );
}

/**
 * Holds the settings for how the canvas looks. The values come from the board and changes go back
 * through board.edit, so the popover keeps no copy that could differ from the canvas.
 */
function Appearance() {
  const { t } = useTranslation();
  const { board } = useCanvas();
  // Each value has its own selector that returns a plain value, so no shallow comparison is
  // needed.
  const backgroundMode = useCanvasState((state) => state.backgroundMode);
  const showImageInfo = useCanvasState((state) => state.showImageInfo);
  // The values are the background modes that drawGrid knows: it draws dots as a background image,
  // lines as a path, and neither for blank.
  const grids: { value: BackgroundMode; label: string }[] = [
    { value: "dots", label: t("canvas.toolbar.dots") },
    { value: "lines", label: t("canvas.toolbar.lines") },
    { value: "blank", label: t("canvas.toolbar.blank") },
  ];
  // One text names the trigger's label, the popover for screen readers, and the visible heading.
  const title = t("canvas.toolbar.appearance");
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton icon={Palette} label={title} size="lg" className={ACTIVE} />
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={title} className="flex w-62 flex-col gap-2">
        <h3 className="font-medium text-sm">{title}</h3>
        <SettingsRow label={t("canvas.toolbar.themeMode")} className="gap-2 text-xs">
          <ThemeChoice />
        </SettingsRow>
        <SettingsRow label={t("canvas.toolbar.gridStyle")} className="gap-2">
          <SegmentedChoice
            label={t("canvas.toolbar.gridStyle")}
            className="[&>button]:px-2"
            options={grids}
            value={backgroundMode}
            onChange={(mode) => board.edit({ backgroundMode: mode })}
          />
        </SettingsRow>
        <SettingsRow label={t("canvas.toolbar.imageInfo")}>
          <Switch
            aria-label={t("canvas.toolbar.imageInfo")}
            checked={showImageInfo}
            onCheckedChange={(on) => board.edit({ showImageInfo: on })}
          />
        </SettingsRow>
      </PopoverContent>
    </Popover>
  );
}

/** Minimap, appearance, reset, zoom and help, at the top right of the canvas. */
export function ViewportControls() {
  const { t } = useTranslation();
  // The whole canvas is kept as well as its board, because resetView takes the canvas itself.
  const canvas = useCanvas();
  const { board } = canvas;
  // Chooses the label as well as the pressed look: the label names what the next click does, so an
  // open map offers to close.
  const minimapOpen = useCanvasState((state) => state.minimapOpen);
  // Rounded to whole percent for the display alone: a zoom of 0.666 reads 67%, and the camera
  // keeps its exact value.
  const percent = useZoom((k) => Math.round(k * 100));
  // Nothing outside needs this, so it stays out of the board. The button only ever opens the
  // dialog; closing comes back through onOpenChange, which also clears the button's pressed look.
  const [helpOpen, setHelpOpen] = useState(false);
  return (
    <>
      <IconButton
        icon={MapIcon}
        label={t(minimapOpen ? "canvas.miniMapClose" : "canvas.miniMapOpen")}
        size="lg"
        aria-pressed={minimapOpen}
        className={ACTIVE}
        onClick={() => board.set({ minimapOpen: !minimapOpen })}
      />
      <Appearance />
      <IconButton icon={LocateFixed} label={t("canvas.resetView")} size="lg" onClick={() => resetView(canvas)} />
      <Tooltip text={t("canvas.zoom")} side="bottom">
        <output className="w-11 text-center text-muted-foreground text-xs tabular-nums">{percent}%</output>
      </Tooltip>
      <IconButton
        icon={CircleHelp}
        label={t("canvas.shortcuts")}
        size="lg"
        aria-pressed={helpOpen}
        className={ACTIVE}
        onClick={() => setHelpOpen(true)}
      />
      <ShortcutHelpDialog open={helpOpen} onOpenChange={setHelpOpen} />
    </>
  );
}
