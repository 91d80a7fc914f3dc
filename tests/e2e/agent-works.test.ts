import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { NODE_FIELDS } from "../../web/src/project/model/node-fields.ts";
import type { RemoteMediaTask } from "../../web/src/types/remote-task.ts";
import type { ScriptRecord } from "../../web/src/types/script.ts";
import type { FormPart } from "../stand-ins/contract.ts";
import { makePicture } from "../stand-ins/media.ts";
import { planScenes } from "../stand-ins/text-model.ts";
import {
  button,
  control,
  openWith,
  ownProvider,
  page,
  restart,
  standIns,
  startProgram,
} from "../support/running-program.ts";

/**
 * A function, because the settings are needed twice: at the start, and again after the test that
 * rewrites the stored ones.
 */
const prepare = () =>
  openWith(
    ownProvider("mine", { "gpt-image-2": "image", "gpt-5.5": "text", "sora-2": "video", "gpt-4o-mini-tts": "audio" }),
  );
startProgram({ env: () => ({ "SERVICE_fal-catalog": "http://127.0.0.1:9" }), prepare });
const asked = (key: string) => standIns.requests.filter((request) => request.key === key);

/**
 * The `apiKey` is also the name under which `planScenes` queues the model's turns and `asked`
 * finds its requests, so all three must change together.
 */
const AGENT = {
  credentialMode: "byok",
  model: "gpt-5.5",
  apiKey: "agent",
  apiFormat: "openai",
  agentApiMode: "chat_completions",
  supportsImageInput: true,
} as const;
let sessionId = "";
let canvas = "";

/**
 * Changes only the fragment, so the document stays loaded and pending work goes on. It doesn't
 * wait for the new view; callers wait for an element of it where that matters.
 */
const goTo = (hash: string) =>
  page.evaluate((to) => {
    location.hash = to;
  }, hash);

/** A new canvas with a conversation of its own. */
beforeEach(async () => {
  await goTo("#/projects");
  await button("New project").first().click();
  await button("Create").click();
  await button("Add node").waitFor();
  // Read only after "Add node" has appeared, since until then the address may still be that of the
  // project list.
  canvas = new URL(page.url()).hash;
  sessionId = await page.evaluate(
    async (config) => {
      // "#/canvas/p1/c1?x" gives "p1" and "c1". Without a match both are empty strings.
      const [, projectId = "", canvasId = ""] = /canvas\/([^/]+)\/([^/?]+)/.exec(location.href) ?? [];
      const agent = window.lumavane?.agent;
      if (!agent) throw new Error("no agent");
      await agent.setModelConfig(config);
      const session = await agent.createSession({ scope: { projectId, canvasId } });
      // No test answers a request for approval, so a tool that asked for one would hold up its
      // run.
      await agent.setApprovalMode(session.sessionId, "full_access");
      return session.sessionId;
    },
    { ...AGENT, baseUrl: `${standIns.url}/v1` },
  );
});

type Call = { name: string; args: object };
const call = (name: string, args: object = {}): Call => ({ name, args });
/**
 * All operations travel in one call and so get one common answer, which counts the applied and the
 * skipped ones.
 */
const ops = (...list: object[]) => call("canvas_apply_ops", { ops: list });
/**
 * The caller chooses the id, so later operations of the same list and the page's selectors can
 * name the node without reading an answer first.
 */
const add = (id: string, nodeType = "image") => ({ type: "add_node", id, nodeType, title: id });

interface Message {
  role: string;
  content: string | { text?: string; image_url?: { url: string } }[];
}
/** What the model has read since the prompt. */
const read = (): Message[] => {
  // The last request is enough, because each request of a chat carries the conversation so far.
  // Before any request the list is empty.
  const { messages = [] } = (asked("agent").at(-1)?.body ?? {}) as { messages?: Message[] };
  // The content may be a string or a list of parts, and turning it into JSON searches both. The
  // phrase must be the one that `work` sends; if it is missing, the index is -1 and only the last
  // message remains.
  return messages.slice(messages.findLastIndex(({ content }) => JSON.stringify(content).includes("Go on")));
};
const textOf = ({ content }: Message) =>
  typeof content === "string" ? content : content.map(({ text = "" }) => text).join("");

