import { createCanvasRecord, createProjectRecord, HOME_PROJECT_ID } from "../project/store/project-records.ts";
import type { Canvas, CanvasNode, Project } from "../types/canvas.ts";
import { mergeProjects, stampProjects } from "./merge.ts";
import { isWaiting, restingNode } from "./runs.ts";
import { atOnce } from "./slices.ts";
import { arrivingProjects, departingProjects } from "./travel.ts";

// Machines whose users work and sync in any order, for tests: nothing here waits for a real clock or network.

const MINUTE = 60_000;
const FILES = { sha256Of: () => undefined };
const titleOfOther = (title: string) => `${title} (other version)`;

export class PlayedServer {
  text: string | undefined;
  readonly #earlier: string[] = [];

  put(text: string): void {
    this.text = text;
    this.#earlier.push(text);
  }
  setBack(random: () => number): void {
    this.text = this.#earlier[Math.floor(random() * this.#earlier.length)];
  }
}

export class PlayedWorld {
  readonly server = new PlayedServer();
  readonly random: () => number;
  /** Each edit leaves a word. It may only go when a user who saw it took it away. */
  readonly words = new Set<string>();
  now = Date.UTC(2026, 0, 1);
  #count = 0;

  constructor(random: () => number) {
    this.random = random;
  }
  id = (): string => `id-${this.#count++}`;
  word(): string {
    const word = `word-${this.#count++}`;
    this.words.add(word);
    return word;
  }
  pick<T>(list: readonly T[]): T | undefined {
    return list[Math.floor(this.random() * list.length)];
  }
}

const wordsIn = (value: unknown): string[] => JSON.stringify(value).match(/word-\d+/g) ?? [];

export class PlayedMachine {
  projects: Project[] = [];
  #kept = "[]";
  readonly #world: PlayedWorld;
  readonly #slow: number;
  /** The sync under way, one step at a time. */
  #sync: Iterator<void> | undefined;

  constructor(world: PlayedWorld, slow: number) {
    this.#world = world;
    this.#slow = slow;
  }

