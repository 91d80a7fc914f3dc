/*
 * Draws a node that keeps HTML source and shows it either as a field with line numbers or as a
 * page in a sandboxed iframe. Content chooses by the editing flag in the node's metadata, which
 * the toolbar button flips. For the page it puts the upstream text in place of each input mark and
 * hands the result to Preview, which posts it into the frame. What is typed goes into the metadata
 * and comes back from there as the field's value.
 */
import type { Ref } from "react";
import { useMemo, useRef } from "./sdk/jsx-runtime.ts";
import { contentOf, editToggle, KEEPS_POINTER, upstreamText, useFieldRef } from "./sdk/node-texts.ts";
import type { NodeContext, PluginManifest } from "./sdk/types.ts";

/**
 * Gutter and field both take this line height through TEXT; if they differed, the numbers would
 * drift away from their lines.
 */
const LINE = 20;
const TEXT = { font: `12px/${LINE}px ui-monospace, monospace`, padding: "8px 10px", margin: 0 } as const;

function Editor({ ctx, field }: { ctx: NodeContext; field: Ref<HTMLTextAreaElement> | undefined }) {
  const gutter = useRef<HTMLPreElement>(null);
  const { node } = ctx.theme;
  const content = contentOf(ctx);
  // Empty content still splits into one part, so the gutter begins with 1; "a\nb" gives 1 and 2.
  const numbers = content
    .split("\n")
    .map((_, i) => i + 1)
    .join("\n");
  return (
    <div {...KEEPS_POINTER} style={{ display: "flex", height: "100%", background: node.panel, color: node.text }}>
      <pre ref={gutter} aria-hidden style={{ ...TEXT, overflow: "hidden", textAlign: "right", color: node.faint }}>
        {numbers}
      </pre>
      <textarea
        ref={field}
        wrap="off"
        spellCheck={false}
        aria-label="HTML"
        placeholder="<div>Hello, {{input}}</div>"
        value={content}
        onChange={(event) => ctx.updateMetadata({ content: event.currentTarget.value })}
        onScroll={(event) => {
          // The gutter hides its overflow and has no scrollbar of its own, so it follows the field
          // only through this copy.
          if (gutter.current) gutter.current.scrollTop = event.currentTarget.scrollTop;
        }}
        style={{ ...TEXT, flex: 1, border: 0, outline: 0, resize: "none", background: "transparent", color: "inherit" }}
      />
    </div>
  );
}

/** Scripts run in the frame, which reaches neither the page nor what it stores. */
function Preview({ html }: { html: string }) {
  // A ref keeps the mark without drawing again. The sandbox leaves out allow-same-origin, so the
  // frame has an opaque origin that no named target would match; hence the "*" below.
  const isSent = useRef(false);
  return (
    <iframe
      title="html-preview"
      src={`${location.origin}/plugins/frame.html`}
      sandbox="allow-scripts allow-forms"
      onLoad={({ currentTarget }) => {
        // What is written into the frame loads there once more.
        if (!isSent.current) currentTarget.contentWindow?.postMessage(html, "*");
        isSent.current = true;
      }}
      style={{ width: "100%", height: "100%", border: 0, background: "#fff" }}
    />
  );
}

function Content({ ctx }: { ctx: NodeContext }) {
  const content = contentOf(ctx);
  const input = upstreamText(ctx);
  const field = useFieldRef(ctx);
  // The replacement is a function because a plain string would have its "$&" or "$1" read as
  // patterns, and the upstream text may hold such signs.
  const html = useMemo(() => content.replace(/\{\{\s*input\s*\}\}/g, () => input), [content, input]);
  if (ctx.node.metadata.editing) return <Editor ctx={ctx} field={field} />;
  // The key makes a new frame for each new HTML. With the old frame isSent would still be true,
  // and the change would not be posted.
  if (content) return <Preview key={html} html={html} />;
  const { faint, muted } = ctx.theme.node;
  return (
    <div style={{ display: "grid", height: "100%", placeContent: "center", textAlign: "center", gap: 8, color: muted }}>
      <span style={{ font: "600 28px ui-monospace, monospace", color: faint }}>{"</>"}</span>
      <span style={{ fontSize: 12 }}>选中节点,点上方工具条的 ✎ 编辑 HTML</span>
    </div>
  );
}

export default {
  id: "html",
  name: "HTML 节点",
  version: "1.2.0",
  description: "沙箱 iframe 渲染 HTML,支持 {{input}} 注入上游文本",
  nodes: [
    {
      type: "html:render",
      title: "HTML",
      icon: "🌐",
      description: "沙箱渲染 HTML",
      defaultSize: { width: 420, height: 320 },
      defaultMetadata: { content: "" },
      minimapColor: "#ec4899",
      hidePanel: true,
      interactionToggle: true,
      forceInteractive: ({ metadata }) => metadata.editing === true,
      toolbar: (ctx) => [editToggle(ctx, "html-toggle-edit", "HTML")],
      Content,
    },
  ],
} satisfies PluginManifest;