/**
 * `work` reads the answers as soon as this resolves, so it counts on the run being over by then.
 */
const prompt = (text: string) =>
  page.evaluate(([id, said]) => window.lumavane?.agent.prompt(id, said), [sessionId, text] as const);

/** Has the model call these tools one after another, those of a list at once; answers with what each of them said. */
async function work(...calls: (Call | Call[])[]): Promise<string[]> {
  // Only the panel tells of the canvas before a prompt. Without it that happens in the first moments of the run.
  planScenes("agent", [{ say: "So.", pause: 150, calls: [call("canvas_get_selection")] }]);
  // Each argument becomes one turn of the model: `work(a, [b, c])` plans the turns [a] and [b, c],
  // then "Done.", which calls nothing and so ends the run.
  planScenes("agent", [...calls.map((one) => ({ calls: [one].flat() })), { say: "Done." }]);
  expect(await prompt("Go on")).toEqual({ ok: true });
  const answers = read().filter(({ role }) => role === "tool");
  // The first answer belongs to the `canvas_get_selection` planned above, so the rest line up with
  // the caller's calls.
  return answers.slice(1).map(textOf);
}
interface Node {
  id: string;
  type: string;
  title: string;
  metadata: Record<string, unknown>;
}
/**
 * This is a run of the model too: afterwards `read` shows this run and no longer the one before
 * it, and it can't be used while another run is going on.
 */
async function nodes(): Promise<Node[]> {
  const [state = ""] = await work(call("canvas_get_state"));
  return JSON.parse(state).nodes;
}
/**
 * Takes the first id in the answer. The bare word "image" in "已创建 image 生成节点 image-…" doesn't
 * match, because a hyphen and 21 characters must follow. Without an id the result is empty.
 */
const idIn = (answer = "") => /\b(?:image|text|video|audio)-[\w-]{21}/.exec(answer)?.[0] ?? "";
const wait = (...nodeIds: string[]) => call("wait", { seconds: 60, reason: "the result", nodeIds });

test("what it lays out is one step back, and the user goes on typing", async () => {
  await work(ops(add("a"), add("b"), { type: "select_nodes", ids: [] }));
  await page.locator("[data-node-id=a]").click();
  // Hides the outer `prompt` within this test; `work` still calls the outer one.
  const prompt = page.getByRole("textbox", { name: "Describe the image you want to generate" });
  await prompt.click();
  const pair = (fromNodeId: string, toNodeId: string) => ({ fromNodeId, toNodeId });
  // Not awaited, so the calls run during the typing: 42 characters at 60 ms each take about two
  // and a half seconds.
  const working = work(
    call("canvas_connect_nodes", { connections: [pair("a", "b")] }),
    call("canvas_connect_nodes", { connections: [pair("a", "b"), pair("b", "a")] }),
    call("canvas_create_text_nodes", { items: [{ text: "One" }, { text: "Two" }] }),
    call("canvas_generate_text", { prompt: "Something" }),
  );
  await page.keyboard.type("A lighthouse on a rock in the sea, at dusk", { delay: 60 });
  // The second call repeats a→b and adds b→a, hence one applied and one skipped.
  expect(await working).toEqual([
    "已连接 1 对节点",
    "已应用 1 条；跳过 1 条：连线已存在",
    "已批量创建 2 个文本节点",
    expect.stringContaining("并触发"),
  ]);
  // Typed without another click, so it lands in the text only if the new nodes have left the focus
  // and the cursor where they were.
  await page.keyboard.type(".");
  expect(await prompt.textContent()).toBe("A lighthouse on a rock in the sea, at dusk.");
});

test("two notes go with one step back", async () => {
  await work(call("canvas_create_text_nodes", { items: [{ text: "One" }, { text: "Two" }] }));
  const notes = page.locator("[data-node-type=text]");
  await expect.poll(() => notes.count()).toBe(2);
  // Pressed once. If each note were a step of its own, one of them would remain.
  await page.keyboard.press("Control+z");
  await expect.poll(() => notes.count()).toBe(0);
});

