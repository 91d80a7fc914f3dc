/*
 * Connects the page's file channels to one file registry per session. A request has its raw
 * arguments checked, its session looked up by id, and is then answered by that session's registry.
 * Pictures made for the agent are written to disk and registered the same way, so they are read by
 * handle like the user's files.
 */
import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { fieldsOf, isListOf, isOptional, isSize, isText } from "#lib/agent/plain.ts";
import { AGENT, type AgentFileDescriptor, type AgentFileInput } from "#lib/desktop/agent.ts";
import type { HostContext } from "../../context.ts";
import * as read from "../arguments.ts";
import type { SessionRuntimeState } from "../types.ts";
import { viewPicture } from "./pictures.ts";
import { createFileRegistry, type FileRegistry } from "./registry.ts";

export interface AgentFiles {
  /** The files that an open session knows. They are forgotten with it. */
  of(state: SessionRuntimeState): FileRegistry;
  /** Keeps a picture that a service has made for the agent, and gives it a handle. Fails when it is none. */
  savePicture(state: SessionRuntimeState, bytes: Uint8Array): Promise<AgentFileDescriptor>;
}

/** The files of this machine that the user gives to the agent, or lets it find. */
export async function startAgentFiles(
  { door: plainDoor, folders, shell }: Pick<HostContext, "door" | "folders" | "shell">,
  session: (sessionId: string) => SessionRuntimeState,
): Promise<{ stop(): void; files: AgentFiles }> {
  // Keyed by the state object, not by the id: a new state starts with no handles, and an entry can
  // be collected with its state.
  const registries = new WeakMap<SessionRuntimeState, FileRegistry>();
  const files: AgentFiles = {
    of(state) {
      const registry = registries.get(state) ?? createFileRegistry(folders.home, shell.userDataDir);
      registries.set(state, registry);
      return registry;
    },
    async savePicture(state, bytes) {
      // Only the success of decoding counts; the view itself is dropped. This stands before
      // `mkdir` and `writeFile`, so a failure leaves nothing on disk.
      await viewPicture(bytes, "original").catch((cause) => {
        throw new Error("chatgpt_image_invalid_response", { cause });
      });
      const folder = join(folders.data, "generated_images");
      const name = `${randomUUID()}.png`;
      const sourcePath = join(folder, name);
      await mkdir(folder, { recursive: true });
      // `wx` fails on a file that already exists instead of overwriting it.
      await writeFile(sourcePath, bytes, { flag: "wx", mode: 0o600 });
      const file = { name, mimeType: "image/png", size: bytes.length, sourcePath };
      // The registry checks this path too, so the data folder must lie below `folders.home`. One
      // input gives one descriptor or an error, which is why the cast holds.
      const [registered] = await files.of(state).register([file]);
      return registered as AgentFileDescriptor;
    },
  };

  const door = plainDoor.with({ refusal: "untrusted_sender" });
  const of = (sessionId: string) => files.of(session(sessionId));
  const removers = [
    door.handle(
      AGENT.registerFiles,
      ([id, inputs]) => [read.sessionId(id), readInputs(inputs)],
      ([id, inputs]) => of(id).register(inputs),
    ),
    door.handle(
      AGENT.readFile,
      ([id, handle]) => [read.sessionId(id), readText(handle)],
      ([id, handle]) => of(id).read(handle),
    ),
    door.handle(
      AGENT.loadFile,
      ([id, handle]) => [read.sessionId(id), readText(handle)],
      ([id, handle]) => of(id).load(handle),
    ),
    door.handle(
      AGENT.listFolder,
      ([id, path, recursive]) => [read.sessionId(id), readText(path), recursive === true],
      ([id, path, recursive]) => of(id).listFolder(path, recursive),
    ),
  ];
  return {
    files,
    // Takes away the channels only: whoever holds `files` can go on using it.
    stop() {
      for (const remove of removers) remove();
    },
  };
}

function readText(raw: unknown): string {
  if (!isText(raw)) throw new Error("非法附件输入");
  return raw;
}

function readInputs(raw: unknown): AgentFileInput[] {
  if (!isListOf(raw, isInput)) throw new Error("非法附件输入");
  // Copies the known fields, so whatever else the page sent along goes no further.
  return raw.map(({ name, mimeType, size, dataUrl, sourcePath }) => ({
    name,
    mimeType,
    size,
    ...(dataUrl && { dataUrl }),
    ...(sourcePath && { sourcePath }),
  }));
}
const isInput = (raw: unknown): raw is AgentFileInput => {
  const { name, mimeType, size, dataUrl, sourcePath } = fieldsOf(raw) ?? {};
  return (
    isText(name) && isText(mimeType) && isSize(size) && [dataUrl, sourcePath].every((one) => isOptional(one, isText))
  );
};
