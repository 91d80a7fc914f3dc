/*
 * Checks that the page's inline script and the persisted store turn the same stored text into the
 * same theme, and that applyTheme keeps its transition class across a frame before dropping it.
 * The tests share the root element and one localStorage key.
 */
import { afterAll, expect, test } from "vitest";
import indexPage from "../../../index.html?raw";
import { applyTheme } from "./apply-theme.ts";
import { useThemeStore } from "./theme-store.ts";

const KEY = "lumavane:theme_store";
/**
 * Matches only a script tag without attributes, and the first one wins.
 */
const firstPaint = /<script>([\s\S]*?)<\/script>/.exec(indexPage)?.[1] ?? "";
const root = document.documentElement;

afterAll(async () => {
  localStorage.removeItem(KEY);
  await useThemeStore.persist.rehydrate();
  root.classList.remove("dark");
  root.style.colorScheme = "";
});

test.each([
  [null, "dark"],
  ['{"state":{"theme":"light"},"version":0}', "light"],
  ['{"state":{"theme":"Light"},"version":0}', "dark"],
  ['{"state":{"theme":1},"version":0}', "dark"],
  ["{broken", "dark"],
])("with %s stored, first paint and store are both %s", async (stored, theme) => {
  root.className = "dark";
  root.style.colorScheme = "dark";
  if (stored === null) localStorage.removeItem(KEY);
  else localStorage.setItem(KEY, stored);
  const script = document.createElement("script");
  // The braces give each run its own block scope, so top-level const or let names don't clash
  // between cases.
  script.textContent = `{${firstPaint}}`;
  document.head.append(script);
  script.remove();
  expect([root.classList.contains("dark"), root.style.colorScheme]).toEqual([theme === "dark", theme]);
  useThemeStore.setState({ theme: "dark" });
  // setState makes persist write to storage, so the case's text must go back before rehydrating.
  if (stored !== null) localStorage.setItem(KEY, stored);
  await useThemeStore.persist.rehydrate();
  expect(useThemeStore.getState().theme).toBe(theme);
});

test("a switch holds transitions back for exactly two frames", async () => {
  const frame = () => new Promise(requestAnimationFrame);
  applyTheme("light");
  // Comparing the whole className also proves dark is gone.
  expect([root.className, root.style.colorScheme]).toEqual(["theme-transitioning", "light"]);
  await frame();
  expect(root.className).toBe("theme-transitioning");
  await frame();
  await frame();
  expect(root.className).toBe("");
});