test("a picture that the page itself waits for is followed to its end, and asked for once", async () => {
  const begin = Date.now();
  const [started] = await work(call("canvas_generate_node", { prompt: "A bay [pause 12000]" }));
  // The picture takes 12 seconds, so an answer within 9 shows that the tool returns before the
  // picture is there.
  expect(Date.now() - begin).toBeLessThan(9000);
  const nodeId = idIn(started);
  expect(started).toContain(`已创建 image 生成节点 ${nodeId} 并开始生成`);
  // The order matters: the second run has to be asked for while the first is still going, and only
  // then is the end awaited.
  const [refused, ended] = await work(call("canvas_run_generation", { nodeId }), wait(nodeId));
  expect(refused).toContain("已有进行中任务（running）");
  expect(ended).toContain("成功 1");
  // The refused run must not have reached the service.
  expect(asked("mine").filter(({ path }) => path === "/v1/images/generations")).toHaveLength(1);
});

test("a finished text stays with its name, and the agent finds the new one", async () => {
  const [written] = await work(call("canvas_generate_text", { prompt: "First", title: "Slogan" }));
  const nodeId = idIn(written);
  const [, again] = await work(wait(nodeId), call("canvas_run_generation", { nodeId, prompt: "Second" }));
  // The new id stands between the phrase and the full-width colon: "结果写入新节点 text-1：" gives
  // "text-1".
  const resultId = /结果写入新节点 (\S+?)：/.exec(again ?? "")?.[1] ?? "";
  expect(resultId).not.toBe(nodeId);
  const [ended] = await work(wait(resultId));
  expect(ended).toContain("成功 1");
  // Compared in order: the first node keeps its title and text, and the second run adds a node
  // after it without taking over the title.
  const contents = (await nodes()).map(({ id, title, metadata }) => [id, title, metadata.content]);
  expect(contents).toEqual([
    [nodeId, "Slogan", expect.stringContaining("First")],
    [resultId, expect.not.stringContaining("Slogan"), expect.stringContaining("Second")],
  ]);
});

test("a film is awaited wherever the user goes meanwhile", async () => {
  // Holds the film in progress until the test itself sets the state to "done".
  await control("/__tasks", { key: "mine", state: "running" });
  const [started] = await work(call("canvas_generate_node", { mode: "video", prompt: "A boat" }));
  // Begun while the canvas is open and left pending, so that the film ends only after the user has
  // gone elsewhere.
  const waiting = work(wait(idIn(started)));
  await goTo("#/");
  await control("/__tasks", { key: "mine", state: "done" });
  expect((await waiting)[0]).toContain("成功 1");
});

test("a closed canvas takes what needs no user, and the rest when it opens", async () => {
  await goTo("#/");
  const [answer] = await work(
    ops(add("a"), { type: "run_generation", nodeId: "a" }, { type: "select_nodes", ids: ["a"] }),
  );
  // Three operations, three outcomes: the node is added, the generation is refused because it
  // needs the open canvas, and the selection is queued. The last two both count as skipped.
  expect(answer).toBe(
    "已应用 1 条；跳过 2 条：目标白板未打开，无法执行 run_generation；请让用户打开该白板后重试、目标白板未打开，操作已排队，将在打开白板时应用；请勿重试该操作",
  );
  await goTo(canvas);
  // No further call is made, so the highlight can only come from the queued selection.
  await page.locator("[data-node-id=a] [data-highlighted]").waitFor();
});

/** Lets the films that are being made run out of time, as if the page had waited for half an hour. */
async function letTimeRunOut() {
  await page.evaluate(async () => {
    const answerOf = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    const database = await answerOf(indexedDB.open("lumavane"));
    const key = "lumavane:remote_media_tasks";
    for (let isLate = false; !isLate; ) {
      // An IndexedDB transaction closes once it has no request pending, so nothing but its own
      // requests may be awaited between this line and the `put`.
      const store = database.transaction("app_state", "readwrite").objectStore("app_state");
      const list = JSON.parse(await answerOf(store.get(key)));
      // Checked before the change, so the loop ends only when the deadlines of an earlier round
      // have outlived the page's own writing. An empty list would pass at once, so the film's task
      // must already be stored.
      isLate = list.state.tasks.every((task: RemoteMediaTask) => task.deadlineAt === task.submittedAt + 1);
      for (const task of list.state.tasks) task.deadlineAt = task.submittedAt + 1;
      await answerOf(store.put(JSON.stringify(list), key));
      // After a look at a film the page writes its own list once more.
      await new Promise((resolve) => setTimeout(resolve, 1000));
    }
    // The page reads the changed list only when it starts anew.
    location.reload();
  });
}

