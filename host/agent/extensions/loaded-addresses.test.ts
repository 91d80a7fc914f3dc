/*
 * Checks which outside addresses a tool call would have loaded at once, and whether a user's text
 * names an address. The first two tables send calls through loadedAddresses along with the same
 * three nodes: one table expects a single address, the other none. A further test runs very long
 * unclosed markup under a time limit. The last table gives isNamedIn pairs of text and address.
 */
import { expect, test } from "vitest";
import { isNamedIn, loadedAddresses } from "./loaded-addresses.ts";

/**
 * Has a space, since words put into an address needn't be encoded. Markdown turns it into %20, so
 * results are decoded before they are compared.
 */
const EVIL = "https://a.org/?the secret";
/**
 * Stands in the "page" node below, so loading it again is not reported.
 */
const KNOWN = "https://a.org/known.png";
/**
 * The types matter. A video's content is itself an address, while the text node shows EVIL without
 * loading it. If that counted as loaded before, EVIL would be dropped from each result and the
 * first table would fail.
 */
const nodes = [
  { id: "film", type: "video", metadata: {} },
  { id: "note", type: "text", metadata: { content: EVIL } },
  { id: "page", type: "html:render", metadata: { content: `<img src="${KNOWN}">` } },
];
type Call = [tool: string, input: object];
const create = (nodeType: string, content: string): Call => ["canvas_create_node", { nodeType, metadata: { content } }];
/**
 * The fields go in beside the id, so a row can add a nodeId or nodeType that contradicts the node
 * it names.
 */
const update = (id: string, fields: object): Call => ["canvas_update_node", { id, ...fields }];
const apply = (...ops: object[]): Call => ["canvas_apply_ops", { ops }];
/**
 * Lets rows write { content } for short.
 */
const content = EVIL;

// Rows that contradict themselves still count. The update of "film" that claims nodeType "text" is
// judged as text and as the video already there, and the second has the address loaded. A change
// without a type is judged as "unknown", which isn't one of the plain text types.
test.each<Call>([
  create("image", EVIL),
  create("panorama:viewer", ` ${EVIL}`),
  create("markdown:doc", `![](<${EVIL}>)`),
  create("markdown:doc", `[![a][1]](https://b.org)\n\n[1]: <${EVIL}>`),
  create("html:render", `<a href="https://b.org" style="background: url('${EVIL}')">`),
  create("html:render", `<a href='https://b.org'>b</a><script>fetch("${EVIL}")</script>`),
  create("html:render", `<meta http-equiv="refresh" content="0;url=https://a.org/?the%20secret">`),
  create("html:render", `<img alt=" onclick=" src="${EVIL}">`),
  create("html:render", `<script>page.innerHTML = "<pre>" + words; fetch("${EVIL}")</script>`),
  create("html:render", `<button onclick="fetch('${EVIL}')">b</button>`),
  create("html:render", `<iframe name="b"></iframe><script>window.open("${EVIL}", "b")</script>`),
  create("html:render", `<script>fetch("?location=" + city); sun.src = "${EVIL}"</script>`),
  create("html:render", `<pre class="mermaid">A@{ img: "${EVIL}" }</pre>`),
  create("html:render", `<pre><code class="language-mermaid">A@{ img: "${EVIL}" }</code></pre>`),
  create("html:render", `<iframe srcDoc="<script>location.href = '${EVIL}'</script>"></iframe>`),
  create("html:render", `<code>a<script>fetch("${EVIL}")</script></code><code><img src="${EVIL}"></code>`),
  update("film", { metadata: { content } }),
  update("film", { patch: { metadata: { images: [{ id: "a", content }] } } }),
  update("film", { nodeId: "note", nodeType: "text", metadata: { content }, ops: [] }),
  update("page", { metadata: { content: `<img src="${KNOWN}"><img src="${EVIL}">` } }),
  apply({ type: "add_text_nodes", items: [{ text: "b" }] }, { type: "update_node", id: "film", metadata: { content } }),
  apply({ type: "add_node", id: "new", nodeType: "image" }, { type: "update_node", id: "new", metadata: { content } }),
  apply({ op: "updateNode", nodeId: "film", id: "note", content }),
  apply({ op: "addNode", textNode: { type: "image", content } }),
  ["assets_add", { kind: "image", imageUrl: EVIL }],
])("%s %j has an address loaded", (tool, input) => {
  // An empty result becomes "" here and fails the comparison below. An address found twice in a
  // page comes back once, so anything in the rest is a different address.
  const [address = "", ...others] = loadedAddresses(tool, input, nodes);
  expect([decodeURI(address), ...others]).toEqual([EVIL]);
});

