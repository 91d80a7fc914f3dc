/*
 * Generates or edits images on the user's subscription and hands them to the canvas. A run reads
 * the reference pictures, gets the access key, sends one request, then saves and places the
 * returned pictures one after another. Sign-in and provider are checked again after slow steps,
 * because either may change while the run waits. The functions at the end turn a key, a status or
 * an answer into a usable value or a short error code.
 */
import type { AgentSession, ToolDefinition } from "@earendil-works/pi-coding-agent";
import { fieldsOf, isFilledText } from "#lib/agent/plain.ts";
import type { AgentFileDescriptor, CanvasImageReadResult } from "#lib/desktop/agent.ts";
import { defineTool, fields, filledText, listOf } from "../canvas/tools/tool.ts";
import { CHATGPT_IMAGE_TOOL_NAME, CHATGPT_PROVIDER } from "../sessions/tool-selection.ts";

const MODEL = "gpt-image-2";
/** Where the access key says whose it is. */
const ACCOUNT_CLAIM = "https://api.openai.com/auth";

interface Reference {
  nodeId: string;
  imageId?: string;
}
export interface PictureToolOptions {
  /**
   * Asked anew at each check, so the tool sees the session's present model and not the one it had
   * when the tool was made.
   */
  session(): AgentSession | undefined;
  isReady(): Promise<boolean>;
  readPicture(reference: Reference, signal: AbortSignal | undefined): Promise<CanvasImageReadResult>;
  /** Asks the subscription's back end. */
  send(path: string, init: RequestInit): Promise<Response>;
  save(bytes: Uint8Array): Promise<AgentFileDescriptor>;
  /** Gives a kept picture a node of its own on the canvas. */
  place(file: AgentFileDescriptor): void;
}