test("what may still come from a service is neither deleted nor paid once more", async () => {
  await control("/__tasks", { key: "mine", state: "running" });
  // A GET looks at a task and a POST orders something new, so the two counts tell following a film
  // from paying for one.
  const looks = () => asked("mine").filter(({ method }) => method === "GET").length;
  const lookedBefore = looks();
  const [started] = await work(
    call("canvas_generate_node", { mode: "video", prompt: "A whale" }),
    ops(add("a"), add("b")),
  );
  const film = idIn(started);
  // Once the page has looked at the film, its task is there for `letTimeRunOut` to change.
  await expect.poll(looks).toBeGreaterThan(lookedBefore);
  await letTimeRunOut();
  await page.getByText("timed out", { exact: false }).first().waitFor({ timeout: 60_000 });
  const paid = () => asked("mine").filter(({ method }) => method === "POST").length;
  const before = paid();
  // Tries to wipe the traces of the remote task by hand. The node must still say that it timed
  // out.
  await work(
    ops({ type: "update_node", id: film, metadata: { remoteTask: null, status: "idle", errorDetails: null } }),
  );
  await page.locator(`[data-node-id="${film}"]`).getByText("timed out", { exact: false }).waitFor();
  const remove = call("canvas_delete_nodes", { ids: ["a", "b", film] });
  // The film blocks the whole deletion, "a" and "b" included, which is why three nodes are left
  // below. Even `force` doesn't start it again.
  const [kept, refused] = await work(remove, call("canvas_run_generation", { nodeId: film, force: true }));
  await goTo("#/");
  // The same deletion once more with the canvas closed, which has to give the same answer.
  const [keptToo] = await work(remove);
  expect([kept, keptToo]).toEqual(Array(2).fill(expect.stringContaining(`操作未生效：节点 ${film} 存在失败/超时`)));
  expect(refused).toContain("上一个远端任务为 timed_out");
  expect(await nodes()).toHaveLength(3);
  expect(paid()).toBe(before);
});

const FILE = { backend: "project-file", projectId: "p", assetId: "a", relativePath: "a.png", revision: 1 };
/** What models have written into fields that hold something else. */
const ODD = [
  ...[null, "", "x", "asset-1", "loading", "error", 0, -1, 2.5, 1e308, true, false, [], [null], ["x"], {}],
  ...[
    { id: "1" },
    [{ id: "1" }],
    [{ id: "1", content: 5, errorDetails: {} }],
    [{ id: "1", status: "?", content: "x" }],
  ],
  ...[FILE, { ...FILE, projectId: 5 }, { assetRef: "x" }, { assetRef: FILE, views: 5 }, { text: "x", sent: "y" }],
  ...[{ id: "t", status: "pending" }, { output: { status: "generating", shots: 5 } }, { models: null }],
];

test("whatever a model writes into nodes, each can be worked on, here and after a restart", async () => {
  const types = ["image", "text", "video", "audio", "file", "script", "3d"];
  // The ids equal the types, so a node can be found by its type. Four nodes go in the upper row
  // and three in the lower, spaced out so that `clickAll` can reach each one.
  await work(
    ops(
      ...types.map((type, index) => ({
        ...add(type, type),
        position: { x: (index % 4) * 600, y: index < 4 ? 0 : 700 },
      })),
      ...types.slice(1).map((fromNodeId) => ({ type: "connect_nodes", fromNodeId, toNodeId: "image" })),
      { type: "set_viewport", viewport: { x: 80, y: 100, k: 0.2 } },
    ),
  );
  // A list with options that no model has is refused as a whole.
  const fields = [...NODE_FIELDS.keys()].filter((field) => field !== "providerOptions");
  // A fixed start makes every run pick the same values, so a failure can be repeated. The first
  // step gives 26 × 48271 = 1255046, and 1255046 % 7 = 2 picks "video". One more or one fewer call
  // changes all the picks after it.
  let seed = 26;
  const pick = <T>(list: readonly T[]) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return list[seed % list.length] as T;
  };
  const clickAll = async () => {
    for (const type of types) {
      await page.locator(`[data-node-id="${type}"] .node-box`).click({ position: { x: 20, y: 8 } });
      // The highlight proves that the node still reacts to a click; Escape then clears the way for
      // the next one.
      await page.locator(`[data-node-id="${type}"] [data-highlighted]`).waitFor();
      await page.keyboard.press("Escape");
    }
  };
  // Two rounds write into the open canvas and the third into the closed one. Each round then
  // leaves the canvas and returns, so that the nodes are drawn anew from the odd values.
  for (const place of [canvas, canvas, "#/projects"]) {
    await goTo(place);
    const odd = fields.map((field) => ({ type: "update_node", id: pick(types), metadata: { [field]: pick(ODD) } }));
    expect(await work(ops(...odd))).toEqual([expect.stringMatching(/^已应用 \d+ 条；跳过 \d+ 条：metadata /)]);
    await goTo("#/projects");
    await button("New project").first().waitFor();
    await goTo(canvas);
    await clickAll();
  }
  expect((await nodes()).map(({ id }) => id)).toEqual(types);
  // Now the nodes have to come from what was stored.
  await restart();
  await goTo("#/projects");
  await button("New project").first().waitFor();
  await goTo(canvas);
  await clickAll();
});