  #time = () => new Date(this.#world.now - this.#slow).toISOString();
  #keep(): void {
    this.#kept = JSON.stringify(this.projects);
  }
  #change(projects: Project[]): void {
    this.projects = projects;
    this.#keep();
  }
  #places = () => this.projects.flatMap((project) => project.canvases.map((canvas) => ({ project, canvas })));
  #take(value: unknown): void {
    for (const word of wordsIn(value)) this.#world.words.delete(word);
  }
  #changeCanvas(canvasId: string, change: (canvas: Canvas) => Partial<Canvas>): void {
    const updatedAt = this.#time();
    this.#change(
      this.projects.map((project) => {
        const canvases = project.canvases.map((canvas) =>
          canvas.id === canvasId ? { ...canvas, ...change(canvas), updatedAt } : canvas,
        );
        const isHere = project.canvases.some(({ id }) => id === canvasId);
        return isHere ? { ...project, canvases, updatedAt } : project;
      }),
    );
  }

  #node(): CanvasNode {
    const metadata = { content: this.#world.word(), status: "success" as const };
    return { id: this.#world.id(), type: "text", title: "", position: { x: 0, y: 0 }, width: 1, height: 1, metadata };
  }
  #canvas = (): Canvas => ({
    ...createCanvasRecord("Canvas", this.#time()),
    id: this.#world.id(),
    nodes: this.#world.random() < 0.3 ? [] : [this.#node()],
  });

  createProject(id = this.#world.id()): void {
    if (this.projects.some((project) => project.id === id)) return;
    const project = { ...createProjectRecord("Project", this.#time()), id, canvases: [this.#canvas()] };
    this.#change([{ ...project, workspacePath: `/here/${this.#slow}` }, ...this.projects]);
  }

  /** What users do, the frequent things more than once. */
  readonly #deeds: ((place: { project: Project; canvas: Canvas }) => void)[] = [
    ...Array(4).fill(({ canvas }: { canvas: Canvas }) =>
      this.#changeCanvas(canvas.id, ({ nodes }) => ({ nodes: [...nodes, this.#node()] })),
    ),
    ...Array(3).fill(() => this.look()),
    ...Array(3).fill(({ canvas }: { canvas: Canvas }) => {
      const node = this.#world.pick(canvas.nodes);
      if (!node || isWaiting(node)) return;
      this.#take(node);
      const content = this.#world.word();
      this.#changeNode(canvas, node, { ...node, metadata: { ...node.metadata, content } });
    }),
    ...Array(2).fill(({ canvas }: { canvas: Canvas }) => {
      const node = this.#world.pick(canvas.nodes);
      if (!node || isWaiting(node)) return;
      const remoteTask = { id: this.#world.id(), status: "pending" as const, submittedAt: 1 };
      this.#changeNode(canvas, node, { ...node, metadata: { ...node.metadata, status: "loading", remoteTask } });
      this.runs.set(remoteTask.id, { canvasId: canvas.id, nodeId: node.id });
    }),
    ...Array(2).fill(() => this.finishRun()),
    ({ canvas }) => {
      const node = this.#world.pick(canvas.nodes);
      if (!node || isWaiting(node)) return;
      this.#take(node);
      this.#changeCanvas(canvas.id, ({ nodes }) => ({ nodes: nodes.filter((one) => one !== node) }));
    },
    () => this.createProject(),
    () => this.createProject(HOME_PROJECT_ID),
    ({ project }) => {
      const canvases = [...project.canvases, this.#canvas()];
      this.#change(this.projects.map((one) => (one === project ? { ...one, canvases, updatedAt: this.#time() } : one)));
    },
    ({ project, canvas }) => {
      const target = this.#world.pick(this.projects);
      if (!target || target === project) return;
      this.#change(
        this.projects.map((one) => {
          if (one === target) return { ...one, canvases: [...one.canvases, canvas], updatedAt: this.#time() };
          return one === project ? { ...one, canvases: one.canvases.filter((other) => other !== canvas) } : one;
        }),
      );
    },
    ({ project, canvas }) => {
      if (canvas.nodes.some(isWaiting)) return;
      this.#take(canvas);
      const canvases = project.canvases.filter((one) => one !== canvas);
      const deletedCanvases = { ...project.deletedCanvases, [canvas.id]: canvas.versions ?? [] };
      this.#change(this.projects.map((one) => (one === project ? { ...one, canvases, deletedCanvases } : one)));
    },
    ({ project }) => {
      if (project.canvases.some(({ nodes }) => nodes.some(isWaiting))) return;
      this.#take(project);
      this.#change(this.projects.filter((one) => one !== project));
    },
    ({ project }) => {
      // No word: of two new titles one is lost, as of all fields of a project.
      const title = this.#world.id();
      this.#change(this.projects.map((one) => (one === project ? { ...one, title, updatedAt: this.#time() } : one)));
    },
  ];

  /** Where the results of what is being made here belong. */
  readonly runs = new Map<string, { canvasId: string; nodeId: string }>();

  #changeNode({ id }: Canvas, before: CanvasNode, after: CanvasNode): void {
    this.#changeCanvas(id, ({ nodes }) => ({ nodes: nodes.map((node) => (node.id === before.id ? after : node)) }));
  }

  act(): void {
    const place = this.#world.pick(this.#places());
    if (place) this.#world.pick(this.#deeds)?.(place);
    else this.createProject();
  }

  look(): void {
    const canvas = this.#world.pick(this.#places())?.canvas;
    if (canvas) this.#changeCanvas(canvas.id, () => ({ viewport: { x: this.#world.random(), y: 0, k: 1 } }));
  }

  finishRun(): void {
    const [task] = this.runs;
    if (!task) return;
    const [id, { canvasId, nodeId }] = task;
    this.runs.delete(id);
    const canvas = this.#places().find((place) => place.canvas.id === canvasId)?.canvas;
    const node = canvas?.nodes.find((one) => one.id === nodeId);
    if (!canvas || node?.metadata.remoteTask?.id !== id) throw new Error(`nothing waits for ${id} any more`);
    this.#take(node);
    const resting = restingNode(node);
    const metadata = { ...resting.metadata, content: this.#world.word(), status: "success" as const };
    this.#changeNode(canvas, node, { ...resting, metadata });
  }

  *#steps(): Iterator<void> {
    const { server } = this.#world;
    const remote = server.text;
    yield;
    const arrived = remote === undefined ? undefined : arrivingProjects(JSON.parse(remote));
    if (arrived) {
      const side = { projects: arrived.projects, files: FILES };
      this.projects = mergeProjects({ projects: this.projects, files: FILES }, side, titleOfOther);
      yield;
    }
    this.projects = stampProjects({ projects: this.projects, files: FILES });
    this.#keep();
    const departing = atOnce(departingProjects(this.projects, { entitiesOf: () => [], unread: arrived?.unread ?? [] }));
    yield;
    server.put(JSON.stringify(departing));
  }
  step(): void {
    this.#sync ??= this.#steps();
    if (this.#sync.next().done) this.#sync = undefined;
  }
  sync(): void {
    do this.step();
    while (this.#sync);
  }
  kill(): void {
    this.#sync = undefined;
    this.projects = JSON.parse(this.#kept);
  }
}

function startMachines(random: () => number, count: number) {
  const world = new PlayedWorld(random);
  const machines = Array.from({ length: count }, (_, index) => new PlayedMachine(world, index * 60 * MINUTE));
  return { world, machines };
}

/** Users who sync before and after their work; meanwhile the others only look. */
export function takeTurns(random: () => number, count: number): PlayedMachine[] {
  const { world, machines } = startMachines(random, count);
  for (let turn = 0; turn < 20; turn++) {
    world.now += random() * 30 * MINUTE;
    const machine = world.pick(machines);
    machine?.sync();
    for (let deed = 0; deed < 3; deed++) machine?.act();
    machine?.sync();
    world.pick(machines)?.look();
  }
  return machines;
}

/** One play: the machines work and sync in disorder for a while. */
export function playMachines(random: () => number, count: number): { world: PlayedWorld; machines: PlayedMachine[] } {
  const { world, machines } = startMachines(random, count);
  for (let turn = 0; turn < 60; turn++) {
    world.now += random() * 30 * MINUTE;
    const machine = world.pick(machines);
    const chance = random();
    if (chance < 0.45) machine?.act();
    else if (chance < 0.85) machine?.step();
    else if (chance < 0.93) machine?.sync();
    else if (chance < 0.97) machine?.kill();
    else if (chance < 0.985) world.server.text = undefined;
    else world.server.setBack(random);
  }
  return { world, machines };
}
