/*
 * Plays several users and their machines against one server in memory, so that a test can tell
 * whether syncing loses anybody's work. Edits leave numbered words in a set that the machines
 * share, and a word leaves that set when a user overwrites or deletes what he holds himself; what
 * remains can be compared with what the machines hold in the end. A sync halts at certain points
 * and goes on with the next step, so that edits, crashes and other machines' syncs fall in
 * between. The clock is shared too, so calls to machines must be awaited one after another.
 */
import type { ProjectAssetRecord } from "../lib/assets/records.ts";
import { projectFileKey } from "../project/media/project-file-references.ts";
import { createCanvasRecord, createProjectRecord, HOME_PROJECT_ID } from "../project/store/project-records.ts";
import { createProjectStore } from "../project/store/project-store.ts";
import { createScriptEntityStore } from "../project/store/script-entity-store.ts";
import type { Canvas, CanvasNode, Project } from "../types/canvas.ts";
import type { ProjectFileAssetRef } from "../types/media.ts";
import type { MediaPlace, SyncMedia } from "./contract.ts";
import { canvasDomain } from "./domains/canvas.ts";
import { openSyncMedia } from "./media/open-media.ts";
import { collectMedia } from "./named-media.ts";
import { hashOfText, PlayedServer } from "./played-server.ts";
import { syncDomains } from "./run/course.ts";
import { isWaiting, restingNode } from "./runs.ts";
import type { SideFiles } from "./versions.ts";

// Machines whose users work and sync in any order, for tests. All of it is the real program but the disks, the server
// and the time, which passes as fast as the work is done.

const MINUTE = 60_000;

export class PlayedWorld {
  readonly server = new PlayedServer();
  readonly random: () => number;
  /**
   * Sets the one clock that all machines share. Each machine calls it with its own time before it
   * does anything, as another may have set it since.
   */
  readonly setClock: (time: number) => void;
  /** Each edit leaves a word. It may only go when a user who saw it took it away. */
  readonly words = new Set<string>();
  /**
   * The true time, which the plays move forward. No machine works with it directly: each takes its
   * own lag off.
   */
  now = Date.UTC(2026, 0, 1);
  #count = 0;

  constructor(random: () => number, setClock: (time: number) => void) {
    this.random = random;
    this.setClock = setClock;
  }
  /**
   * Ids and words draw on the same counter, so no number comes twice: id-0, word-1, id-2. An arrow
   * function keeps its world even when it is handed on.
   */
  id = (): string => `id-${this.#count++}`;
  word(): string {
    const word = `word-${this.#count++}`;
    this.words.add(word);
    return word;
  }
  /**
   * Undefined for an empty list. The random number must stay below 1: with four entries 0.99 gives
   * index 3, while 1 would point past the end.
   */
  pick<T>(list: readonly T[]): T | undefined {
    return list[Math.floor(this.random() * list.length)];
  }
}

/**
 * Holds on to the very map it is given. A store therefore goes on writing to its old map after its
 * machine has moved on to a copy.
 */
const textsOn = (disk: Map<string, string>) => ({
  get: async (key: string) => disk.get(key),
  set: async (key: string, text: string) => void disk.set(key, text),
  remove: async (key: string) => void disk.delete(key),
  keys: async () => [...disk.keys()],
});

/**
 * A canvas and its project as they were when the deed was picked. Deeds compare nodes by identity,
 * so a place must not be kept beyond the deed.
 */
interface Place {
  project: Project;
  canvas: Canvas;
}
type Deed = (place: Place) => void;

export class PlayedMachine {
  readonly #world: PlayedWorld;
  /**
   * How many milliseconds this machine's clock is behind the world's. It also tells the machines'
   * workspace paths apart.
   */
  readonly #slow: number;
  #disk = new Map<string, string>();
  /** The files of projects, which no crash takes away. */
  readonly #files = new Map<string, string>();
  /**
   * Must stand below the disk, as fields are set in order and the store is opened on that map at
   * once.
   */
  #store = this.#start();
  /**
   * Made once, so it outlives a crash, unlike the project store.
   */
  readonly #entities = createScriptEntityStore(undefined, () => new Set());
  /** Lets the sync under way go on. */
  #goOn: (() => void) | undefined;
  /**
   * Replaced by every step, so that a pause answers the step that is waiting now.
   */
  #onPause: () => void = () => undefined;
  /** Where the results of what is being made here belong. */
  readonly runs = new Map<string, { canvasId: string; nodeId: string }>();

