import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import type { AiConfig } from "../../types/ai-config.ts";
import { setUiLanguage } from "../../ui/i18n/runtime.ts";
import { standInUser } from "../shared/stand-ins.ts";
import { runGenerateScript, runQueryScript } from "./run-model-script.ts";
import { createScriptPoll, resolveScriptUrl } from "./script-tools.ts";

// The tests compare error messages word for word, so the language has to be fixed before they run.
beforeAll(() => setUiLanguage("en-US"));
afterEach(() => vi.unstubAllGlobals());
afterAll(() => setUiLanguage("zh-CN"));

const user = () => standInUser("scripts");
const settings = (): AiConfig => ({ ...user().config({ name: "own", capability: "text" }), model: "own" });
const run = (script: string, { signal, apiKey = "scripts" }: { signal?: AbortSignal; apiKey?: string } = {}) => {
  const { url } = user();
  // The slash at the end is there on purpose: the first test expects the script to see the address
  // without it.
  const config = { ...settings(), baseUrl: `${url}/`, apiKey };
  return runGenerateScript({ capability: "text", script, config, prompt: "hi", signal });
};

test("a script knows its names, may take them itself, and asks with the channel's key", async () => {
  // The script declares its own prompt, which works only because its text is the body of an inner
  // function. A generating script gets no task id, so the name is there but undefined.
  expect(await run('const prompt = "a"; return [prompt, model, baseUrl, typeof taskId]')).toEqual([
    "a",
    "own",
    user().url,
    "undefined",
  ]);
  const apiKey = "scripts-heard";
  // The comment at the end of the script would swallow the closing brace if the loader didn't put
  // a line break after the text.
  expect(await run('return (await http.get("models")).data.length // all', { apiKey })).toBeGreaterThan(2);
  await run('const form = new FormData(); form.append("a", "1"); await http.post("/images/edits", form)', { apiKey });
  await run('await request({ method: "post", url: baseUrl + "/v1/responses", data: {} })', { apiKey });
  const requests = await standInUser(apiKey).requests();
  expect(requests.map(({ path }) => path)).toEqual(["/v1/models", "/v1/images/edits"]);
  expect(requests[1]).toMatchObject({
    headers: { authorization: `Bearer ${apiKey}` },
    body: [{ name: "a", value: "1" }],
  });
});

test("failures keep their cause, and only those of a running script are wrapped", async () => {
  // The code sits on the thrown error, yet callers must find it on the wrapper as well.
  await expect(run('throw Object.assign(new Error("x"), { code: "E7" })')).rejects.toMatchObject({
    message: "Model request script failed: x",
    code: "E7",
  });
  // Broken syntax fails while the script is loaded, before the part that wraps errors, so the
  // SyntaxError arrives as it is.
  await expect(run("return (")).rejects.toBeInstanceOf(SyntaxError);
  await expect(run('return http.get("/nothing")')).rejects.toMatchObject({ status: 404 });
  const config = { ...settings(), credentialModes: { ...settings().credentialModes, text: "lumavane" as const } };
  vi.stubGlobal("lumavane", { managedModels: {} });
  // The refusal comes before the script is loaded, so its harmless text doesn't matter.
  const managed = runGenerateScript({ capability: "text", script: "return 1", config });
  await expect(managed).rejects.toThrow("managed_scripts_unsupported");
});

test("a picture that a script orders by GET isn't ordered again when the connection breaks", async () => {
  const apiKey = "scripts-get";
  const { answerNext, requests } = standInUser(apiKey);
  await answerNext({ lost: "cut" });
  const picture = run('return http.get("/picture", { responseType: "blob" })', { apiKey });
  await expect(picture).rejects.toMatchObject({ code: "ERR_NETWORK" });
  // One request in the list proves that nothing was repeated after the cut.
  expect(await requests()).toHaveLength(1);
});

test.each([1e9, 1e12])(
  "a film comes in as a file with %d bytes free on the disk, and a refusal with its words",
  async (room) => {
    vi.stubGlobal("lumavane", { tasks: { freeSpace: async () => room } });
    const ask = (path: string) => run(`return http.get(baseUrl + "${path}", { responseType: "blob" })`);
    expect(await ask("/media/film.mp4")).toMatchObject({ type: "video/mp4", size: expect.any(Number) });
    await user().answerNext({ status: 400, body: { error: { message: "no film" } } });
    // The script asked for a blob, but the refusal's body must be readable as text in the cause.
    const response = { data: '{"error":{"message":"no film"}}' };
    await expect(ask("/media/film.mp4")).rejects.toMatchObject({ cause: { response } });
  },
);

test("stopping ends waits and requests alike", async () => {
  // The check of this poll answers false for good, so nothing but the abort can end it.
  for (const script of ["await sleep(60000)", "await poll(() => 1, () => false)", 'return http.get("/models")']) {
    const stop = new AbortController();
    const running = run(script, { signal: stop.signal });
    // Sleep and poll get 50 ms to begin waiting; the request is stopped at the next turn, before a
    // quick answer could end it.
    await new Promise((resolve) => setTimeout(resolve, script.includes("http") ? 0 : 50));
    stop.abort();
    // Aborts pass through without the wrapper, so the name is still that of the original error.
    await expect(running, script).rejects.toMatchObject({ name: expect.stringMatching(/AbortError|CanceledError/) });
  }
});

test("polling ends with the first value that isn't nothing or false", async () => {
  const poll = createScriptPoll();
  // Undefined and false let the polling go on; the third answer, 0, ends it although it is falsy.
  const answers = [undefined, false, 0];
  expect(
    await poll(
      () => answers.shift(),
      (answer) => answer,
      { intervalMs: 1 },
    ),
  ).toBe(0);
  let asked = 0;
  const late = poll(
    () => (asked += 1),
    () => null,
    { timeoutMs: 0 },
  );
  // With no time at all the task is still asked once, and null counts as no result.
  await expect(late).rejects.toThrow("Plugin polling timed out");
  expect(asked).toBe(1);
});

test("a query knows its task, and paths are joined to the channel's address", async () => {
  const config = { ...settings(), baseUrl: "http://a/v1/" };
  const script = "return [taskId, typeof prompt, typeof poll]";
  expect(await runQueryScript({ capability: "video", script, config, taskId: "t" })).toEqual([
    "t",
    "undefined",
    "undefined",
  ]);
  // An address that ends in /v1 doesn't get a second one, one without it does, and a full address
  // is left alone whatever the case of its scheme.
  expect(resolveScriptUrl(config, "images")).toBe("http://a/v1/images");
  expect(resolveScriptUrl({ ...config, baseUrl: "http://a" }, "/images")).toBe("http://a/v1/images");
  expect(resolveScriptUrl(config, "HTTPS://b/c")).toBe("HTTPS://b/c");
});
