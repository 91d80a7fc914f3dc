import { expect, test } from "vitest";
import { loadedAddresses, type NodeOf } from "./loaded-addresses.ts";

const A = "https://a.org/?secret";
const KNOWN = "https://a.org/known.css";
const nodes: Record<string, ReturnType<NodeOf>> = {
  film: { type: "video", metadata: {} },
  note: { type: "text", metadata: {} },
  page: { type: "html:render", metadata: { content: `<link href="${KNOWN}">` } },
};
const create = (nodeType: string, content: string) =>
  ["canvas_create_node", { nodeType, metadata: { content } }] as const;
const update = (id: string, metadata: object) => ["canvas_update_node", { id, metadata }] as const;
const script = `<a class="x" href="https://b.org">b</a> <svg xmlns="http://www.w3.org/2000/svg"/> <script>fetch("${A}")`;

test.each([
  [...create("image", A), [A]],
  [...create("text", A), []],
  [...create("sticky:note", `${A} is nice`), []],
  [...create("panorama:viewer", ` ${A}`), [A]],
  [...create("markdown:doc", "as the paper says (https://b.org)"), []],
  [...create("markdown:doc", `[b](https://b.org), https://c.org and ![](${A})`), [A]],
  [...update("page", { content: script }), [A]],
  [...update("page", { content: `<link href="${KNOWN}"><img src="${A}">` }), [A]],
  [...update("film", { prompt: A, content: "\\\\a.org\\?secret" }), ["\\\\a.org\\?secret"]],
  [...update("film", { content: "/a.mp4" }), []],
  [...update("note", { content: A }), []],
  [
    "canvas_apply_ops",
    {
      ops: [
        { type: "add_text_nodes", items: [{ text: A }] },
        { op: "updateNode", nodeId: "film", content: A },
      ],
    },
    [A],
  ],
  [
    "canvas_apply_ops",
    {
      ops: [
        { type: "add_node", id: "new", nodeType: "a:b" },
        { id: "new", patch: { metadata: { html: `<img src=${A}>` } } },
      ],
    },
    [A],
  ],
  ["canvas_update_node", { id: "film", nodeType: "text", metadata: { content: A } }, [A]],
  ["canvas_apply_ops", { ops: [{ op: "addNode", textNode: { type: "a:b", content: `![](${A})` } }] }, [A]],
  [
    "canvas_apply_ops",
    {
      ops: [
        { type: "add_node", nodeType: "a:b" },
        { type: "add_text_nodes", items: [{ text: A }] },
      ],
    },
    [],
  ],
  ["assets_add", { imageUrl: A, note: "https://b.org" }, [A]],
  ["assets_add", { imageUrl: "/home/a.png" }, []],
] as const)("%s %j loads %j", (tool, input, addresses) => {
  expect(loadedAddresses(tool, input, (id) => nodes[String(id)])).toEqual(addresses);
});
