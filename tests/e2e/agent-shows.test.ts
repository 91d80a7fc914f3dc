/*
 * Checks what the user sees while the agent works on the canvas: whether the view follows new
 * nodes, where typed words go, and which films a script plays. `ask` plans one turn with tool
 * calls, sends a prompt and returns when the turn is over. `follow` wraps it and waits until the
 * newest node is in view, answering with the ids that the next calls refer to. Positions are
 * measured in the real layout, so the tests depend on the size of the window and of the panel.
 */
import { beforeEach, expect, test } from "vitest";
import { planScenes } from "../stand-ins/text-model.ts";
import { button, control, openWith, ownProvider, page, startProgram, user } from "../support/running-program.ts";

const KEY = "shows";
startProgram({
  async prepare() {
    const models = { "gpt-image-2": "image", "sora-2": "video", one: "text" } as const;
    await openWith({ ...ownProvider(KEY, models), agentApiMode: "chat_completions" });
    await control("/__tasks", { key: KEY, state: "done" });
  },
});

const box = () => page.getByRole("textbox", { name: "Describe what to generate on the canvas…" });
const nodes = (type: string) => page.locator(`[data-node-type=${type}]`);

async function newCanvas(): Promise<void> {
  await page.evaluate(() => {
    location.hash = "#/projects";
  });
  await button("New project").first().click();
  await button("Create").click();
  await box().waitFor();
}
// Each test starts on an empty canvas, so that `nodes(type)` finds nothing from the one before.
beforeEach(newCanvas);

/** Sends a prompt in the agent's panel, at which the model calls these tools at once. */
async function ask(calls: [name: string, args: object][], meanwhile?: () => Promise<unknown>): Promise<void> {
  // With something to do meanwhile, the model holds back its calls for a while, so that the user's
  // move comes before the new node.
  const pause = meanwhile ? 3000 : 0;
  planScenes(KEY, [{ pause, say: "So.", calls: calls.map(([name, args]) => ({ name, args })) }, { say: "Done." }]);
  await box().click();
  await page.keyboard.type("Go on");
  await page.keyboard.press("Enter");
  // Send is also there before the turn begins. Without waiting for Stop first, the last wait could
  // pass at once, before the model was even asked.
  await button("Stop").waitFor();
  await meanwhile?.();
  await button("Send").waitFor();
}

/** The nodes of a type, in the order in which they came, with the part of each that is in view beside the panel. */
const seen = (type: string): Promise<{ id: string; part: number }[]> =>
  nodes(type).evaluateAll((found) => {
    // The panel covers the right side of the canvas, so the view ends where it begins, or at the
    // window's edge when there is none.
    const right = document.querySelector("[data-slot=agent-dock]")?.getBoundingClientRect().left ?? innerWidth;
    return found.map((node) => {
      const place = node.getBoundingClientRect();
      const across = Math.min(place.right, right) - Math.max(place.left, 0);
      const down = Math.min(place.bottom, innerHeight) - Math.max(place.top, 0);
      // Both sides are cut off at 0, or a node beyond the right and the lower edge would multiply
      // two negatives into a visible area. A node of 340 by 240 with 170 across and its full
      // height in view gives 170 * 240 / (340 * 240) = 0.5.
      const part = (Math.max(0, across) * Math.max(0, down)) / (place.width * place.height);
      return { id: node.getAttribute("data-node-id") ?? "", part };
    });
  });
const idsOf = async (type: string) => (await seen(type)).map(({ id }) => id);

/** Has the agent make something, and waits until the view has followed; answers with the new nodes. */
async function follow(type: string, ...calls: [name: string, args: object][]): Promise<string[]> {
  const before = await idsOf(type);
  // Read anew at each poll, since nodes come late and go on moving while the view follows.
  const fresh = async () => (await seen(type)).filter(({ id }) => !before.includes(id));
  await ask(calls);
  // Only the last of the new nodes has to be more than half in view. While there is none, 0 keeps
  // the poll going.
  await expect.poll(async () => (await fresh()).at(-1)?.part ?? 0).toBeGreaterThan(0.5);
  return (await fresh()).map(({ id }) => id);
}
const picture = (prompt: string, ...referenceNodeIds: string[]): [string, object] => [
  "canvas_generate_node",
  { prompt, referenceNodeIds },
];

test("who looks on sees each new thing, and who has looked elsewhere or writes keeps his view", async () => {
  const [photo = ""] = await follow("image", picture("A bay"));
  await follow("video", ["canvas_generate_node", { mode: "video", prompt: "It rains", referenceNodeIds: [photo] }]);
  // Three calls in one turn: the view has to end at the last picture and not stop at the first.
  await follow("image", picture("Dawn", photo), picture("Noon", photo), picture("Night", photo));

  // The first picture serves as a mark: when the view moves, its place on the screen changes.
  const place = () => nodes("image").first().boundingBox();
  // So far away that the view would have to move to show it.
  const far: [string, object] = ["canvas_create_node", { nodeType: "text", x: 4000, y: 4000 }];
  let before = await place();
  await ask([far], async () => {
    await page.mouse.move(300, 500);
    // The wheel moves the view during the pause. The new place is noted only after it has changed,
    // as the old one would make the comparison below fail.
    await page.mouse.wheel(0, 40);
    await expect.poll(place).not.toEqual(before);
    before = await place();
  });
  // Longer than the view waits before it moves.
  await page.waitForTimeout(1200);
  expect(await place()).toEqual(before);

  await newCanvas();
  await ask([far], async () => {
    // The second way to keep the view: the user doesn't move it, but is writing in a node when the
    // far one comes.
    await user.describePicture({ x: 400, y: 260 }, "A gull");
    // Its panel has come into view by then.
    await page.waitForTimeout(1000);
    before = await place();
  });
  await page.waitForTimeout(1200);
  expect(await place()).toEqual(before);
});

