/*
 * Runs the generation code on a canvas held in memory. The host reads and replaces the lists of
 * the instance, and the services that ask record the question before they take the next entry of
 * `answers`. A test adds and connects nodes, queues answers, calls one of the actions at the end
 * of the class, and then looks at the nodes and at what was recorded.
 */
import { normalizeChannel } from "../../generation/config/channels.ts";
import { DEFAULT_AI_CONFIG } from "../../generation/config/defaults.ts";
import type { RemoteGenerationRequest } from "../../generation/tasks/start.ts";
import { createCanvasNode } from "../../project/model/node-factory.ts";
import type { AiConfig } from "../../types/ai-config.ts";
import type { CanvasNode, CanvasSnapshot, Connection, GenerationMode, NodeMetadata } from "../../types/canvas.ts";
import type { ReferenceImage, StoredMedia } from "../../types/media.ts";
import type { RemoteMediaTask } from "../../types/remote-task.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { createGenerationAborts } from "../open/generation-aborts.ts";
import type { CanvasHost } from "../open/host-contract.ts";
import { generateFromNode } from "./generate-node.ts";
import { startGroupBatch } from "./group-batch.ts";
import { retryNode } from "./retry.ts";
import type { StartedRun } from "./run.ts";
import { generateShotStoryboard, type StoryboardOptions } from "./script/storyboard.ts";
import type { GenerationServices } from "./services.ts";

/**
 * One question to a service; `pictures` holds only the data addresses, in the order in which they
 * were sent.
 */
export interface Asked {
  what: string;
  prompt: string;
  pictures: string[];
  config: AiConfig;
}
/**
 * An Error is thrown by the service instead of returned. A promise lets a test hold an answer back
 * and look at the canvas in between.
 */
type Answer = string | Error | Promise<string | Error>;

/**
 * The defaults with a key on the first channel, and two more channels: one whose model runs a
 * script, one with a film and an image model. The hosts of these two end in `.invalid`, which is
 * reserved and never resolves.
 */
const CONFIG: AiConfig = {
  ...DEFAULT_AI_CONFIG,
  canvasImageCount: "1",
  channels: [
    normalizeChannel({ ...DEFAULT_AI_CONFIG.channels[0], apiKey: "key" }),
    normalizeChannel({
      id: "s",
      provider: "moonshot",
      baseUrl: "https://script.invalid",
      apiKey: "key",
      models: [{ name: "film-script", capability: "video", script: "return 1" }],
    }),
    normalizeChannel({
      id: "f",
      provider: "fal",
      baseUrl: "https://fal.invalid",
      apiKey: "key",
      models: [
        { name: "fal-ai/veo3.1", capability: "video" },
        { name: "fal-ai/flux-2-pro", capability: "image" },
      ],
    }),
  ],
};

/**
 * The key is derived from the address, so a node shows which answer was stored: `data:film-1` is
 * kept as `kept:data:film-1`. The size is the same for every file.
 */
const stored = (url: string): StoredMedia => ({
  url,
  storageKey: `kept:${url}`,
  width: 1000,
  height: 1000,
  bytes: 1,
  mimeType: "x/y",
});

/** A canvas with a user's hands, at services that tell what they were asked and answer what the test says. */
export class TestCanvas {
  nodes: readonly CanvasNode[] = [];
  connections: readonly Connection[] = [];
  config = CONFIG;
  readonly asked: Asked[] = [];
  /**
   * Requests for remote tasks are kept here and don't appear in `asked`.
   */
  readonly tasks: RemoteGenerationRequest[] = [];
  readonly notices: string[] = [];
  readonly started: StartedRun[] = [];
  /** What the services answer, in turn; then every answer is a new one. */
  answers: Answer[] = [];
  /** What a task that is left over does when its node is retried. */
  recovers = false;
  settingsOpened = 0;
  /**
   * Must stand before `host`, whose initializer reads it: fields are set in the order in which
   * they are written.
   */
  readonly aborts = createGenerationAborts();

  /**
   * The functions read the instance at each call, so a test may replace `config` or the lists at
   * any time. Selecting, opening panels and saving do nothing.
   */
  readonly host: CanvasHost = {
    canvasId: "canvas",
    projectId: () => "project",
    projectTitle: () => "",
    workspacePath: () => undefined,
    isOpen: () => true,
    snapshot: () => undefined,
    // The change gets copies of both lists and may return just one; the other stays as it was.
    // Pushing to a copy without returning it has no effect.
    edit: (change) => {
      const now = { nodes: [...this.nodes], connections: [...this.connections] };
      const { nodes, connections } = change(now as CanvasSnapshot);
      this.nodes = nodes ?? this.nodes;
      this.connections = connections ?? this.connections;
    },
    getNodes: () => this.nodes,
    getConnections: () => this.connections,
    setNodes: (update) => {
      this.nodes = update(this.nodes);
    },
    setConnections: (update) => {
      this.connections = update(this.connections);
    },
    getSelection: () => [],
    select: () => {},
    selectConnection: () => {},
    expandStack: () => {},
    openPanel: () => {},
    saveNow: async () => {},
    aborts: this.aborts,
    config: () => this.config,
    openSettings: () => {
      this.settingsOpened += 1;
    },
    t: translate,
    notify: (_, text) => this.notices.push(text),
  };

