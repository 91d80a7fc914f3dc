import * as React from "react";
import { emitCanvasEvent, onCanvasEvent } from "../generation/shared/canvas-events.ts";

/** What plug-in modules find on the page's global object: they draw with the page's own framework. */
export interface PluginRuntime {
  React: typeof React;
  jsx: typeof React.createElement;
  Fragment: typeof React.Fragment;
  injectCSS: typeof injectPluginCss;
  version: string;
  emit: typeof emitCanvasEvent;
  on: typeof onCanvasEvent;
}

let runtime: PluginRuntime | undefined;

export function getPluginRuntime(): PluginRuntime {
  if (runtime) return runtime;
  runtime = {
    React,
    jsx: React.createElement,
    Fragment: React.Fragment,
    injectCSS: injectPluginCss,
    version: "v0.1.0",
    emit: emitCanvasEvent,
    on: onCanvasEvent,
  };
  Object.assign(globalThis, { LumavaneRuntime: runtime });
  return runtime;
}

/** Adds a style sheet, in place of the one that the plug-in had; returns how to take it away. */
export function injectPluginCss(css: string, pluginId?: string): () => void {
  const id = pluginId && `canvas-plugin-style-${pluginId}`;
  if (id) document.getElementById(id)?.remove();
  const style = document.createElement("style");
  if (id) style.id = id;
  style.dataset.canvasPluginStyle = "true";
  style.textContent = css;
  document.head.append(style);
  return () => style.remove();
}