test("words typed after a press beside the canvas never go into the node that the agent has selected", async () => {
  await ask([["canvas_apply_ops", { ops: [{ type: "add_node", nodeType: "image", metadata: { prompt: "A bay" } }] }]]);
  const { x, y, height } = (await box().boundingBox()) ?? { x: 0, y: 0, height: 0 };
  // Entries of some menus are plain and those of others are radio items, so either role is
  // accepted.
  const choose = async (opener: string | RegExp, entry: string | RegExp) => {
    await button(opener).click();
    await page
      .getByRole("menuitem", { name: entry })
      .or(page.getByRole("menuitemradio", { name: entry }))
      .click();
  };
  // The names are more than notes: each goes to `expect` as the message, and tells which place let
  // the words through.
  const beside: Record<string, () => Promise<unknown>> = {
    "the answer": () => page.getByText("Done.").click(),
    "between the buttons of the agent's box": () => page.mouse.click(x + 150, y + height + 20),
    "its history": () => button("Chat history").click(),
    "its mode": () => choose(/^Select approval mode/, /^Full access/),
    "the resources": () => button("Canvas resources").click(),
    "the settings": async () => {
      await choose("Settings", "Models & API");
      await button("Close").click();
    },
    "the plug-ins": async () => {
      await choose("Add node", "Node plugins");
      await page.getByRole("tab", { name: "Local" }).click();
      await page.keyboard.press("Escape");
    },
    "the agent's box, which only closes a dialog": async () => {
      await button("View node information").click();
      await page.mouse.click(x + 20, y + 10);
    },
  };
  const prompt = page.getByRole("textbox", { name: "Describe the image you want to generate" });
  const press = () => nodes("image").click({ position: { x: 60, y: 40 } });
  for (const [place, work] of Object.entries(beside)) {
    await press();
    await prompt.waitFor();
    await work();
    // Letters that went astray would change the prompt, and Delete would remove the node or a
    // letter. The text read below shows either.
    await page.keyboard.type("yes");
    await page.keyboard.press("Delete");
    expect(await prompt.textContent(), place).toBe("A bay");
    await page.keyboard.press("Escape");
  }
  // The counterpart: Reset view belongs to the canvas, so words typed after it do reach the
  // selected node. It also shows that the loop above could have noticed them.
  await press();
  await button("Reset view").click();
  await page.keyboard.type(", lit");
  await expect.poll(() => prompt.textContent()).toBe("A bay, lit");
});

test("films that the agent makes of storyboards are those of their shots, after undo and redo too, and play to the end", async () => {
  const [scriptNodeId = ""] = await follow("script", [
    "canvas_generate_script",
    { instruction: "Ole at sea", storyboardFirst: true },
  ]);
  const ole = { scriptNodeId, group: "character", name: "Ole", generate: true };
  await follow("image", ["canvas_script_asset", ole]);
  await nodes("image").locator("img").first().waitFor();
  // `entityRefs` has to carry the name under which the character was made, here "Ole".
  const shots = ["He rows", "He rests"].map((description) => ({ description, duration: 3, entityRefs: ["Ole"] }));
  await ask([["canvas_script_replace_shots", { nodeId: scriptNodeId, shots }]]);
  const frames = await follow("image", ["canvas_script_generate_storyboards", { scriptNodeId }]);
  // One frame for each of the two shots.
  expect(frames).toHaveLength(2);
  for (const id of frames) await page.locator(`[data-node-id="${id}"] img`).first().waitFor();
  const film = (id: string): [string, object] => [
    "canvas_generate_node",
    { mode: "video", prompt: "He moves", referenceNodeIds: [id] },
  ];
  // One film for each frame, asked for in a single turn and in the order of the shots.
  const films = await follow("video", ...frames.map(film));
  await page.locator(`[data-node-id="${films[0]}"] video`).waitFor();
  // A second run adds another video node beside the first film, so the first shot has two films
  // and the second has one.
  const [again] = await follow("video", ["canvas_run_generation", { nodeId: films[0] }]);
  await page.locator(`[data-node-id="${again}"] video`).waitFor();

  // Takes the focus out of the agent's box, so that the keys below undo on the canvas instead of
  // in the text.
  await page.mouse.click(300, 880);
  // Two steps back and the same two forward: the canvas must end as it was, with the films still
  // tied to their shots.
  for (const key of ["Control+z", "Control+z", "Control+Shift+z", "Control+Shift+z"]) await page.keyboard.press(key);
  // The script came into the middle of the first view.
  await ask([["canvas_set_viewport", { viewport: { x: 0, y: 0, k: 1 } }]]);
  await nodes("script").dblclick({ position: { x: 60, y: 60 } });
  await page.getByRole("navigation", { name: "Script views" }).getByText("Preview & generate").click();
  // The first shot shows the newer of its two films; the second, chosen next, has a single one.
  await button("V2 / 2 versions").waitFor();
  await page.locator("[data-frame-shot-id]").nth(1).click();
  await button("V1 / 1 version").waitFor();
  // Some video has to be running before the end is waited for, so that a sequence that finishes
  // without playing doesn't pass.
  await button("Play full sequence").click();
  await expect
    .poll(() => page.locator("video").evaluateAll((all) => all.some((one) => !(one as HTMLVideoElement).paused)))
    .toBe(true);
  await page.getByText("Sequence finished").waitFor();
});