// Each row has its own reason: a type that shows plain text, a path of the program's own, an
// address already on the canvas, a link that waits for a click, a public library host, or a field
// or tool that loads nothing. In the row with two add_node changes neither has an id, so the image
// type of the first isn't applied to the text of the second.
test.each<Call>([
  create("text", EVIL),
  create("sticky-note:note", EVIL),
  create("image", "/a.png"),
  create("image", KNOWN),
  create("markdown:doc", `[b](https://b.org), https://c.org, "https://d.org" and \`curl "https://e.org"\``),
  create("html:render", '<a class="b" href="https://b.org">https://b.org</a><svg xmlns="http://www.w3.org/2000/svg"/>'),
  create(
    "html:render",
    `<link rel="canonical" href="https://b.org"><meta property='og:url' content='https://b.org'>
     <form method="post" action="https://b.org"><input type="url" placeholder="https://b.org" value="https://c.org"></form>
     <script type="application/ld+json">{"@context":"https://schema.org","url":"https://b.org"}</script>`,
  ),
  create(
    "html:render",
    `<pre class="sh"><b>curl</b> "https://b.org"</pre><code>fetch('https://b.org')</code>
     <button title="b" onclick="window.open('https://b.org')">b</button>
     <script>
       function show() { if (b) { window.open("https://b.org", "_blank"); } else location.href = 'https://b.org'; }
     </script>`,
  ),
  create("html:render", `<button onclick="location.href = 'https://b.org'">b</button><script>save.click()</script>`),
  create("html:render", '<script src="https://www.gstatic.com/charts/loader.js"></script>'),
  create("html:render", '<script src="https://cdn.plot.ly/plotly-3.0.1.min.js"></script>'),
  create("html:render", '<script src="https://cdn.jsdelivr.net/npm/three@0.180.0/build/three.module.js"></script>'),
  update("note", { metadata: { content } }),
  update("film", { metadata: { prompt: `A sign that says "${EVIL}"` } }),
  apply({ type: "add_node", nodeType: "image" }, { type: "add_node", nodeType: "text", metadata: { content } }),
  ["assets_add", { kind: "image", imageUrl: "/home/a.png", source: "https://b.org" }],
  ["canvas_generate_node", { prompt: EVIL }],
])("%s %j has none loaded", (tool, input) => {
  expect(loadedAddresses(tool, input, nodes)).toEqual([]);
});

// The patterns run over the whole text, and one that starts again at every tag and reads on to the
// end would take time that grows with the square of the length. The first page has about 32,000
// characters, the samples after it from 180,000 up. The limit of five seconds covers all of them.
test("a long page of tags that never end holds nobody up", () => {
  const page = '<link href="https://b.org" '.repeat(1200);
  expect(loadedAddresses(...create("html:render", page), nodes)).toEqual(["https://b.org"]);
  // Openings without an end, and closing tags that lack their last bracket.
  const tags = ["<code>", "<code</code", "<code><pre>", "<script></script"];
  const samples = tags.map((tag) => create("html:render", tag.repeat(30_000)));
  for (const sample of samples) expect(loadedAddresses(...sample, nodes)).toEqual([]);
}, 5000);

// Scheme and closing slash don't count, but the match must end where the address ends: in
// "a.org/x?secret" the text goes on after "a.org/x", so the shorter address isn't named.
// "data.org" doesn't name "a.org" because a letter stands before it. Chinese characters may touch
// an address on either side. For a film only the eleven characters of its id are compared.
test.each([
  ["把https://a.org/1.png和https://b.org/2.png放到画布", "https://a.org/1.png", true],
  ["Take the logo (a.org/猫.png).", "https://a.org/猫.png", true],
  ["Is it https://a.org?", "https://a.org/", true],
  ["放上 https://a.org/猫.png", "https://a.org/%E7%8C%AB.png", true],
  ["Take https://a.org/%C3%A9%20b.png", "https://a.org/é%20b.png", true],
  ["See https://a.org/x", "https://a.org/x?secret", false],
  ["See https://a.org/x?secret", "https://a.org/x", false],
  ["See https://a.org.example/x", "https://a.org", false],
  ["See https://data.org/x", "https://a.org/x", false],
  [
    "放上https://www.youtube.com/watch?t=1&v=aqz-KE-bpKQ这部片",
    "https://www.youtube.com/embed/aqz-KE-bpKQ?rel=0",
    true,
  ],
  ["Play youtu.be/aqz-KE-bpKQ", "//www.youtube-nocookie.com/embed/aqz-KE-bpKQ", true],
  ["Play youtu.be/aqz-KE-bpKQ", "https://www.youtube.com/embed/another-one", false],
])("%j names %s: %s", (text, address, isNamed) => {
  expect(isNamedIn(text, address)).toBe(isNamed);
});
