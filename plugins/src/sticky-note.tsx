/*
 * Draws a coloured note that shows its text or, while the editing flag in its metadata is set, a
 * field to change it. A double click sets the flag and leaving the field clears it, so no toolbar
 * button is needed. While the node is selected, a row of colour buttons stands below. Text and
 * colour live in the metadata as well, so each change goes out through updateMetadata and comes
 * back with the next drawing.
 */
import { contentOf, KEEPS_POINTER, useFieldRef } from "./sdk/node-texts.ts";
import type { NodeContext, PluginManifest } from "./sdk/types.ts";

const COLOURS = ["#fde68a", "#fecaca", "#fbcfe8", "#ddd6fe", "#bfdbfe", "#bbf7d0"];
/**
 * Also one of COLOURS, so that a new note has its button marked as pressed.
 */
const DEFAULT_COLOUR = "#fde68a";
const INK = "#3f3a2e";

function Content({ ctx }: { ctx: NodeContext }) {
  const { pluginColor, editing } = ctx.node.metadata;
  // Any string is taken as it is, even one that is not in COLOURS; then no button is marked. Other
  // values fall back to the default.
  const colour = typeof pluginColor === "string" ? pluginColor : DEFAULT_COLOUR;
  const text = contentOf(ctx);
  // Gives no ref when the note was already open as it mounted, so a canvas that opens with such a
  // note does not pull the focus there.
  const field = useFieldRef(ctx);
  const look = { flex: 1, minHeight: 0, font: "15px/1.5 inherit", color: INK, whiteSpace: "pre-wrap" } as const;
  return (
    <div
      style={{ display: "flex", flexDirection: "column", gap: 8, height: "100%", padding: 14, backgroundColor: colour }}
    >
      {editing ? (
        <textarea
          {...KEEPS_POINTER}
          ref={field}
          aria-label="便利贴"
          value={text}
          onChange={(event) => ctx.updateMetadata({ content: event.currentTarget.value })}
          onBlur={() => ctx.updateMetadata({ editing: false })}
          style={{ ...look, padding: 0, border: 0, outline: 0, resize: "none", background: "transparent" }}
        />
      ) : (
        <div style={{ ...look, overflow: "hidden", overflowWrap: "anywhere", opacity: text ? 1 : 0.55 }}>
          {text || "双击写点什么"}
        </div>
      )}
      {ctx.isSelected && (
        <div {...KEEPS_POINTER} style={{ display: "flex", gap: 6 }}>
          {COLOURS.map((one) => (
            <button
              key={one}
              type="button"
              aria-label={`颜色 ${one}`}
              aria-pressed={one === colour}
              onClick={() => ctx.updateMetadata({ pluginColor: one })}
              style={{
                width: 18,
                height: 18,
                borderRadius: 9,
                border: `2px solid ${one === colour ? INK : "rgb(63 58 46 / 0.25)"}`,
                background: one,
                cursor: "pointer",
              }}
            />
          ))}
        </div>
      )}
    </div>
  );
}

export default {
  id: "sticky-note",
  name: "便利贴节点",
  version: "1.1.0",
  description: "可自选颜色、双击编辑、拖动即可移动的便利贴",
  nodes: [
    {
      type: "sticky-note:note",
      title: "便利贴",
      icon: "📌",
      description: "彩色便利贴",
      defaultSize: { width: 240, height: 200 },
      defaultMetadata: { content: "", pluginColor: DEFAULT_COLOUR },
      minimapColor: "#f59e0b",
      hidePanel: true,
      // Only switches the mode; the field that appears then takes the focus through its ref.
      onDoubleClick: (ctx) => {
        ctx.updateMetadata({ editing: true });
        return true;
      },
      Content,
    },
  ],
} satisfies PluginManifest;
