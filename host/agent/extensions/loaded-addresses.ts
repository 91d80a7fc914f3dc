import { marked } from "marked";
import { fieldsOf, isText } from "#lib/agent/plain.ts";
import type { AgentCanvasNode } from "#lib/desktop/agent-canvas.ts";
import { PAGE_ADDRESS } from "../../page-address.ts";

/** Libraries and fonts that web pages use. What is asked of them nobody else gets to know. */
const PUBLIC_HOSTS = [
  "ajax.googleapis.com",
  "cdn.jsdelivr.net",
  "cdn.plot.ly",
  "cdn.tailwindcss.com",
  "cdnjs.cloudflare.com",
  "code.jquery.com",
  "d3js.org",
  "fonts.googleapis.com",
  "fonts.gstatic.com",
  "unpkg.com",
  "www.gstatic.com",
  // The names of SVG and its like, which nobody asks for.
  "www.w3.org",
];

/** As a browser reads it, which minds neither line breaks nor slashes of the wrong kind. */
function isOutside(text: string): boolean {
  const url = URL.parse(text, PAGE_ADDRESS);
  if (!url || !["http:", "https:"].includes(url.protocol)) return false;
  return !url.href.startsWith(PAGE_ADDRESS) && !PUBLIC_HOSTS.includes(url.hostname);
}

