import { Component, type ComponentType, type ErrorInfo, type ReactNode } from "react";
import { useCanvas } from "../canvas/open/canvas-context.ts";
import { watchPress } from "../canvas/open/gestures/press.ts";
import { messageOf } from "../lib/message-of.ts";
import type { NodeContext } from "../project/model/node-context.ts";
import type { NodeTypeDefinition } from "../project/model/node-registry.ts";
import type { CanvasNode, NodeResource } from "../types/canvas.ts";
import { translate } from "../ui/i18n/runtime.ts";

interface GuardProps {
  pluginId: string;
  /** After a change of what is drawn it is tried again. */
  subject: unknown;
  children: ReactNode;
}

/** What a plug-in's component draws, or the reason why it can't. */
class Guard extends Component<GuardProps, { error?: unknown }> {
  override state: { error?: unknown } = {};
  static getDerivedStateFromError(error: unknown) {
    return { error: error ?? true };
  }
  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error("[plugin]", this.props.pluginId, error, componentStack);
  }
  override componentDidUpdate({ subject }: GuardProps) {
    if (this.state.error !== undefined && subject !== this.props.subject) this.setState({ error: undefined });
  }
  override render() {
    const { error } = this.state;
    if (error === undefined) return this.props.children;
    return (
      <div className="flex h-full flex-col items-center justify-center gap-1 p-4 text-center text-muted-foreground text-xs">
        <span className="text-danger">{translate("canvas.plugins.broken")}</span>
        <span className="line-clamp-3 break-words">{messageOf(error)}</span>
      </div>
    );
  }
}

/**
 * A component of its own for each activation: what failed once is drawn anew after the plug-in was mended. Whoever
 * presses something in it works in its node, also when the plug-in keeps the press to itself.
 */
const guardedComponent = <P extends { ctx: NodeContext }>(pluginId: string, Own: ComponentType<P>): ComponentType<P> =>
  function PluginPart(props: P) {
    const canvas = useCanvas();
    return (
      <Guard pluginId={pluginId} subject={props.ctx}>
        <div className="contents" onPointerDownCapture={(event) => watchPress(canvas, event, props.ctx.node.id)}>
          <Own {...props} />
        </div>
      </Guard>
    );
  };

/** What a node lends to others is drawn and sent by them. */
const isResource = (value: NodeResource | null | undefined): boolean =>
  value?.kind === "text"
    ? typeof value.text === "string"
    : typeof value?.url === "string" && ["image", "video", "audio"].includes(value.kind);

/** The canvas calls these while it draws: a plug-in's mistake may cost its own node, never the canvas. */
export function guardDefinition(definition: NodeTypeDefinition, pluginId: string): NodeTypeDefinition {
  const told = new Set<string>();
  const tell = (name: string, error: unknown) => {
    if (!told.has(name)) console.error("[plugin]", pluginId, definition.type, name, error);
    told.add(name);
  };
  const guarded = <A extends unknown[], R>(name: string, call: ((...args: A) => R) | undefined, otherwise: R) =>
    call &&
    ((...args: A): R => {
      try {
        return call.apply(definition, args);
      } catch (error) {
        tell(name, error);
        return otherwise;
      }
    });
  const { Content, Panel } = definition;
  const readToolbar = (ctx: NodeContext) =>
    (definition.toolbar?.(ctx) ?? []).filter(Boolean).map((item) => ({
      ...item,
      onClick: guarded(`toolbar ${item.id}`, item.onClick, undefined) ?? (() => {}),
    }));
  const readResource = (node: CanvasNode) => {
    const resource = definition.resource?.(node);
    return isResource(resource) ? resource : null;
  };
  return {
    ...definition,
    ...(Content && { Content: guardedComponent(pluginId, Content) }),
    ...(Panel && { Panel: guardedComponent(pluginId, Panel) }),
    toolbar: guarded("toolbar", definition.toolbar && readToolbar, []),
    forceInteractive: guarded("forceInteractive", definition.forceInteractive, false),
    keepAspectRatio: guarded("keepAspectRatio", definition.keepAspectRatio, false),
    resource: guarded("resource", definition.resource && readResource, null),
    onDoubleClick: guarded("onDoubleClick", definition.onDoubleClick, false),
  };
}
