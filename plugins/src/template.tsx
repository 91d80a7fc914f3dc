/*
 * Draws a small text node with its own edit button and a second button that makes a new text node
 * from it. The text lives in the metadata, while the editing state is local to the component.
 * Without text of its own the node shows what flows in from upstream, and a hint if that is empty
 * too. The derived node is added and linked through one list of operations.
 */
import { useState } from "./sdk/jsx-runtime.ts";
import { contentOf, KEEPS_POINTER, takeFocus, upstreamText } from "./sdk/node-texts.ts";
import type { NodeContext, PluginManifest } from "./sdk/types.ts";

function Content({ ctx }: { ctx: NodeContext }) {
  // Kept here and not in the metadata, so the field is closed whenever the node mounts. It opens
  // only by a click, which is why it may take the focus each time.
  const [isEditing, setEditing] = useState(false);
  const { text, muted, stroke } = ctx.theme.node;
  const content = contentOf(ctx);
  const button = { padding: "4px 10px", borderRadius: 8, border: `1px solid ${stroke}`, cursor: "pointer" };
  // Copies only the node's own content; upstream text that is merely on display does not go along.
  const derive = () => {
    const { id: source, position, height } = ctx.node;
    // Source "a" on a canvas of 3 nodes gives "template-a-3". The id is made here because the
    // second operation must name the node that the first one adds.
    const id = `template-${source}-${ctx.getNodes().length}`;
    // The new node goes 40 below this one: at y 100 with a height of 200 it lands at 340.
    void ctx.applyOps([
      {
        type: "add_node",
        id,
        nodeType: "text",
        title: "衍生节点",
        position: { x: position.x, y: position.y + height + 40 },
        metadata: { content, status: "success" },
      },
      { type: "connect_nodes", fromNodeId: source, toNodeId: id },
    ]);
  };
  return (
    <div style={{ display: "flex", flexDirection: "column", gap: 10, height: "100%", padding: 14, color: text }}>
      {isEditing ? (
        <textarea
          {...KEEPS_POINTER}
          ref={takeFocus}
          aria-label="模板"
          placeholder="输入内容…"
          value={content}
          onChange={(event) => ctx.updateMetadata({ content: event.currentTarget.value })}
          style={{ flex: 1, border: 0, outline: 0, resize: "none", background: "transparent", color: "inherit" }}
        />
      ) : (
        <div
          style={{ flex: 1, overflow: "hidden", whiteSpace: "pre-wrap", fontSize: 13, color: content ? text : muted }}
        >
          {content || upstreamText(ctx) || "点“编辑”写点什么,或连一个上游文本节点"}
        </div>
      )}
      <div {...KEEPS_POINTER} style={{ display: "flex", gap: 8, fontSize: 12 }}>
        <button type="button" style={button} onClick={() => setEditing(!isEditing)}>
          {isEditing ? "完成" : "编辑"}
        </button>
        <button type="button" style={button} onClick={derive}>
          衍生文本
        </button>
      </div>
    </div>
  );
}

export default {
  id: "template",
  name: "模板节点",
  version: "1.0.0",
  description: "插件起步模板:改我。",
  nodes: [
    {
      type: "template:node",
      title: "模板",
      icon: "✨",
      description: "起步示例节点",
      defaultSize: { width: 280, height: 200 },
      defaultMetadata: { content: "" },
      minimapColor: "#8b5cf6",
      // As with deriving, upstream text on display is not passed on.
      resource: ({ metadata }) => ({ kind: "text", text: metadata.content ?? "" }),
      Content,
    },
  ],
} satisfies PluginManifest;
