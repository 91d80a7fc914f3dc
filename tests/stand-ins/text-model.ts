import { fieldOf, type StandInReply, type StandInRequest } from "./contract.ts";

/** One answer of a played text model. */
export interface Scene {
  /** What it says, whole or in the pieces in which it comes. */
  say?: string | string[];
  /** Milliseconds before each piece. */
  pause?: number;
  /** Arguments that are a text are sent as they are, also when they can't be read. */
  calls?: { name: string; args: unknown }[];
  /** How long the conversation was, as the service counts it. */
  tokens?: number;
  refuse?: { status: number; message: string };
}

/** What follows for each key. */
const planned = new Map<string, Scene[]>();

/**
 * The next answers to conversations that come with tools, as those of an agent do: a title asked for meanwhile takes
 * none of them.
 */
export function planScenes(key: string, scenes: readonly Scene[]): void {
  planned.set(key, [...(planned.get(key) ?? []), ...scenes]);
}

/** A prompt that never left has left its answers behind: the next one would get them. */
export const forgetScenes = (): void => planned.clear();

export function sceneControl({ path, body }: StandInRequest): StandInReply | undefined {
  if (path !== "/__scenes") return undefined;
  planScenes(String(fieldOf(body, "key")), fieldOf(body, "scenes") as Scene[]);
  return { status: 204 };
}

/** What the model does now: as planned, as the prompt says, or repeating what it was told. */
export function nextScene({ key, body }: StandInRequest): Required<Pick<Scene, "calls" | "tokens">> & Scene {
  const { question, rounds, last } = readConversation(body);
  const tools = fieldOf(body, "tools");
  const directed = Array.isArray(tools) && tools.length > 0;
  const scene = directed ? (planned.get(key)?.shift() ?? scenesIn(question)[rounds]) : undefined;
  const { calls = [], tokens = 1000, ...rest } = scene ?? { say: wordsOn(last) };
  return { ...rest, calls, tokens };
}

export const argumentsOf = (args: unknown): string => (typeof args === "string" ? args : JSON.stringify(args));

export const piecesOf = ({ say = [] }: Scene): string[] => (typeof say === "string" ? say.split(/(?<= )/) : say);

const TITLE_WANTED = /画布标题.*\n创作请求：(.*)/s;
/** A canvas is called by the first words of what is asked for there, without what directs this model. */
function titleOf(request: string): string {
  const [first = ""] = request
    .replaceAll(/\[.*?\]/gs, "")
    .trim()
    .split(/[,.!?，。！？\n]/);
  const words = first.split(/\s+/, 4);
  return words.map((word) => `${word.charAt(0).toUpperCase()}${word.slice(1)}`).join(" ");
}

function wordsOn(question: string): string {
  const [, request] = TITLE_WANTED.exec(question) ?? [];
  if (request) return titleOf(request);
  const asked = question.trim().slice(0, 200);
  return `${asked && `You asked: ${asked}\n\n`}This is a stand-in.`;
}

/**
 * A prompt may direct the model: [call bash {"command":"ls"}], [say Done.], [pause 500], [tokens 2000000] and
 * [refuse 401 wrong key]. [then] parts what it does before and after it has read the results.
 */
function scenesIn(question: string): Scene[] {
  const scenes: Scene[] = [{}];
  for (const [, what, rest = ""] of question.matchAll(
    /\[(call|say|pause|tokens|refuse|then)(?: (.*?))?\](?=[\s[]|$)/gs,
  )) {
    const scene = scenes.at(-1) ?? {};
    const [first = "", more = ""] = rest.split(/ (.*)/s);
    if (what === "then") scenes.push({});
    else if (what === "call") scene.calls = [...(scene.calls ?? []), { name: first, args: JSON.parse(more || "{}") }];
    else if (what === "refuse") scene.refuse = { status: Number(first), message: more };
    else if (what === "say") scene.say = rest;
    else scene[what as "pause" | "tokens"] = Number(rest);
  }
  return scenes.filter((scene) => Object.keys(scene).length > 0);
}

type Item = Record<string, unknown>;
const listOf = (value: unknown): Item[] => (Array.isArray(value) ? value : []);

/** The three forms of a conversation hold it under three names. */
function readConversation(body: unknown) {
  const items = ["messages", "input", "contents"].flatMap((name) => listOf(fieldOf(body, name)));
  const asked = items.findLastIndex((item) => item.role === "user" && !isResult(item));
  const since = items.slice(asked + 1);
  const rounds = since.filter((item, index) => isResult(item) && !isResult(since[index - 1])).length;
  return { question: textOf(items[asked]), rounds, last: textOf(items.at(-1)) };
}

const isResult = (item: Item | undefined): boolean =>
  item?.role === "tool" ||
  item?.type === "function_call_output" ||
  listOf(item?.parts).some((part) => part.functionResponse);

function textOf(item: Item | undefined): string {
  const content = item?.content ?? item?.output ?? item?.parts;
  if (typeof content === "string") return content;
  return listOf(content)
    .map((part) => part.text ?? (part.functionResponse ? JSON.stringify(part.functionResponse) : ""))
    .join(" ");
}
