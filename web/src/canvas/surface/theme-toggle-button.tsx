/*
 * Switches the theme on a click, with a view transition where the browser has one and the user
 * hasn't asked for less motion. The click handler works out the origin and an apply function;
 * revealTheme decides whether apply runs directly or inside the transition. The class on the root
 * element is the shared state: apply writes it, and buttons without a theme of their own read it
 * back through an observer.
 */
import { Moon, Sun } from "lucide-react";
import { type ComponentProps, type MouseEvent, type ReactNode, useSyncExternalStore } from "react";
import { flushSync } from "react-dom";
import type { Point } from "../../types/canvas.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { Theme } from "../../ui/theme/theme-store.ts";
import { type ThemeClipVariant, themeClip } from "./theme-clip.ts";
import "./theme-toggle.css";

const root = () => document.documentElement;
const shownTheme = (): Theme => (root().classList.contains("dark") ? "dark" : "light");
/**
 * The class can be changed from outside React too, so the element itself is watched; the returned
 * function ends the watch.
 */
const watchTheme = (onChange: () => void) => {
  const observer = new MutationObserver(onChange);
  observer.observe(root(), { attributeFilter: ["class"] });
  return () => observer.disconnect();
};

interface Reveal {
  origin: Point;
  variant: ThemeClipVariant;
  duration: number;
}

/** Changes the theme under a shape that grows from the origin; at once where the browser can't. */
async function revealTheme(apply: () => void, { origin, variant, duration }: Reveal): Promise<void> {
  if (!document.startViewTransition || matchMedia("(prefers-reduced-motion: reduce)").matches) {
    apply();
    return;
  }
  const { width, height } = visualViewport ?? { width: innerWidth, height: innerHeight };
  const [from, to] = themeClip(variant, origin, { width, height });
  const { style, dataset } = root();
  // These marks are set before the transition starts and taken away in the finally block, so they
  // go even if it fails.
  dataset.themeVt = "active";
  style.setProperty("--theme-toggle-vt-duration", `${duration}ms`);
  style.setProperty("--theme-vt-clip-from", from);
  // The browser captures the new look once the callback is done. flushSync makes React finish its
  // updates inside it, or the capture could still show the old ones.
  const transition = document.startViewTransition(() => flushSync(apply));
  try {
    // The pseudo-element animated below exists only once the transition is ready.
    await transition.ready;
    root().animate(
      { clipPath: [from, to] },
      {
        duration,
        easing: variant === "star" ? "linear" : "ease-in-out",
        fill: "forwards",
        pseudoElement: "::view-transition-new(root)",
      },
    );
    await transition.finished;
  } catch {
    // Another transition took over: the theme itself has changed.
  } finally {
    delete dataset.themeVt;
    style.removeProperty("--theme-toggle-vt-duration");
    style.removeProperty("--theme-vt-clip-from");
  }
}

export interface ThemeToggleButtonProps extends Omit<ComponentProps<"button">, "content"> {
  theme?: Theme;
  /** The theme that a click leads to; without it, the other one. */
  targetTheme?: Theme;
  /**
   * Called inside apply, after the root element's class and colour scheme have changed.
   */
  onThemeChange: (theme: Theme) => void;
  duration?: number;
  variant?: ThemeClipVariant;
  fromCenter?: boolean;
  content?: ReactNode;
  label?: string;
}

export function ThemeToggleButton({
  theme,
  targetTheme,
  onThemeChange,
  duration = 400,
  variant = "circle",
  fromCenter = false,
  content,
  label,
  ...props
}: ThemeToggleButtonProps) {
  const { t } = useTranslation();
  const shown = useSyncExternalStore(watchTheme, shownTheme);
  // A given theme wins over the one read from the root element.
  const current = theme ?? shown;
  const target = targetTheme ?? (current === "dark" ? "light" : "dark");
  const Icon = target === "dark" ? Moon : Sun;
  const toggle = ({ currentTarget }: MouseEvent) => {
    // Where the target is fixed, a click on the theme already in use starts no transition and
    // calls no handler.
    if (target === current) return;
    // The whole window stands in for the button's box, so the same midpoint sum below gives its
    // centre: (500, 400) in a window of 1000 by 800.
    const { x, y, width, height } = fromCenter
      ? { x: 0, y: 0, width: innerWidth, height: innerHeight }
      : currentTarget.getBoundingClientRect();
    const apply = () => {
      root().classList.toggle("dark", target === "dark");
      root().style.colorScheme = target;
      onThemeChange(target);
    };
    void revealTheme(apply, { origin: { x: x + width / 2, y: y + height / 2 }, variant, duration });
  };
  // The remaining props are spread last, so an onClick passed by a caller replaces the toggle.
  return (
    <button type="button" onClick={toggle} {...props}>
      {content ?? (
        <>
          <Icon className="size-4" aria-hidden />
          <span className="sr-only">{label ?? t("theme.toggle")}</span>
        </>
      )}
    </button>
  );
}
