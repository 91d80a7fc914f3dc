/*
 * Passes hooks and JSX calls on to the React of the page. Hooks work only in the copy of React
 * that is drawing, so plug-ins must not bring their own.
 */
import type * as Framework from "react";

// What a plug-in draws with: the page's own framework, read from its global object at the moment of each call.

interface Runtime {
  React: typeof Framework;
}

function framework(): typeof Framework {
  const runtime = (globalThis as { LumavaneRuntime?: Runtime }).LumavaneRuntime;
  if (!runtime) throw new Error("[plugin-sdk] lumavane 运行时未就绪:请在画布宿主中加载本插件");
  return runtime.React;
}

export const useState: typeof Framework.useState = (...args: []) => framework().useState(...args);
export const useMemo: typeof Framework.useMemo = (...args) => framework().useMemo(...args);
export const useRef = ((...args: [unknown]) => framework().useRef(...args)) as typeof Framework.useRef;
export const useEffect: typeof Framework.useEffect = (...args) => framework().useEffect(...args);

/**
 * A symbol of its own can exist before the runtime does; jsx swaps it for React's Fragment when
 * drawing.
 */
export const Fragment = Symbol.for("lumavane.jsx.fragment");

/**
 * JSX hands over the key apart from the props, while createElement looks for it among them.
 * Children are already in props, so no further arguments are needed.
 */
export function jsx(type: unknown, props: object, key?: string | number): Framework.ReactElement {
  const { createElement, Fragment: Own } = framework();
  const given = key === undefined ? props : { ...props, key };
  return createElement((type === Fragment ? Own : type) as Framework.ElementType, given);
}
export const jsxs = jsx;

export type { JSX } from "react";