/** Drops a picture on the canvas that no encoder makes much smaller. */
const dropLargePicture = () =>
  page.evaluate(async () => {
    const surface = new OffscreenCanvas(4096, 2048);
    const image = new ImageData(4096, 2048);
    // `getRandomValues` fills at most 65,536 bytes at a time. Of the 512 blocks the first 410
    // become noise, about 26.9 million bytes. Three quarters of that is colour, some 20 million
    // bytes that don't compress, hence the 19,000,000 expected of the file.
    for (let at = 0; at < image.data.length; at += 65_536) {
      if (at < image.data.length * 0.8) crypto.getRandomValues(image.data.subarray(at, at + 65_536));
    }
    // Makes every pixel opaque, since a canvas loses colour precision where the alpha is low.
    for (let at = 3; at < image.data.length; at += 4) image.data[at] = 255;
    surface.getContext("2d")?.putImageData(image, 0, 0);
    const data = new DataTransfer();
    const blob = await surface.convertToBlob();
    data.items.add(new File([blob], "large.png", { type: "image/png" }));
    const target = document.querySelector(".canvas-surface");
    const place = { bubbles: true, cancelable: true, clientX: 500, clientY: 300, dataTransfer: data };
    for (const name of ["dragenter", "dragover", "drop"]) target?.dispatchEvent(new DragEvent(name, place));
    return blob.size;
  });

/**
 * Takes the last picture shown to the model since the prompt. Without one, `mimeType` is undefined
 * and `bytes` is empty.
 */
const shownPicture = () => {
  const parts = read().flatMap(({ content }) => (typeof content === "string" ? [] : content));
  const [, mimeType, data = ""] =
    /^data:(.+?);base64,(.*)$/.exec(parts.findLast((part) => part.image_url)?.image_url?.url ?? "") ?? [];
  return { mimeType, bytes: Buffer.from(data, "base64") };
};

test("a large picture is seen small, or as its own file", async () => {
  const size = await dropLargePicture();
  expect(size).toBeGreaterThan(19_000_000);
  await page.locator("[data-node-type=image] img").first().waitFor();
  const [picture] = await nodes();
  const look = (detail?: string) => call("view_image", { nodeId: picture?.id, ...(detail && { detail }) });
  const [seen] = await work(look());
  expect(seen).toContain("（2048x1024，");
  const { mimeType, bytes } = shownPicture();
  // Where a JPEG begins its frame stand height and width.
  const frame = bytes.indexOf(Buffer.from([0xff, 0xc0]));
  // After the two marker bytes come a length of two bytes and a precision of one, so the height is
  // at offset 5 and the width at 7.
  expect([mimeType, bytes.readUInt16BE(frame + 7), bytes.readUInt16BE(frame + 5)]).toEqual(["image/jpeg", 2048, 1024]);
  const [own] = await work(look("original"));
  expect(own).toContain("（4096x2048，");
  // The same number of bytes as the dropped file, so nothing was encoded again.
  expect(shownPicture().bytes).toHaveLength(size);
});

