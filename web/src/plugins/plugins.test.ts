/*
 * Checks how the page copes with plug-ins that replace node types, throw or return odd values, and
 * how the registry's list is read. The node types live in a registry that tests share, so the
 * first test removes what it added.
 */
import { afterEach, expect, test, vi } from "vitest";
import {
  getNodeTypeDefinition,
  type NodeTypeDefinition,
  registerNodeTypes,
  unregisterNodeTypes,
} from "../project/model/node-registry.ts";
import { guardDefinition } from "./guard-definition.tsx";
import { fetchPluginRegistry } from "./manager/registry.ts";

afterEach(() => vi.unstubAllGlobals());

/**
 * The type is the same for each definition unless overridden, so registrations compete for it and
 * the title tells which one won.
 */
const type = (title: string, more: Partial<NodeTypeDefinition> = {}): NodeTypeDefinition => ({
  type: "shared",
  title,
  defaultSize: { width: 1, height: 1 },
  ...more,
});

test("a type that a plug-in replaced is its former owner's again when the plug-in goes", () => {
  registerNodeTypes([type("ours")]);
  registerNodeTypes([type("theirs")], "plugin");
  // A second registration by the same owner must replace its first: a single unregister then has
  // to uncover "ours".
  registerNodeTypes([type("theirs, updated")], "plugin");
  expect(getNodeTypeDefinition("shared")?.title).toBe("theirs, updated");
  unregisterNodeTypes("plugin");
  expect(getNodeTypeDefinition("shared")?.title).toBe("ours");
  unregisterNodeTypes("builtin");
});

test("what a plug-in throws while the canvas draws is told once and costs nothing else", () => {
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  const fail = () => {
    throw new Error("broken");
  };
  const guarded = guardDefinition(type("x", { forceInteractive: fail, resource: fail, toolbar: fail }), "p");
  const node = { id: "n" } as never;
  expect([guarded.forceInteractive?.(node), guarded.forceInteractive?.(node)]).toEqual([false, false]);
  expect([guarded.resource?.(node), guarded.toolbar?.(node)]).toEqual([null, []]);
  // Four calls threw, but forceInteractive did so twice and is reported once.
  expect(error).toHaveBeenCalledTimes(3);
  // Written without types, it can be anything.
  const toolbars = [[null, { id: "a" }], { id: "a" }].map((items) => type("x", { toolbar: () => items as never }));
  const read = toolbars.map((definition) =>
    guardDefinition(definition, "p")
      .toolbar?.(node)
      .map(({ id }) => id),
  );
  // The null is dropped from the first toolbar and its neighbour kept; the second isn't a list, so
  // nothing is left of it.
  expect(read).toEqual([["a"], []]);
  error.mockRestore();
});

test("the registry's entries are read one by one, addresses from where it lies", async () => {
  const plugins = [
    { id: "a", entry: "a.js", version: "1.10.0" },
    { id: "b" },
    { url: "x" },
    null,
    { id: "c", url: "https://c/c.js" },
  ];
  vi.stubGlobal("fetch", async () => Response.json({ plugins }));
  const read = await fetchPluginRegistry("https://web.test/list/official.json");
  // "b" has no address, the third entry has no id and the fourth is null. "c" names no version and
  // gets 0.0.0.
  expect(read.map(({ id, url, version }) => [id, url, version])).toEqual([
    ["a", "https://web.test/list/a.js", "1.10.0"],
    ["c", "https://c/c.js", "0.0.0"],
  ]);
});
