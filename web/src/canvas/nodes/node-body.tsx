/*
 * Chooses what is drawn inside a node's frame. `NodeBody` first lets the node's state decide
 * between an overlay and its content, then `OwnBody` goes by the type, and types that aren't built
 * in are looked up in the registry. As `NodeBody` is memoized, a body is drawn again for new props
 * or for what it subscribes to itself.
 */
import { memo } from "react";
import { assertNever } from "../../lib/assert-never.ts";
import { getNodeTypeDefinition, useNodeTypeRegistryVersion } from "../../project/model/node-registry.ts";
import { isBuiltinNodeType } from "../../project/model/node-types.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { ConfigNodePanel } from "../config-node/config-node-panel.tsx";
import { batchCount } from "../open/view/node-extent.ts";
import { FileBody } from "./bodies/file-body.tsx";
import { GroupBody } from "./bodies/group-body.tsx";
import { EmptyImageBody, ImageBody } from "./bodies/image-body.tsx";
import { AudioBody, VideoBody } from "./bodies/player-bodies.tsx";
import { FailedOverlay, GeneratingOverlay, MissingPluginBody } from "./bodies/status-bodies.tsx";
import { TextBody, type TextBodyProps } from "./bodies/text-body.tsx";
import { useNodeContext } from "./node-context.ts";

export type BodyKind = "own" | "loading" | "failed";

/** Stacks show the state of each of their entries; any other node shows its own before its content. */
export function bodyKindOf(node: CanvasNode): BodyKind {
  const { status, texts = [] } = node.metadata;
  if (node.type === "image" && batchCount(node) > 1) return "own";
  // After an error a stack of texts keeps its own body only if an entry has content: two empty
  // entries give "failed", an empty and a written one give "own". In any other state one entry is
  // enough.
  if (node.type === "text" && texts.length > 0 && (status !== "error" || texts.some((item) => item.content))) {
    return "own";
  }
  if (status === "loading") return "loading";
  return status === "error" ? "failed" : "own";
}

/** The body of a type that isn't the canvas's own. */
function ExtensionBody({ node }: { node: CanvasNode }) {
  // The value isn't used. The subscription draws this body again when the registry changes, so
  // that the lookup below finds a type that came later, or misses one that was taken away.
  useNodeTypeRegistryVersion((state) => state.version);
  const isComplete = useNodeTypeRegistryVersion((state) => state.isComplete);
  const ctx = useNodeContext(node);
  const Content = getNodeTypeDefinition(node.type)?.Content;
  if (Content) return <Content ctx={ctx} />;
  // Until the registry is complete the type may still arrive, so nothing is drawn rather than a
  // false report of a missing plugin.
  return isComplete && <MissingPluginBody type={node.type} />;
}

function OwnBody(props: TextBodyProps) {
  const { node, isExpanded } = props;
  if (!isBuiltinNodeType(node.type)) return <ExtensionBody node={node} />;
  switch (node.type) {
    case "text":
      return <TextBody {...props} />;
    case "image":
      return <ImageBody node={node} isExpanded={isExpanded} />;
    case "config":
      return <EmptyImageBody />;
    case "video":
      return <VideoBody node={node} />;
    case "audio":
      return <AudioBody node={node} />;
    case "file":
      return <FileBody node={node} />;
    case "group":
      return <GroupBody node={node} />;
    default:
      // Keeps the switch exhaustive: a new builtin type without a case of its own leaves
      // `node.type` wider than never, and the type check fails here.
      return assertNever(node.type);
  }
}

/** What stands inside a node's frame. Selecting or hovering the node doesn't draw it again. */
export const NodeBody = memo(function NodeBody(props: TextBodyProps) {
  const { node } = props;
  // Comes before the state is looked at, so a config node keeps its panel while it is loading or
  // has failed.
  if (node.type === "config") return <ConfigNodePanel nodeId={node.id} />;
  switch (bodyKindOf(node)) {
    case "loading":
      return <GeneratingOverlay node={node} />;
    case "failed":
      return <FailedOverlay node={node} />;
    case "own":
      return <OwnBody {...props} />;
  }
});