test("the library takes what fits, ends at once what doesn't, and tells of no sounds", async () => {
  await page.evaluate(
    async (files) => {
      for (const [title, mimeType] of files) {
        await window.lumavane?.libraryAssets.write({ name: title, title, mimeType, bytes: new Uint8Array([1]) });
      }
    },
    Object.entries({ "wind.mp3": "audio/mpeg", "bay.png": "image/png", "waves.mp4": "video/mp4" }),
  );
  // Announces 600 MiB but sends a single byte and never ends. Only a refusal based on the
  // announced length can come quickly; reading to the end would hang.
  const huge = createServer((_, response) => response.writeHead(200, { "content-length": 600 * 2 ** 20 }).write("x"));
  await new Promise<void>((resolve) => huge.listen(0, "127.0.0.1", resolve));
  const imageUrl = `http://127.0.0.1:${(huge.address() as AddressInfo).port}/x.png`;
  // An address that the user hasn't named would wait for his yes.
  planScenes("agent", [{ say: "Which one?" }]);
  await prompt(imageUrl);
  // Each "x" is one byte, so 2 ** 20 characters are exactly 1 MiB and still fit, while one more is
  // refused.
  const text = (length: number) => call("assets_add", { kind: "text", title: "t", content: "x".repeat(length) });
  const begin = Date.now();
  const answers = await work(
    text(2 ** 20),
    text(2 ** 20 + 1),
    call("assets_add", { kind: "image", title: "huge", imageUrl }),
    call("assets_list"),
  );
  expect(Date.now() - begin).toBeLessThan(20_000);
  expect(answers).toEqual([
    expect.stringContaining("已添加素材 t"),
    "添加素材失败：文本素材超过 1MB 上限",
    "添加素材失败：素材超过 500MB 大小上限",
    expect.stringContaining('"total":3'),
  ]);
  const { assets } = JSON.parse(answers[3] ?? "") as { assets: { title: string }[] };
  expect(assets.map(({ title }) => title).sort()).toEqual(["bay.png", "t", "waves.mp4"]);
  // The unfinished response would otherwise keep its connection, and with it the server, open.
  huge.closeAllConnections();
  huge.close();
});

test("a script gets its characters, shots and key frames, each of them once", async () => {
  const [drawn] = await work(call("canvas_generate_node", { prompt: "A boy" }));
  const picture = idIn(drawn);
  await work(wait(picture));

  // What comes next names the script, so it is planned while the model waits.
  const writing = work(
    call("canvas_generate_script", { instruction: "A day at sea", storyboardFirst: true }),
    call("wait", { seconds: 5, reason: "an idea" }),
  );
  // The request that makes the model wait already carries the answer of the tool before it, so the
  // id can be read while the run is still going.
  const scriptId = () => /已创建脚本节点 (script-[\w-]{21})/.exec(JSON.stringify(read()))?.[1] ?? "";
  await expect.poll(scriptId).not.toBe("");
  const nodeId = scriptId();
  const script = async () => (await nodes()).find(({ id }) => id === nodeId)?.metadata.script as ScriptRecord;
  const shots = (...entityRefs: string[]) =>
    call("canvas_script_replace_shots", {
      nodeId,
      shots: [1, 2, 3].map((no) => ({ description: `Shot ${no}`, duration: 5, entityRefs })),
    });
  const asset = { scriptNodeId: nodeId, group: "character", name: "小明", refNodeIds: [picture] };
  await writing;
  expect((await script()).output.status).toBe("idle");
  // The character has to exist before shots can refer to it. The same list sent twice keeps the
  // identity of its three shots, and an unknown name is reported.
  const answers = await work(call("canvas_script_asset", asset), shots("小明"), shots("小明"), shots("小红"));
  expect(answers).toEqual([
    expect.stringContaining("已绑定 1 个画布参考图"),
    expect.stringContaining("已替换脚本节点"),
    expect.stringContaining("沿用 3 条旧镜头身份"),
    expect.stringContaining("实体引用未找到：小红"),
  ]);
  const { output } = await script();
  // Still three shots with one reference each: the lists replaced one another instead of adding
  // up, and the one with the unknown name left no mark.
  expect(output.shots.map(({ no, entityRefs }) => [no, entityRefs.length])).toEqual([
    [1, 1],
    [2, 1],
    [3, 1],
  ]);

  // The second prompt is a single space, which counts as empty, so two are written and the answer
  // names the second shot as skipped.
  const prompts = output.shots.map(({ shotId }, index) => ({ shotId, finalPrompt: index === 1 ? " " : "Final" }));
  const [compiled] = await work(call("canvas_script_compile_prompts", { nodeId, prompts }));
  expect(compiled).toContain(`已回写 2 条；跳过（未找到镜头或 finalPrompt 为空）：${output.shots[1]?.shotId}`);

  const frames = call("canvas_script_generate_storyboards", { scriptNodeId: nodeId });
  await goTo("#/");
  // With the canvas closed nothing may be submitted, so all three key frames are still due when it
  // opens.
  expect((await work(frames))[0]).not.toContain("已提交");
  await goTo(canvas);
  await button("Add node").waitFor();
  const edits = () => asked("mine").filter(({ path }) => path === "/v1/images/edits");
  const before = edits().length;
  // The inner list puts both calls in one turn, so the second comes right after the first and must
  // find nothing left to submit.
  const [first, second] = await work([frames, frames]);
  expect(first).toContain("已提交 3 个镜头的分镜关键帧生成");
  expect(second).toBe("没有待生成的分镜关键帧");
  await expect.poll(() => edits().length).toBe(before + 3);
  for (const { body } of edits().slice(before)) {
    // The one file is the character's reference picture, which each shot refers to.
    expect((body as FormPart[]).filter((part) => "filename" in part)).toHaveLength(1);
  }
});

