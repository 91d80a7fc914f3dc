/*
 * Runs the page analytics against stubbed globals. What was started and which path was last
 * reported live in the module, so one test makes the calls in a row: two starts, then the same
 * path twice.
 */
import { afterEach, expect, test, vi } from "vitest";
import { initAnalytics, reportPageView } from "./analytics.ts";

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test("only a service with an id is started, once, and hears the path without its query", () => {
  vi.stubGlobal("__RUNTIME_CONFIG__", { ANALYTICS_GA4_ID: " G-1 ", ANALYTICS_BAIDU_ID: "  " });
  vi.stubGlobal("dataLayer", undefined);
  vi.stubGlobal("gtag", undefined);
  vi.stubGlobal("_hmt", undefined);
  const added: string[] = [];
  // No script gets into the page; only its address is noted.
  vi.spyOn(document.head, "append").mockImplementation((script) => void added.push((script as HTMLScriptElement).src));
  initAnalytics();
  initAnalytics();
  reportPageView("/projects");
  reportPageView("/projects");
  expect(added).toEqual([expect.stringContaining("/gtag/js?id=G-1")]);
  const { dataLayer, _hmt } = window as { dataLayer?: ArrayLike<unknown>[]; _hmt?: unknown };
  // Three entries: "js", "config" and one "event". The second report of "/projects" adds none, and
  // a plain array would read differently as a string.
  expect(dataLayer?.map(String)).toEqual(Array(3).fill("[object Arguments]"));
  expect(dataLayer?.slice(1).map((args) => Array.from(args))).toEqual([
    ["config", "G-1", { send_page_view: false }],
    ["event", "page_view", { page_path: "/projects" }],
  ]);
  expect(_hmt).toBeUndefined();
});
