/*
 * Plays whole sessions of the canvas agent against a simulated page to test waiting for
 * generations and handling of local files. Time and files are stubs, so the waits take no real
 * time and every size in the answers follows from fixed numbers.
 */
import { expect, test } from "vitest";
import { AGENT, type AgentGenerationTask } from "#lib/desktop/agent.ts";
import type { WaitClock } from "../extensions/wait-for-nodes.ts";
import { CANVAS } from "../sessions/test-agent.ts";
import { node, startCanvasAgent } from "./played-canvas.ts";
import type { SessionFiles } from "./tools/files.ts";

test("the agent waits for what the page itself makes, and for long tasks, until all of it is there", async () => {
  let time = 0;
  let onLook = () => {};
  const clock: WaitClock = {
    now: () => time,
    // Moves the clock instead of waiting, then lets the test change the page, so that the next
    // look of the wait tool finds something new.
    async sleep(milliseconds) {
      time += milliseconds;
      onLook();
    },
  };
  const agent = await startCanvasAgent({ clock });
  const wait = async (...nodeIds: string[]) =>
    (await agent.call(["wait", { seconds: 300, reason: "pictures", nodeIds }]))[0];
  agent.tell({ nodes: [node("own", "image", { status: "loading" })] });
  onLook = () => {
    // Fires only if a sleep ends on exactly 40 seconds, which the "40s" in the answer then
    // confirms.
    if (time === 40_000) agent.tell({ nodes: [node("own", "image", { status: "success" })] });
  };
  expect(await wait("own")).toContain("等待结束（40s）：1 个节点全部到终态（成功 1、失败 0、超时 0）。");

  // The time of the update comes from the played clock at the moment of the call, not from the
  // real one.
  const task = (status: AgentGenerationTask["status"], terminal = false): AgentGenerationTask => ({
    ...{ ...CANVAS, nodeId: "film", source: "remote_media" },
    ...{ status, terminal, updatedAt: new Date(time).toISOString() },
  });
  const tellTasks = (...tasks: AgentGenerationTask[]) => agent.page.send(AGENT.setGenerationStatus.channel, tasks);
  tellTasks(task("pending"));
  onLook = () => tellTasks(task("succeeded", true));
  // The clock runs on from the first wait, so 5s is counted from the start of this one. "own" is
  // already done and "film" succeeds after the first sleep.
  expect(await wait("film", "own")).toContain("等待结束（5s）：2 个节点全部到终态（成功 2、失败 0、超时 0）。");
  await agent.stop();
});

test("files are read, looked at and placed by their handles", async () => {
  // The extension decides the kind, and any handle named "old" is unknown. The size of 6 MB lies
  // above the 5 MB of the expected warning.
  const find: SessionFiles["find"] = async (handle) => {
    const [name = "", extension] = handle.split(".");
    const kind = extension === "png" ? "image" : "pdf";
    if (name === "old") return { ok: false, error: "句柄不存在" };
    return { ok: true, file: { handle, name: handle, kind, mimeType: "", size: 6 * 2 ** 20 } };
  };
  const view = { mimeType: "image/jpeg", base64: "AAAA", width: 800, height: 600, sizeBytes: 1536 };
  const files: SessionFiles = {
    find,
    // Fails with its own arguments as the message, which lets the test see that the folder is
    // listed recursively when the call doesn't say so.
    listFolder: async (path, recursive) => ({ ok: false, error: `${path} ${recursive}` }),
    viewPicture: async () => ({ ...view, transformed: true, oversized: true }),
  };
  const agent = await startCanvasAgent({ files });
  const call = async (name: string, args: object) => (await agent.call([name, args]))[0];
  expect(await call("local_file_read", { handle: "a.png" })).toContain(
    "a.png (image, 1.5 KB 800x600)（已自动降采样/重压）\n[warning] 原图 6.00 MB 超过 5MB",
  );
  // The answer text alone wouldn't show that the picture reached the model, so the request itself
  // is searched for its data.
  expect(JSON.stringify(agent.model.requests.at(-1)?.body)).toContain("data:image/jpeg;base64,AAAA");
  expect(await call("local_file_read", { handle: "b.pdf" })).toContain("b.pdf (pdf, 6.00 MB)\nPDF 已上画布节点");
  expect(await call("local_folder_list", { path: "/a" })).toBe("读取文件夹失败：/a true");
  const handles = ["a.png", "b.pdf", "old.png", "c.png"];
  expect(await call("canvas_create_attachment_nodes", { handles })).toBe("已导入 2 张附件到白板");
  const placed = agent.page.pushes.map(({ args }) => args[0] as { kind: string; payload: unknown });
  // The lists must be equally long, so this also proves that neither b.pdf nor old.png was
  // imported.
  expect(placed.filter(({ kind }) => kind === "attachment_import").map(({ payload }) => payload)).toMatchObject([
    { type: "attachment_import", attachment: { handle: "a.png" } },
    { type: "attachment_import", attachment: { handle: "c.png" } },
  ]);
  await agent.stop();
});
