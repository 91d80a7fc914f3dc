import { access, mkdir, readFile, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import type { AgentFileDescriptor } from "../../web/src/lib/desktop/agent.ts";
import { chatGptKey } from "../stand-ins/chatgpt.ts";
import { planScenes, type Scene } from "../stand-ins/text-model.ts";
import { type KeyStore, startKeyStore } from "../support/key-store.ts";
import {
  button,
  openWith,
  ownProvider,
  page,
  program,
  restart,
  standIns,
  startProgram,
} from "../support/running-program.ts";

const KEY = "knows";
const CREDENTIALS = ".lumavane/agent/chatgpt-auth.enc.json";
let keyStore: KeyStore;

beforeAll(async () => {
  keyStore = await startKeyStore();
  // Vitest runs the returned function as the clean-up when the tests of this module are over.
  return () => keyStore.stop();
});
startProgram({
  // A function, because `keyStore` is filled only once the hook above has run.
  env: () => ({ ...keyStore.env, "SERVICE_chatgpt-sign-in": standIns.url, SERVICE_chatgpt: standIns.url }),
  prepare: () => openWith(ownProvider(KEY, { one: "text" })),
});

const call = (name: string, args: unknown): Scene => ({ calls: [{ name, args }] });
const inHome = (path: string) => join(program.home, path);

async function newCanvas(): Promise<void> {
  await page.evaluate(() => {
    location.hash = "#/projects";
  });
  await button("New project").first().click();
  await button("Create").click();
  await button("Add node").waitFor();
}
async function send(text: string): Promise<void> {
  await page.getByRole("textbox", { name: "Describe what to generate on the canvas…" }).click();
  await page.keyboard.type(text);
  await page.keyboard.press("Enter");
}
const panel = () => page.locator("[data-slot=agent-dock]");
const isSaid = (text: string) => panel().getByText(text, { exact: true }).waitFor();

/** What the model was told last before the conversation. */
function systemPrompt(): string {
  // Requests without tools are passed over, as they aren't turns of the agent. `Object` turns a
  // missing or plain text body into an object, on which `in` doesn't throw.
  const { body } = standIns.requests.findLast((request) => "tools" in Object(request.body)) ?? {};
  const { instructions, input, messages } = body as Record<"input" | "messages", { role: string }[]> & {
    instructions?: string;
  };
  // One kind of request has the prompt as a string of its own; the other has it among its
  // messages, from which the system's and developer's are taken as JSON.
  return instructions ?? JSON.stringify((messages ?? input).filter(({ role }) => /system|developer/.test(role)));
}

test("what the agent was told to remember is there in the next conversation", async () => {
  await newCanvas();
  const memory = { level: "user", mode: "append", content: "Likes quiet colours" };
  // The first prompt uses up two scenes, the tool call and the words after its result; the next
  // two prompts take one each.
  planScenes(KEY, [call("memory_write", memory), { say: "I will." }, { say: "Yes." }, { say: "Quiet ones." }]);
  await send("Remember that I like quiet colours");
  await isSaid("I will.");
  expect(await readFile(inHome(".lumavane/agent/memory/MEMORY.md"), "utf8")).toBe("Likes quiet colours\n");
  await send("Do you?");
  await isSaid("Yes.");
  // The fact is in the file by now, but the running conversation keeps the prompt it began with.
  // Only a new chat reads the memory again.
  expect(systemPrompt()).not.toContain("Likes quiet colours");
  await button("New chat").click();
  await send("Which colours?");
  await isSaid("Quiet ones.");
  // The `s` flag lets the dot run over line breaks between the heading and the fact.
  expect(systemPrompt()).toMatch(/## 长期记忆.*Likes quiet colours/s);
});

/** A conversation without the panel, in a folder of the user's own. */
const converse = (workspacePath: string, text: string) =>
  page.evaluate(
    async ([folder = "", prompt = ""]) => {
      const agent = window.lumavane?.agent;
      const scope = { projectId: "p", canvasId: "c" };
      const session = await agent?.createSession({ scope, workspacePath: folder });
      await agent?.prompt(session?.sessionId ?? "", prompt);
      return session?.sessionId ?? "";
    },
    [workspacePath, text],
  );

test("a project's old memory moves out of sight with its first prompt, and files are read by their handles", async () => {
  const film = inHome("film");
  await mkdir(film);
  // The old place, at the top of the folder. The first prompt must use its text and move it to
  // `.lumavane/memory.md`.
  await writeFile(join(film, "memory.md"), "A film in blue");
  await writeFile(join(film, "note.txt"), "A note");
  const sessionId = await converse(film, "Hello");
  expect(systemPrompt()).toContain("A film in blue");
  expect(await readFile(join(film, ".lumavane/memory.md"), "utf8")).toBe("A film in blue");
  // It was moved and not copied: two copies could drift apart.
  await expect(access(join(film, "memory.md"))).rejects.toThrow("ENOENT");

  // The link lies in the home folder but leads out of it, so it tests more than the path as
  // written.
  await symlink("/etc/hosts", inHome("link.txt"));
  const outcome = await page.evaluate(
    async ([session = "", folder = "", link = ""]) => {
      const agent = window.lumavane?.agent;
      if (!agent) throw new Error("no agent");
      const files: AgentFileDescriptor[] = [];
      // Listed twice to get two handles for the one file left in sight, `note.txt`. The set of two
      // below shows that a handle isn't handed out again, and both reads succeed, so the second
      // listing doesn't end the first handle.
      for (let times = 0; times < 2; times += 1) {
        const reply = await agent.listFolder(session, folder, false);
        if (reply.ok) files.push(...reply.files);
      }
      const read = await Promise.all(files.map(({ handle }) => agent.readFile(session, handle)));
      const file = { name: "link.txt", mimeType: "text/plain", size: 1, sourcePath: link };
      // The size and type given here are made up; the refusal has to come from the path.
      const refused = await agent.registerFiles(session, [file]).catch((error: Error) => error.message);
      return { handles: files.map(({ handle }) => handle), read: read.map(({ ok }) => ok), refused };
    },
    [sessionId, film, inHome("link.txt")],
  );
  expect(new Set(outcome.handles).size).toBe(2);
  expect(outcome.read).toEqual([true, true]);
  expect(outcome.refused).toContain("不允许访问该路径");
});

async function openAccount(): Promise<void> {
  await page.keyboard.press("Escape");
  await button("Settings").click();
  await page.getByRole("menuitem", { name: "Models & API" }).click();
  await button("Account & subscriptions").click();
}
/** Signs in as the browser would, once the user has agreed there. */
async function connect(account: string): Promise<void> {
  // Addresses pile up over the life of the program, so a new one is told by the count: with 1
  // before, the wait is for 2.
  const before = (await program.opened()).length;
  await button("Connect").click();
  await button("Sign in with browser").click();
  await expect.poll(async () => (await program.opened()).length).toBe(before + 1);
  const address = (await program.opened()).at(-1) ?? "";
  expect(address).toContain("https://auth.openai.com/oauth/authorize");
  // The program made up this value for this one attempt, and the callback has to bring it back.
  const state = new URL(address).searchParams.get("state") ?? "";
  // Stands for the redirect that the browser would follow to this machine. The account's name goes
  // as the code, and the same name gives `chatGptKey` the key for planning scenes.
  await fetch(`http://127.0.0.1:1455/auth/callback?${new URLSearchParams({ code: account, state })}`);
  await page.getByText("Connected", { exact: true }).waitFor();
}

test("a subscription drives the agent and draws onto the canvas, until the user leaves it", async () => {
  await openAccount();
  await connect("mine");
  const stored = JSON.parse(await readFile(inHome(CREDENTIALS), "utf8"));
  expect(Object.keys(stored)).toEqual(["version", "ciphertext"]);
  // Restarted before the subscription is used, so the connection seen next comes from the
  // encrypted file.
  await restart();
  await openAccount();
  await page.getByText("Connected", { exact: true }).waitFor();
  await button("Preferences").last().click();
  await page.getByRole("group", { name: "Agent model" }).getByRole("button").first().click();
  await button("ChatGPT subscription · GPT-5.5").click();
  await button("Close").click();

  await newCanvas();
  const key = chatGptKey("mine");
  // The scenes lie under the key of the account instead of `KEY`, because the agent now asks the
  // subscription's model.
  planScenes(key, [call("generate_chatgpt_image", { prompt: "A hill" }), { say: "Here it is." }]);
  await send("Draw a hill");
  await isSaid("Here it is.");
  await page.locator("[data-node-type=image] img").waitFor();

  // Four hundred pieces with pauses between them keep the answer running while the settings are
  // opened and the account is left.
  planScenes(key, [{ say: Array(400).fill("and on "), pause: 100 }]);
  await send("Talk");
  await panel().getByText("and on and on").waitFor();
  await openAccount();
  await button("Disconnect").click();
  await page.getByText("Not connected", { exact: true }).waitFor();
  await button("Close").click();
  // Leaving the account also ends the answer that was being paid by it; nobody pressed Stop.
  await panel().getByRole("button", { name: "Stop" }).waitFor({ state: "detached" });
  await expect(access(inHome(CREDENTIALS))).rejects.toThrow("ENOENT");
});

test("a spoilt sign-in is replaced, and without a key store none is begun", async () => {
  // Well-formed JSON with both expected fields, so it is the ciphertext that is spoilt and not the
  // shape of the file.
  await writeFile(inHome(CREDENTIALS), JSON.stringify({ version: 1, ciphertext: "c3BvaWx0" }));
  await restart();
  await openAccount();
  await page.getByText("Connection error").waitFor();
  // Signing in writes over the spoilt file; the user needn't delete anything.
  await connect("again");

  await button("Disconnect").click();
  await page.getByText("Not connected", { exact: true }).waitFor();
  // The clean-up stops the store once more at the end, so `stop` has to bear a second call.
  await keyStore.stop();
  const before = await program.opened();
  await restart();
  await openAccount();
  await button("Connect").click();
  await page.getByText("This system cannot store sign-in credentials securely.").waitFor();
  // No new address: the program finds out that it can't keep the credentials before it sends the
  // user to the browser.
  expect(await program.opened()).toEqual(before);
});