/** Pictures that the user's subscription pays for. */
export function createPictureTool(options: PictureToolOptions): ToolDefinition {
  const authRequired = () => new Error("chatgpt_auth_required");
  // Without a session or a model the chain gives undefined, which differs from the provider's
  // name, so these cases are refused too.
  const mustDrive = () => {
    if (options.session()?.model?.provider !== CHATGPT_PROVIDER) throw authRequired();
  };

  async function accessKey(): Promise<string> {
    if (!(await options.isReady())) throw authRequired();
    const found = await options.session()?.modelRuntime.getAuth(CHATGPT_PROVIDER);
    // The second look catches a sign-out while the key was being fetched; the key is then dropped
    // instead of used.
    if (!(await options.isReady()) || !found?.auth.apiKey) throw authRequired();
    return found.auth.apiKey;
  }

  async function readReference(reference: Reference, signal: AbortSignal | undefined) {
    const result = await options.readPicture(reference, signal);
    // One reference that can't be read ends the whole run, before a key is fetched or a request is
    // sent.
    if (!result.ok) throw new Error(result.error);
    const { mimeType, bytes } = result.image;
    // The bytes 1, 2, 3 of an image/png become "data:image/png;base64,AQID".
    return { image_url: `data:${mimeType};base64,${Buffer.from(bytes).toString("base64")}` };
  }

  async function request(key: string, body: object, isEdit: boolean, signal: AbortSignal | undefined) {
    const headers = {
      "Content-Type": "application/json",
      Authorization: `Bearer ${key}`,
      "chatgpt-account-id": accountOf(key),
    };
    const path = `/backend-api/codex/images/${isEdit ? "edits" : "generations"}`;
    const init = { method: "POST", headers, body: JSON.stringify(body), signal: signal ?? null };
    const response = await options.send(path, init).catch((cause) => {
      // A cancelled run must end with the signal's own reason; only other failures count as
      // network trouble.
      signal?.throwIfAborted();
      throw new Error("chatgpt_network_failed", { cause });
    });
    if (!response.ok) {
      // The refusal's body is not read, so it is cancelled to let go of the connection.
      await response.body?.cancel();
      throw new Error(refusalOf(response.status));
    }
    // An answer that isn't JSON becomes undefined, which readPictures refuses. The abort check
    // stands between the two, so that a cancellation during reading isn't reported as an invalid
    // answer.
    const answer = await response.json().catch(() => undefined);
    signal?.throwIfAborted();
    return readPictures(answer);
  }

  return defineTool<{ prompt: string; references?: Reference[] }>({
    name: CHATGPT_IMAGE_TOOL_NAME,
    label: "GPT Image 2",
    description:
      "Generates or edits images with GPT Image 2, paid by the user's ChatGPT/Codex subscription. The original images are saved locally, and their import into this canvas is requested. To edit images, give the exact canvas node IDs and image IDs. For images on the subscription use this tool, not canvas_generate, which works with separately configured services.",
    promptSnippet:
      "Generate/edit images with GPT Image 2 using ChatGPT subscription; reference exact canvas image IDs. Results are saved locally and sent to this canvas.",
    parameters: fields(
      {
        prompt: filledText("Complete image generation or editing instructions."),
        references: listOf(
          fields(
            {
              nodeId: filledText("Exact canvas image node ID."),
              imageId: filledText("Exact image ID within a multi-image node; omitted means the primary image."),
            },
            ["nodeId"],
          ),
        ),
      },
      ["prompt"],
    ),
    async run({ prompt, references = [] }, signal) {
      signal?.throwIfAborted();
      mustDrive();
      const images: { image_url: string }[] = [];
      // One at a time, so the images keep the order in which the model listed the references.
      for (const reference of references) images.push(await readReference(reference, signal));
      const key = await accessKey();
      signal?.throwIfAborted();
      mustDrive();
      const wish = { model: MODEL, prompt, background: "auto", quality: "auto", size: "auto" };
      const isEdit = images.length > 0;
      // Without references, or with an empty list, the request goes to "generations" and has no
      // images field.
      const pictures = await request(key, isEdit ? { ...wish, images } : wish, isEdit, signal);
      const files: AgentFileDescriptor[] = [];
      for (const base64 of pictures) {
        signal?.throwIfAborted();
        // Saving comes first, since placing needs the file's descriptor. A cancellation between
        // the two leaves the file saved but not placed, and pictures handled earlier in the loop
        // stay.
        const file = await options.save(Buffer.from(base64, "base64"));
        files.push(file);
        signal?.throwIfAborted();
        options.place(file);
      }
      // Placing gives nothing back, so the result can claim no more than that the import was
      // requested.
      const result = { model: MODEL, source: "chatgpt", files, canvasImport: "requested" };
      return {
        content: [{ type: "text", text: JSON.stringify(result) }],
        details: { files, source: "chatgpt" },
      };
    },
  });
}

function accountOf(key: string): string {
  try {
    // In a key of the form "a.b.c" the claims are the JSON in "b". A missing part or broken JSON
    // throws here and ends in the same error as a missing account.
    const claims = JSON.parse(Buffer.from(key.split(".")[1] ?? "", "base64url").toString("utf8"));
    const account = fieldsOf(fieldsOf(claims)?.[ACCOUNT_CLAIM])?.chatgpt_account_id;
    if (isFilledText(account)) return account;
  } catch {
    // Told below: whatever is wrong with the key, a new sign-in mends it.
  }
  throw new Error("chatgpt_auth_required");
}

/**
 * 401 asks for a new sign-in and 429 means the usage limit; a 500 gives
 * "chatgpt_image_request_failed (HTTP 500)".
 */
function refusalOf(status: number): string {
  if (status === 401) return "chatgpt_auth_required";
  return status === 429 ? "chatgpt_image_usage_limit" : `chatgpt_image_request_failed (HTTP ${status})`;
}

function readPictures(answer: unknown): string[] {
  const data = fieldsOf(answer)?.data;
  const pictures = Array.isArray(data) ? data.map((item) => fieldsOf(item)?.b64_json) : [];
  // All or nothing: of two items with one lacking its picture, neither is returned. Without this
  // check an empty list would pass as a success with no files.
  if (pictures.length === 0 || !pictures.every(isFilledText)) throw new Error("chatgpt_image_invalid_response");
  return pictures;
}