  constructor(world: PlayedWorld, slow: number) {
    this.#world = world;
    this.#slow = slow;
  }

  #start() {
    return createProjectStore({ texts: textsOn(this.#disk) });
  }
  /** What its files hold. */
  readonly files: SideFiles = {
    // Undefined where the file has not reached this machine, which differs from a file that is
    // there but empty.
    sha256Of: (ref) => {
      const text = this.#files.get(projectFileKey(ref));
      return text === undefined ? undefined : hashOfText(text);
    },
  };
  get projects(): Project[] {
    return this.#store.useStore.getState().projects;
  }
  get #actions() {
    return this.#store.useStore.getState();
  }
  /**
   * With the world at 12:00 and a lag of one hour, this machine works at 11:00. The order of edits
   * by clock can thus differ from their true order.
   */
  #setClock(): void {
    this.#world.setClock(this.#world.now - this.#slow);
  }
  /**
   * Must be awaited before the first deed or sync, since the projects come from the disk here.
   */
  async begin(): Promise<void> {
    this.#setClock();
    await this.#store.keeper.hydrate();
  }
  /** The program ends in the middle of everything, and starts again. */
  async kill(): Promise<void> {
    // Forgets the halted sync. Nothing calls its continuation any more, so it stays where it
    // stopped and never reaches its end.
    this.#goOn = undefined;
    // A copy, so that whatever the dead store still writes goes to the old map and can't reach the
    // new program.
    this.#disk = new Map(this.#disk);
    this.#store = this.#start();
    await this.begin();
  }