/** Its addresses wait for a click, are text in a field, or only tell search engines of the page. */
const QUIET_TAG = /<(?:a|form|input|meta|link)\s[^<>]*/gi;
const QUIET_ADDRESS = /\b(?:href|action|content|placeholder|value)\s*=\s*(["'])(?:https?:)?\/\/.*?\1/gis;
const QUIET_SCRIPT = /<script type="application\/ld\+json">.*?(?:<\/script>|$)/gis;

/** In steps that each read a page once: it may be long, and the whole host waits. */
const withoutQuiet = (html: string): string =>
  html
    .replace(QUIET_SCRIPT, "")
    .replace(QUIET_TAG, (tag) =>
      /^<link/i.test(tag) && !/\srel=.canonical\b/i.test(tag) ? tag : tag.replace(QUIET_ADDRESS, ""),
    );

const TAG = /<[a-z](?:[^=>]+|=\s*"[^"]*"|=\s*'[^']*'|=)*>?/gi;
/** A script, code that is shown as it stands, or a tag. */
const PART = new RegExp(
  `<(script|style)\\b.*?(?:</\\1\\b|$)|<(code|pre)\\b[^<]*(?:<(?!/?(?:script|style|\\2)\\b)[^<]*)*</\\2\\b|${TAG.source}`,
  "gis",
);
/** Goes nowhere: the frame of a page can neither leave it nor open windows. */
const LEAVING =
  /(?<![\w.])(?:window\.(?:open\(|location\s*=)|(?:window\.)?location\.(?:href\s*=|assign\(|replace\())\s*(["'`])(?:https?:)?\/\/[^"'`]*\1(?!\s*,(?!\s*["'`]_blank["'`]))/g;
/** Draws what its code says, or holds pages of its own, which can leave. */
const SHOWING_CODE = /mermaid|srcdoc/i;

/** Without code that is only shown, and where a page can't go. */
function withoutIdle(html: string): string {
  if (SHOWING_CODE.test(html)) return html;
  const tagsOf = (sample: string) => (sample.match(TAG) ?? []).join("");
  return html.replace(PART, (part, _, sample?: string) => (sample ? tagsOf(part) : part)).replace(LEAVING, "");
}

/** In quotes, in `url(…)` or behind `src=`. */
const LOADED = /(?<=(["'`]))(?:https?:)?\/\/.+?(?=\1)|(?<=\burl\(|\b(?:src|url)=)(?:https?:)?\/\/[^\s"')>]+/gis;

/** Nodes of these types show their text as it is. */
const PLAIN_TEXTS: unknown[] = ["text", "sticky-note:note", "template:node"];

/** What a node of this type asks for as soon as it has this content. */
function loadedBy(type: unknown, content: string): string[] {
  if (PLAIN_TEXTS.includes(type)) return [];
  const isDocument = type === "html:render" || type === "markdown:doc";
  if (!isDocument && isOutside(content)) return [content.trim()];
  const html = type === "markdown:doc" ? marked.parse(content, { async: false }) : content;
  const text = html.replaceAll("&amp;", "&");
  return (withoutQuiet(isDocument ? withoutIdle(text) : text).match(LOADED) ?? []).filter(isOutside);
}

/** Stacks and 3D models have more of them further inside. */
function contentsIn(value: unknown): string[] {
  if (typeof value !== "object" || value === null) return [];
  return Object.entries(value).flatMap(([name, inner]) =>
    name === "content" && isText(inner) ? [inner] : contentsIn(inner),
  );
}

type Node = Pick<AgentCanvasNode, "id" | "type" | "metadata">;
type Change = Record<string, unknown>;

/** What the node of a change may be: whatever that says, the node may be there already, or come with the same list. */
function typesOf(change: Change, list: readonly Change[], nodes: readonly Node[]): unknown[] {
  // Changes in their earlier form name it elsewhere.
  if (!isText(change.type)) return ["unknown"];
  const made = list.filter((one) => one === change || (isText(change.id) && one.id === change.id));
  const there = nodes.filter(({ id }) => id === change.id);
  return [...made.map(({ nodeType }) => nodeType), ...there.map(({ type }) => type)].filter(isText);
}

const loadedByChanges = (list: readonly Change[], nodes: readonly Node[]): string[] =>
  list.flatMap((change) =>
    typesOf(change, list, nodes).flatMap((type) => contentsIn(change).flatMap((content) => loadedBy(type, content))),
  );

function loadedByCall(tool: string, input: Change, nodes: readonly Node[]): string[] {
  switch (tool) {
    case "assets_add":
      return [input.imageUrl, input.videoUrl].filter(isText).filter(isOutside);
    case "canvas_create_node":
      return loadedByChanges([{ ...input, type: "add_node" }], nodes);
    case "canvas_update_node":
      return loadedByChanges([{ ...input, type: "update_node" }], nodes);
    case "canvas_apply_ops":
      return loadedByChanges(Array.isArray(input.ops) ? input.ops.map((op) => fieldsOf(op) ?? {}) : [], nodes);
    default:
      return [];
  }
}

/**
 * The outside addresses that the program would load at once because of a call, but for those that the canvas has loaded
 * before. The agent may have put anything into them.
 */
export function loadedAddresses(tool: string, input: unknown, nodes: readonly Node[]): string[] {
  const loaded = new Set(loadedByCall(tool, fieldsOf(input) ?? {}, nodes));
  if (loaded.size === 0) return [];
  const before = nodes.flatMap(({ type, metadata }) => contentsIn(metadata).flatMap((held) => loadedBy(type, held)));
  return [...loaded].filter((address) => !before.includes(address));
}

/** Browsers and models write letters like "é" and "猫" as bytes, or not. */
const readable = (text: string): string =>
  text.replace(/(?:%[89a-f][\da-f])+/gi, (bytes) => {
    try {
      return decodeURIComponent(bytes);
    } catch {
      return bytes;
    }
  });

/** Whoever names the page of a film names its player. */
const PLAYER = /^(?:https?:)?\/\/(?:www\.)?youtube(?:-nocookie)?\.com\/embed\/([\w-]{11})(?:\?[\w=&-]*)?$/i;

/** Whether a text names just this address, neither a longer nor a shorter one. */
export function isNamedIn(text: string, address: string): boolean {
  const film = PLAYER.exec(address)?.[1];
  if (film && /\byoutu\.?be/i.test(text) && new RegExp(`[/=]${film}(?![\\w-])`).test(text)) return true;
  const exactly = readable(address)
    .replace(/^https?:\/\/|\/$/gi, "")
    .replace(/\W/g, "\\$&");
  return new RegExp(`(?<![\\w.@-])${exactly}(?![./?#&=:@%+~-]*\\w)`).test(readable(text));
}
