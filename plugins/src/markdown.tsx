/*
 * Draws a node that keeps Markdown and shows it either rendered or in a plain text field, by the
 * editing flag in its metadata. View loads the Markdown library on first use, turns the text into
 * HTML and writes that into its div by hand. The loaded module and the finished HTML are held at
 * module level, so the nodes on a canvas share them. Editor writes each change into the metadata,
 * from which View reads when editing ends.
 */
import type { Ref } from "react";
import { useEffect, useRef, useState } from "./sdk/jsx-runtime.ts";
import { contentOf, editToggle, KEEPS_POINTER, useFieldRef } from "./sdk/node-texts.ts";
import type { NodeContext, PluginManifest } from "./sdk/types.ts";

type Library = typeof import("./lib/markdown.ts");
/**
 * The promise is kept, not the module, so that nodes mounted while the import is still under way
 * wait for the same one.
 */
let library: Promise<Library> | undefined;
// A module that was made from a text has no address of its own to begin from.
const loadLibrary = (): Promise<Library> => {
  library ??= import(/* @vite-ignore */ `${location.origin}/plugins/lib/markdown.js`);
  return library;
};

/**
 * Itself Markdown, since it takes the same way through toHtml as the node's own text.
 */
const HINT = "*选中节点,点上方工具条的 ✎ 编辑 Markdown*";
/**
 * HTML by its source text; a node that is mounted again, or a second one with equal text, is not
 * parsed anew.
 */
const rendered = new Map<string, string>();

function View({ ctx }: { ctx: NodeContext }) {
  const view = useRef<HTMLDivElement>(null);
  // Null until the import is done. The module object can go straight to the setter, because React
  // calls only functions as updaters.
  const [markdown, setMarkdown] = useState<Library | null>(null);
  const text = contentOf(ctx) || HINT;
  useEffect(() => {
    loadLibrary().then(setMarkdown, (error) => console.error("[plugin] markdown", error));
  }, []);
  useEffect(() => {
    // The first run comes before the library is there and leaves the div empty; setting markdown
    // runs the effect again.
    if (!markdown || !view.current) return;
    const html = rendered.get(text) ?? markdown.toHtml(text);
    // Clearing comes before setting, so the current text is kept even when the rest goes. With 101
    // entries the map is emptied and then holds one; it never grows past 101.
    if (rendered.size > 100) rendered.clear();
    rendered.set(text, html);
    // Different texts can give equal HTML. Leaving the elements alone then keeps what the user has
    // selected in them.
    if (view.current.innerHTML !== html) view.current.innerHTML = html;
  }, [markdown, text]);
  return <div ref={view} data-canvas-no-zoom="" className="cnv-md" style={{ color: ctx.theme.node.text }} />;
}

function Editor({ ctx, field }: { ctx: NodeContext; field: Ref<HTMLTextAreaElement> | undefined }) {
  const { panel, text } = ctx.theme.node;
  return (
    <textarea
      {...KEEPS_POINTER}
      ref={field}
      aria-label="Markdown"
      placeholder="# 输入 Markdown"
      value={contentOf(ctx)}
      onChange={(event) => ctx.updateMetadata({ content: event.currentTarget.value })}
      style={{
        width: "100%",
        height: "100%",
        padding: 12,
        border: 0,
        outline: 0,
        resize: "none",
        background: panel,
        color: text,
        font: "13px/1.6 ui-monospace, monospace",
      }}
    />
  );
}

function Content({ ctx }: { ctx: NodeContext }) {
  // Called in both modes on purpose: the hook notes a render in which the node was closed, and
  // only after one does the field take the focus when it opens.
  const field = useFieldRef(ctx);
  return ctx.node.metadata.editing ? <Editor ctx={ctx} field={field} /> : <View ctx={ctx} />;
}

/**
 * Each rule starts at the class that View sets, so the sheet leaves elements outside of it alone.
 * List items with a checkbox lose their bullet, and the box moves into its place.
 */
const CSS = `
.cnv-md { box-sizing: border-box; width: 100%; height: 100%; padding: 14px 16px; overflow: auto; font-size: 14px; line-height: 1.6; overflow-wrap: anywhere; }
.cnv-md > :first-child { margin-top: 0; }
.cnv-md > :last-child { margin-bottom: 0; }
.cnv-md :is(h1, h2, h3, h4) { margin: 1em 0 0.4em; font-weight: 600; line-height: 1.3; }
.cnv-md h1 { font-size: 1.6em; }
.cnv-md h2 { font-size: 1.3em; }
.cnv-md h3 { font-size: 1.1em; }
.cnv-md :is(p, ul, ol, pre, blockquote, table) { margin: 0.6em 0; }
.cnv-md ul { padding-left: 1.4em; list-style: disc; }
.cnv-md ol { padding-left: 1.4em; list-style: decimal; }
.cnv-md li:has(> input, > p > input) { list-style: none; }
.cnv-md li input { margin: 0 0.45em 0 -1.35em; vertical-align: -0.1em; }
.cnv-md a { color: #6366f1; text-decoration: underline; text-underline-offset: 2px; }
.cnv-md code { padding: 0.1em 0.35em; border-radius: 4px; background: rgb(127 127 127 / 0.16); font: 0.9em ui-monospace, monospace; }
.cnv-md pre { padding: 10px 12px; overflow: auto; border-radius: 8px; background: rgb(127 127 127 / 0.12); }
.cnv-md pre code { padding: 0; background: none; }
.cnv-md blockquote { padding-left: 12px; border-left: 3px solid rgb(127 127 127 / 0.4); opacity: 0.85; }
.cnv-md img { max-width: 100%; }
.cnv-md :is(th, td) { padding: 4px 10px; border: 1px solid rgb(127 127 127 / 0.3); }
`;

export default {
  id: "markdown",
  name: "Markdown 节点",
  version: "1.1.0",
  description: "在画布中编辑与渲染 Markdown",
  css: CSS,
  nodes: [
    {
      type: "markdown:doc",
      title: "Markdown",
      icon: "📝",
      description: "编辑与渲染 Markdown",
      defaultSize: { width: 360, height: 300 },
      defaultMetadata: { content: "" },
      minimapColor: "#6366f1",
      hidePanel: true,
      interactionToggle: true,
      forceInteractive: ({ metadata }) => metadata.editing === true,
      // Hands on the Markdown source, not the rendered HTML.
      resource: ({ metadata }) => ({ kind: "text", text: metadata.content ?? "" }),
      toolbar: (ctx) => [editToggle(ctx, "md-toggle-edit", "Markdown")],
      Content,
    },
  ],
} satisfies PluginManifest;