  /**
   * One entry for each canvas. A project without canvases yields none, so deeds never start from
   * it, though a canvas can still be moved into it.
   */
  #places = (): Place[] => this.projects.flatMap((project) => project.canvases.map((canvas) => ({ project, canvas })));
  /**
   * The texts of the media a value names, leaving out files that this machine lacks.
   */
  #filesIn = (value: unknown): string[] =>
    collectMedia(value).flatMap(({ key }) => (this.#files.has(key) ? [this.#files.get(key) ?? ""] : []));
  /** Nobody deletes what he can't see. */
  #isWhole = (value: unknown): boolean => collectMedia(value).every(({ key }) => this.#files.has(key));
  /**
   * Searches the value's JSON together with the texts of its files, so a file node counts for the
   * word in its file although the node itself holds only a reference.
   */
  wordsIn = (value: unknown): string[] => JSON.stringify([value, this.#filesIn(value)]).match(/word-\d+/g) ?? [];
  /**
   * Call it before the change and with what this machine holds. A word that another user put in
   * the same spot, not yet seen here, then stays in the set and must survive the sync.
   */
  #take(value: unknown): void {
    for (const word of this.wordsIn(value)) this.#world.words.delete(word);
  }

  #node(metadata: CanvasNode["metadata"]): CanvasNode {
    return { id: this.#world.id(), type: "text", title: "", position: { x: 0, y: 0 }, width: 1, height: 1, metadata };
  }
  #textNode = () => this.#node({ content: this.#world.word(), status: "success" });
  #fileNode(projectId: string): CanvasNode {
    const assetId = this.#world.id();
    const relativePath = `assets/${assetId}.txt`;
    const assetRef: ProjectFileAssetRef = { backend: "project-file", projectId, assetId, relativePath, revision: 1 };
    // The file is there before a node names it, so no sync can find a fresh node whose file is
    // still lacking here.
    this.#files.set(projectFileKey(assetRef), this.#world.word());
    return this.#node({ assetRef, status: "success" });
  }
  #canvas = (): Canvas => ({
    ...createCanvasRecord("Canvas"),
    id: this.#world.id(),
    nodes: this.#world.random() < 0.3 ? [] : [this.#textNode()],
  });
  #change(update: (projects: Project[]) => Project[]): void {
    this.#actions.mergeProjects(update);
  }
  #changeNodes({ project, canvas }: Place, nodes: CanvasNode[]): void {
    this.#actions.updateCanvas(project.id, canvas.id, { nodes });
  }
  /**
   * Finds the node by identity, so it must come from this place's canvas. A copy would match
   * nothing and leave the list as it was.
   */
  #changeNode(place: Place, before: CanvasNode, after: CanvasNode): void {
    this.#changeNodes(
      place,
      place.canvas.nodes.map((node) => (node === before ? after : node)),
    );
  }
  /**
   * Does nothing if the id is taken here. Two machines can still make a project with the same
   * fixed id before they sync, which makes the merge join projects of separate origin.
   */
  #createProject(id = this.#world.id()): void {
    if (this.projects.some((project) => project.id === id)) return;
    const project = { ...createProjectRecord("Project"), id, workspacePath: `/here/${this.#slow}` };
    this.#change((projects) => [{ ...project, canvases: [this.#canvas()] }, ...projects]);
  }

  readonly #look: Deed = ({ project, canvas }) =>
    this.#actions.updateCanvas(project.id, canvas.id, { viewport: { x: this.#world.random(), y: 0, k: 1 } });
  /** What users do, and how often. */
  readonly #deeds: [number, Deed][] = [
    [4, (place) => this.#changeNodes(place, [...place.canvas.nodes, this.#textNode()])],
    [2, (place) => this.#changeNodes(place, [...place.canvas.nodes, this.#fileNode(place.project.id)])],
    [3, this.#look],
    [
      3,
      (place) => {
        // A waiting node is left alone because its run will replace the content, and a file node
        // because its word lies in the file. The old word is taken before the new one goes in.
        const node = this.#world.pick(place.canvas.nodes);
        if (!node || isWaiting(node) || node.metadata.assetRef) return;
        this.#take(node);
        this.#changeNode(place, node, { ...node, metadata: { ...node.metadata, content: this.#world.word() } });
      },
    ],
    [
      2,
      ({ canvas }) => {
        // Changes a file under its old key and leaves the node untouched, so only the file's hash
        // shows that there is something to sync.
        const key = this.#world.pick(collectMedia(canvas))?.key;
        if (key === undefined || !this.#files.has(key)) return;
        this.#take(this.#files.get(key));
        this.#files.set(key, this.#world.word());
      },
    ],
    [
      2,
      (place) => {
        const node = this.#world.pick(place.canvas.nodes);
        if (!node || isWaiting(node) || node.metadata.assetRef) return;
        // The node keeps its word while it waits. The task's id goes both into the node and into
        // the runs, and finishing the run checks that the two still agree.
        const remoteTask = { id: this.#world.id(), status: "pending" as const, submittedAt: 1 };
        this.#changeNode(place, node, { ...node, metadata: { ...node.metadata, status: "loading", remoteTask } });
        this.runs.set(remoteTask.id, { canvasId: place.canvas.id, nodeId: node.id });
      },
    ],
    [
      1,
      (place) => {
        // Moves the node without touching its file, so no word comes or goes. This sets a change
        // of the node against a change of its file made elsewhere.
        const node = this.#world.pick(place.canvas.nodes.filter(({ metadata }) => metadata.assetRef));
        if (node) this.#changeNode(place, node, { ...node, position: { x: this.#world.random(), y: 0 } });
      },
    ],
    [2, () => this.#finishRun()],
    [
      1,
      (place) => {
        // Waiting nodes stay, or their runs would have nowhere to put a result. Nodes whose files
        // are lacking here stay as well, since their words could not be taken.
        const node = this.#world.pick(place.canvas.nodes);
        if (!node || isWaiting(node) || !this.#isWhole(node)) return;
        this.#take(node);
        this.#changeNodes(
          place,
          place.canvas.nodes.filter((one) => one !== node),
        );
      },
    ],
    [1, () => this.#createProject()],
    [1, () => this.#createProject(HOME_PROJECT_ID)],
    [
      1,
      ({ project }) => {
        const canvas = this.#canvas();
        this.#change((projects) =>
          projects.map((one) => (one === project ? { ...one, canvases: [...one.canvases, canvas] } : one)),
        );
      },
    ],
    [
      1,
      ({ project, canvas }) => {
        // The target may be the project the canvas is already in. No word is taken, so everything
        // on the canvas must survive the move.
        const target = this.#world.pick(this.projects);
        if (target) this.#actions.moveCanvasToProject(project.id, canvas.id, target.id);
      },
    ],
    [
      1,
      ({ project, canvas }) => {
        // A single waiting node or lacking file keeps the whole canvas, for the same reasons as
        // with a node.
        if (canvas.nodes.some(isWaiting) || !this.#isWhole(canvas)) return;
        this.#take(canvas);
        this.#actions.deleteCanvas(project.id, canvas.id, { allowLast: true });
      },
    ],
    [
      1,
      ({ project }) => {
        if (project.canvases.some(({ nodes }) => nodes.some(isWaiting)) || !this.#isWhole(project)) return;
        this.#take(project);
        this.#actions.deleteProjects([project.id]);
      },
    ],
    // No word: of two new titles one is lost, as of all fields of a project.
    [1, ({ project }) => this.#actions.renameProject(project.id, this.#world.id())],
  ];
  /**
   * Repeats each deed by its weight, so that a plain pick respects it. The weights add up to 27,
   * so a new text node, with weight 4, comes about once in seven picks.
   */
  readonly #oftenDeeds = this.#deeds.flatMap(([times, deed]) => Array<Deed>(times).fill(deed));

  async #do(deed: Deed | undefined): Promise<void> {
    this.#setClock();
    // The place is picked anew for each deed, so it shows what the last sync or deed left. Without
    // any canvas the deed is dropped and a project is made instead.
    const place = this.#world.pick(this.#places());
    if (place) deed?.(place);
    else this.#createProject();
    // Waits for the disk, so that a crash after the deed can't undo it and the words it left may
    // be demanded later.
    await this.#actions.flush();
  }
  act = (): Promise<void> => this.#do(this.#world.pick(this.#oftenDeeds));
  look = (): Promise<void> => this.#do(this.#look);

  #finishRun(): void {
    // The oldest run, as a map keeps the order in which entries were added.
    const [task] = this.runs;
    if (!task) return;
    const [id, { canvasId, nodeId }] = task;
    this.runs.delete(id);
    // Looks through all projects by the canvas's id, since the canvas may have moved to another
    // one while the run was on.
    const place = this.#places().find(({ canvas }) => canvas.id === canvasId);
    const node = place?.canvas.nodes.find((one) => one.id === nodeId);
    // A check of the sync itself: whatever it merged, a node that waits on this machine must still
    // be here with its task.
    if (!place || node?.metadata.remoteTask?.id !== id) throw new Error(`nothing waits for ${id} any more`);
    // The result replaces the content the node kept while waiting, so that word goes first.
    this.#take(node);
    const resting = restingNode(node);
    const metadata = { ...resting.metadata, content: this.#world.word(), status: "success" as const };
    this.#changeNode(place, node, { ...resting, metadata });
  }
  async finishRuns(): Promise<void> {
    this.#setClock();
    while (this.runs.size > 0) this.#finishRun();
    await this.#actions.flush();
  }

  readonly #place: MediaPlace = {
    keeps: () => true,
    find: async ({ key, ref }) => {
      const text = this.#files.get(key);
      // Answers null for a file this machine lacks, and for media without a project file
      // reference.
      if (text === undefined || !ref) return null;
      // The text's length passes for its bytes, which holds because words are plain ASCII.
      const facts = { bytes: text.length, mimeType: "text/plain", sha256: hashOfText(text) };
      const named = { originalName: ref.assetId, kind: "text", createdAt: "", updatedAt: "" } as const;
      const record: ProjectAssetRecord = { ...ref, ...facts, ...named, source: { type: "canvas-import" } };
      return { ...facts, record };
    },
    source: async ({ key }) => ({ kind: "page", blob: new Blob([this.#files.get(key) ?? ""]) }),
    receive: async (client, entry, { key }) => {
      const reply = await client.get(entry.path, { kind: "page" }, entry);
      // Missing or damaged content is passed on as it is, and the file that is here stays
      // untouched.
      if (reply.state !== "done") return reply.state;
      this.#files.set(key, (await reply.content?.text()) ?? "");
      return "done";
    },
  };

  /** Here the user may do something, or the program end. */
  #pause = (): Promise<void> =>
    new Promise((goOn) => {
      // Must be set before the step is told of the pause, as the next step looks here to know
      // whether to resume or to start anew. There is room for one continuation, so two pauses at
      // the same time would lose one.
      this.#goOn = goOn;
      this.#onPause();
    });

  async #run(): Promise<void> {
    const client = this.#world.server.client();
    const openMedia = (): SyncMedia => {
      const media = openSyncMedia({ client, domain: "canvas", places: [this.#place] });
      const { bring, send } = media;
      return {
        ...media,
        // Halts on both sides of the download, so the user can edit after the manifest was read
        // and again after its files came, but before the rest of the merge.
        bring: async (...given) => {
          await this.#pause();
          await bring(...given);
          await this.#pause();
        },
        send: async (...given) => {
          await this.#pause();
          return send(...given);
        },
      };
    };
    // Halts with the manifest ready but not yet written. Another machine may write in that gap;
    // the server then refuses this one, and the domain reads and merges again.
    const replace: typeof client.replace = async (...given) => {
      await this.#pause();
      return client.replace(...given);
    };
    // Copies nothing if the source is lacking here, and leaves the target as it is.
    const copyFile = async (from: ProjectFileAssetRef, to: ProjectFileAssetRef) => {
      const text = this.#files.get(projectFileKey(from));
      if (text !== undefined) this.#files.set(projectFileKey(to), text);
    };
    const domains = [canvasDomain({ projects: this.#store.useStore, entities: this.#entities, copyFile })];
    const sync = syncDomains({ client: { ...client, replace }, domains, openMedia, report: () => undefined });
    // A failure counts only while the server behaves. With trouble set, a failed sync is expected,
    // and a later one may make up for it.
    await sync.catch((failure) => {
      if (!this.#world.server.trouble) throw failure;
    });
  }

  /** A part of a sync, up to the next request. Answers whether it has ended. */
  async step(): Promise<boolean> {
    this.#setClock();
    const goOn = this.#goOn;
    // Cleared before going on, so that if the sync ends without another pause, the next step
    // starts a new one.
    this.#goOn = undefined;
    return new Promise((resolve, reject) => {
      // Both answers are set before the sync goes on. The end is looked up only when it comes, so
      // it reaches the current step and not the one that started the sync.
      this.#onPause = () => resolve(false);
      this.#onEnd = (failure) => (failure ? reject(failure) : resolve(true));
      if (goOn) goOn();
      else
        this.#run().then(
          () => this.#onEnd(),
          (error: unknown) => this.#onEnd(error),
        );
    });
  }
  #onEnd: (failure?: unknown) => void = () => undefined;

  /**
   * Finishes a halted sync if there is one, and otherwise runs a new one from start to end.
   */
  async sync(): Promise<void> {
    while (!(await this.step()));
  }
}

async function startMachines(count: number, world: PlayedWorld): Promise<PlayedMachine[]> {
  // The first machine is on time, the second an hour behind, the third two hours.
  const machines = Array.from({ length: count }, (_, index) => new PlayedMachine(world, index * 60 * MINUTE));
  for (const machine of machines) await machine.begin();
  return machines;
}

/** Users who sync before and after their work; meanwhile the others only look. */
export async function takeTurns(count: number, world: PlayedWorld): Promise<PlayedMachine[]> {
  const machines = await startMachines(count, world);
  for (let turn = 0; turn < 20; turn++) {
    // Up to half an hour passes, less than the lag between two machines, so a later edit often
    // bears an earlier time.
    world.now += world.random() * 30 * MINUTE;
    const machine = world.pick(machines);
    await machine?.sync();
    for (let deed = 0; deed < 3; deed++) await machine?.act();
    await machine?.sync();
    // May pick the machine that has just synced. A look changes only the viewport, so it adds no
    // word and must not push aside real work.
    await world.pick(machines)?.look();
  }
  return machines;
}

/** One play: the machines work and sync in disorder for a while. */
export async function playMachines(count: number, world: PlayedWorld): Promise<PlayedMachine[]> {
  const machines = await startMachines(count, world);
  for (let turn = 0; turn < 60; turn++) {
    world.now += world.random() * 30 * MINUTE;
    const machine = world.pick(machines);
    // Out of 100 turns about 45 are deeds, 40 single steps, 8 whole syncs and 4 crashes. The other
    // 3 are split evenly between emptying the server and setting it back.
    const chance = world.random();
    if (chance < 0.45) await machine?.act();
    else if (chance < 0.85) await machine?.step();
    else if (chance < 0.93) await machine?.sync();
    else if (chance < 0.97) await machine?.kill();
    else if (chance < 0.985) world.server.empty();
    else world.server.setBack(world.random);
  }
  return machines;
}