test("a node gets the model that suits it, and no options that its model doesn't know", async () => {
  // The stored settings are changed below, and later tests need the usual ones back even if this
  // one fails.
  onTestFinished(prepare);
  await page.evaluate(() => {
    const key = "lumavane:ai_config_store";
    const stored = JSON.parse(localStorage.getItem(key) ?? "");
    const { channels } = stored.state.config;
    // Put first and made the default, this model would be the obvious choice, but it works from a
    // picture and the node has only a prompt.
    channels[0].models.unshift({ name: "bay/image-to-image", capability: "image" });
    stored.state.config.imageModel = "own::bay/image-to-image";
    localStorage.setItem(key, JSON.stringify(stored));
    location.reload();
  });
  await button("Add node").waitFor();
  const options = { version: 2, models: {} };
  const [, refused] = await work(
    call("canvas_generate_node", { prompt: "A bay" }),
    call("canvas_create_node", { nodeType: "image", metadata: { providerOptions: options } }),
  );
  expect(refused).toContain("fal_options_version");
  // A list of one node also shows that the refused call created none.
  expect(await nodes()).toMatchObject([{ metadata: { model: "own::gpt-image-2" } }]);
});

test("files of the conversation come on its canvas, open or not, and stay there", async () => {
  await goTo("#/");
  const pictures = ["one", "two"].map((name) => ({
    name: `${name}.png`,
    mimeType: "image/png",
    data: makePicture(name),
  }));
  const files = [...pictures, { name: "plan.pdf", mimeType: "application/pdf", data: Buffer.from("%PDF-1.4") }];
  // A Buffer can't be handed to the page as it is, so each file travels as a data URL. `size`
  // counts the raw bytes, not the longer base64 text.
  const registered = await page.evaluate(([id, list]) => window.lumavane?.agent.registerFiles(id, list), [
    sessionId,
    files.map(({ data, ...file }) => ({
      ...file,
      size: data.length,
      dataUrl: `data:${file.mimeType};base64,${data.toString("base64")}`,
    })),
  ] as const);
  // The handles are taken in the order in which the files were given.
  const [one, two, plan] = registered?.map(({ handle }) => handle) ?? [];
  const answers = await work(
    call("canvas_create_attachment_nodes", { handles: [one, two] }),
    call("canvas_import_attachment", { handle: plan }),
  );
  expect(answers[0]).toContain("已导入 2 张附件到白板");
  await expect.poll(async () => (await nodes()).map(({ type }) => type)).toEqual(["image", "image", "file"]);
  await restart();
  await goTo(canvas);
  await expect.poll(() => page.locator("[data-node-type=image] img").count()).toBe(2);
  expect(await page.locator("[data-node-type=file]").count()).toBe(1);
});