  /**
   * Takes the first queued answer, or makes one up from the kind and the number of questions so
   * far. The number runs over all kinds: a film asked first gives `data:film-1`, a text after it
   * `data:text-2`.
   */
  async #answer(what: string, config: AiConfig, prompt: string, pictures: readonly ReferenceImage[] = []) {
    // Recorded before the wait, so a test sees a question that is still open, and the number below
    // already counts it.
    this.asked.push({ what, prompt, config, pictures: pictures.map(({ dataUrl }) => dataUrl) });
    const answer = await (this.answers.shift() ?? `data:${what}-${this.asked.length}`);
    if (answer instanceof Error) throw answer;
    return answer;
  }

  readonly services: GenerationServices = {
    requestGeneration: async (config, prompt) => [
      { id: "", dataUrl: await this.#answer("generation", config, prompt) },
    ],
    requestEdit: async (config, prompt, pictures) => [
      { id: "", dataUrl: await this.#answer("edit", config, prompt, pictures) },
    ],
    requestVideoGeneration: async (config, prompt, pictures) => ({
      url: await this.#answer("film", config, prompt, pictures),
      mimeType: "video/mp4",
    }),
    // The answer becomes the content of the blob, and `storeGeneratedAudio` reads it back as the
    // address.
    requestAudioGeneration: async (config, prompt) => new Blob([await this.#answer("sound", config, prompt)]),
    // Sends a first piece before the answer, so a test that holds the answer back can see a
    // half-finished text. The messages are recorded whole as JSON, and `pictures` stays empty.
    requestImageQuestion: async (config, messages, onDelta) => {
      onDelta("half a");
      const text = await this.#answer("text", config, JSON.stringify(messages));
      onDelta(text);
      return text;
    },
    // Shares the queue with the other services, but only an Error matters here; any other answer
    // is used up and merely lets the task start. `onRecorded` is called before the task is
    // returned, and not at all after an Error.
    startRemoteGeneration: async (request) => {
      this.tasks.push(request);
      const answer = await this.answers.shift();
      if (answer instanceof Error) throw answer;
      const task = { id: `task-${this.tasks.length}` } as RemoteMediaTask;
      request.onRecorded?.(task);
      return task;
    },
    retryNodeRemoteTask: async () => this.recovers,
    storeGeneratedImage: async (image) => ({ ...stored(String(image)), assetRef: undefined }),
    storeGeneratedVideo: async (film) => stored("url" in film ? film.url : ""),
    storeGeneratedAudio: async (sound) => stored(await sound.text()),
    resolveAsset: (id) =>
      id === "logo" ? { kind: "image", title: "Logo", dataUrl: "data:logo", mimeType: "image/png" } : undefined,
  };

  /** Adds a node that is found by its title, after the others. */
  add(id: string, type: string, metadata?: NodeMetadata): CanvasNode {
    // The id and title come last, to replace those of the factory. Nodes are placed by their
    // count, the third one at y 2000.
    const node = { ...createCanvasNode(type, { x: 0, y: this.nodes.length * 1000 }, metadata), id, title: id };
    this.nodes = [...this.nodes, node];
    return node;
  }

  /**
   * `a>b` leads from a to b, and the whole text is also the id of the connection.
   */
  connect(...pairs: `${string}>${string}`[]): void {
    const lines = pairs.map((pair) => {
      const [fromNodeId = "", toNodeId = ""] = pair.split(">");
      return { id: pair, fromNodeId, toNodeId };
    });
    this.connections = [...this.connections, ...lines];
  }

  /**
   * Throws for an unknown id, so a mistake shows at the lookup and not in a later check.
   */
  node(id: string): CanvasNode {
    const found = this.nodes.find((node) => node.id === id);
    if (!found) throw new Error(`no node ${id}`);
    return found;
  }

  /** Generates, and answers with the nodes that are new on the canvas. */
  async generate(nodeId: string, mode: GenerationMode, prompt = ""): Promise<CanvasNode[]> {
    // Ids are compared and not nodes, so a node that was merely changed doesn't count as new.
    const before = new Set(this.nodes.map(({ id }) => id));
    const onStarted = (run: StartedRun) => void this.started.push(run);
    await generateFromNode(this.host, nodeId, mode, prompt, { services: this.services, onStarted });
    return this.nodes.filter(({ id }) => !before.has(id));
  }

  /** Makes the storyboard image of a shot. */
  draw(scriptNodeId: string, shotId: string, options?: StoryboardOptions): Promise<void> {
    // The options are spread last, so what they set wins.
    return generateShotStoryboard(this.host, scriptNodeId, shotId, { services: this.services, ...options });
  }

  startFilms(groupId: string): Promise<void> {
    return startGroupBatch(this.host, groupId, this.services);
  }

  retry(nodeId: string, itemId?: string): Promise<void> {
    return retryNode(this.host, nodeId, itemId, { services: this.services });
  }
}
