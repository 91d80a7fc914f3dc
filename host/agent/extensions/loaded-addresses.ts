import { fieldsOf, isText } from "#lib/agent/plain.ts";
import type { AgentCanvasNode } from "#lib/desktop/agent-canvas.ts";
import { PAGE_ADDRESS } from "../../page-address.ts";

/** As a browser reads it, which minds neither line breaks nor slashes of the wrong kind. */
function isOutside(text: string): boolean {
  const url = URL.parse(text, PAGE_ADDRESS);
  return url !== null && ["http:", "https:"].includes(url.protocol) && !url.href.startsWith(PAGE_ADDRESS);
}

/** What a plug-in shows may load each address in its text, but for links: those wait for the user. */
const LINK = /(?<=<a\s[^>]*)href\s*=\s*(?:"[^"]*"|'[^']*')|(?<!!\[[^\]]*)\]\([^)]*\)/gi;
const NAMED =
  /(?:^(?=\s*\S+\s*$)|["'`=]|(?:\burl|\])\(|\]:)\s*<?((?:https?:|\/\/)(?!\/\/www\.w3\.org\/)[^\s"'`<>)]+)/gi;
const namedIn = (text: string) => Array.from(text.replace(LINK, "").matchAll(NAMED), ([, address = ""]) => address);

/** The addresses that a node asks for as soon as it holds this. */
function loadedBy(type: unknown, held: unknown): string[] {
  const found: string[] = [];
  JSON.stringify(held, (field, value: unknown) => {
    if (!isText(value) || type === "text") return value;
    if (isText(type) && type.includes(":")) found.push(...namedIn(value));
    else if (field === "content" && isOutside(value)) found.push(value.trim());
    return value;
  });
  return found;
}

export type NodeOf = (nodeId: unknown) => Pick<AgentCanvasNode, "type" | "metadata"> | undefined;

const CHANGES_NODES = ["canvas_create_node", "canvas_update_node", "canvas_apply_ops"];

/** What the program would load at once because of a call. The agent may have put anything into such an address. */
export function loadedAddresses(tool: string, input: unknown, nodeOf: NodeOf): string[] {
  const { imageUrl, videoUrl, ops = input } = fieldsOf(input) ?? {};
  if (tool === "assets_add") return [imageUrl, videoUrl].filter(isText).filter(isOutside);
  if (!CHANGES_NODES.includes(tool)) return [];
  const changes = [ops].flat().map((op) => fieldsOf(op) ?? {});
  const madeBy = (op: Record<string, unknown>) =>
    tool === "canvas_create_node" || op.type === "add_node" ? op.nodeType : fieldsOf(op.textNode)?.type;
  /** What the node is and what the list makes of it, whatever a change of it claims. */
  const typesOf = (op: Record<string, unknown>) => {
    const nodeId = op.id ?? op.nodeId;
    const made = nodeId === undefined ? [] : changes.filter(({ id }) => id === nodeId).map(madeBy);
    const types = [madeBy(op), nodeOf(nodeId)?.type, ...made].filter(Boolean);
    return types.length > 0 ? new Set(types) : [undefined];
  };
  return changes.flatMap((op) => {
    const node = nodeOf(op.id ?? op.nodeId);
    const before = loadedBy(node?.type, node?.metadata);
    return [...typesOf(op)].flatMap((type) => loadedBy(type, op)).filter((address) => !before.includes(address));
  });
}
