import { create } from "zustand";
import { randomId } from "../../lib/ids.ts";
import { appState } from "../../lib/storage/page-database.ts";
import { createHostCopy } from "../../lib/storage/text-copy.ts";
import { isOurTurn } from "../../lib/storage/writing-turn.ts";
import type { Canvas, CanvasNode, NodeMetadata, Project } from "../../types/canvas.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { isNestedTooDeep } from "../model/nesting.ts";
import { copiesOf } from "./copy-numbers.ts";
import { withHostCopy } from "./host-copy.ts";
import { workerWriter } from "./main-text.ts";
import {
  type NodesUpdate,
  type TransactionOptions,
  type TransactionResult,
  transactCanvasNodes,
} from "./node-transactions.ts";
import { changeCanvas, changeProject, findCanvas } from "./project-changes.ts";
import { formatEnvelope, type HydrationStatus, type ProjectDisk, ProjectKeeper } from "./project-keeper.ts";
import {
  createCanvasRecord,
  createProjectRecord,
  findProjectById,
  HOME_PROJECT_ID,
  isoNow,
  normalizeCategory,
  type ProjectAppearance,
} from "./project-records.ts";
import type { StopContext } from "./run-context.ts";
import { CANVAS_STORE_KEY } from "./storage-keys.ts";
import { isStoredProject, normalizeLegacyProjects, readForeignProject } from "./stored-projects.ts";

export type CanvasPatch = Partial<
  Pick<
    Canvas,
    | "title"
    | "nodes"
    | "connections"
    | "chatSessions"
    | "activeChatId"
    | "backgroundMode"
    | "showImageInfo"
    | "viewport"
  >
>;
export interface CanvasPlace {
  projectId: string;
  canvasId: string;
}
export type HomeCanvasTarget = { projectId: string; canvasId?: string };
export type HomeCanvasResult = ({ ok: true } & CanvasPlace) | { ok: false; reason: "not-ready" | "project-missing" };
export interface CanvasAssetChange {
  canvasId: string;
  nodeId: string;
  metadata: NodeMetadata;
}

export interface ProjectState {
  /** True once the stored projects were read, well or not. */
  hydrated: boolean;
  hydrationStatus: HydrationStatus;
  /** True as long as the latest changes can't be written; they are tried again by themselves. */
  saveFailed: boolean;
  /** The page's database was empty, and the projects come from the host's copy. */
  restored: boolean;
  /** Newest first. The only part of the state that is kept. */
  projects: Project[];
}

export interface ProjectActions {
  createProject(title?: string, appearance?: ProjectAppearance): CanvasPlace;
  /** Answers the new canvas's id, or an empty text without the project. */
  createCanvas(projectId: string, title?: string): string;
  /** A canvas in the hidden project of the home page, which is made when it is missing. */
  addHomeCanvas(title: string): CanvasPlace;
  /** A fresh canvas of the home project or of the target; an empty target canvas is used as it is. */
  createHomeCanvas(target?: HomeCanvasTarget | null): HomeCanvasResult;
  moveCanvasToProject(fromProjectId: string, canvasId: string, toProjectId: string): void;
  renameCanvas(projectId: string, canvasId: string, title: string): void;
  /** A project's only canvas stays unless `allowLast` is set. */
  deleteCanvas(projectId: string, canvasId: string, options?: { allowLast?: boolean }): void;
  updateCanvas(projectId: string, canvasId: string, patch: CanvasPatch): void;
  touchCanvas(projectId: string, canvasId: string): void;
  /** The same list from `update` changes nothing and answers false. */
  updateCanvasNodes(projectId: string, canvasId: string, update: (nodes: CanvasNode[]) => CanvasNode[]): boolean;
  applyCanvasAssetMigration(projectId: string, changes: readonly CanvasAssetChange[]): boolean;
  /** A change that is kept before it is seen; see `transactCanvasNodes`. */
  transactCanvasNodes(
    projectId: string,
    canvasId: string,
    update: NodesUpdate,
    options?: TransactionOptions,
  ): Promise<TransactionResult>;
  /** Settled when the projects are kept as they are now; fails when they could not be. */
  flush(context?: StopContext): Promise<void>;
  findCanvas(canvasId: string): { project: Project; canvas: Canvas } | null;
  renameProject(projectId: string, title: string): void;
  updateProjectAppearance(projectId: string, appearance: ProjectAppearance & { title?: string }): void;
  setProjectWorkspacePath(projectId: string, path: string): void;
  deleteProjects(projectIds: readonly string[]): void;
  /** Another list made from the present one, in the same step. The same list changes nothing. */
  mergeProjects(update: (projects: Project[]) => Project[]): void;
  /** Takes over a synchronised list. An unreadable project doesn't replace the one that is here. */
  replaceProjects(projects: readonly unknown[]): void;
  setProjectCategory(projectId: string, category: unknown): void;
  importProject(value: unknown): string;
}
export type ProjectStore = ProjectState & ProjectActions;

const untitledCanvas = () => translate("canvas.canvas.untitled");

function requestWorkspace(projectId: string, title: string, record: (path: string) => void): void {
  globalThis.window?.lumavane?.agent.ensureProjectWorkspace(projectId, title).then(
    (answer) => answer.ok && record(answer.path),
    // The folder is asked for again when the first file is written.
    () => undefined,
  );
}

export function createProjectStore(disk: ProjectDisk) {
  const useStore = create<ProjectStore>()((set, get) => {
    const change = (update: (projects: Project[], now: string) => Project[]): boolean => {
      const { projects } = get();
      const changed = update(projects, isoNow());
      if (changed === projects) return false;
      set({ projects: changed });
      return true;
    };
    const patchProject = (id: string, patch: (project: Project) => Partial<Project>) =>
      change((projects, updatedAt) =>
        changeProject(projects, id, (project) => ({ ...project, ...patch(project), updatedAt })),
      );
    const patchCanvas = (projectId: string, canvasId: string, patch: (canvas: Canvas) => Canvas) =>
      change((projects, now) => changeCanvas(projects, projectId, canvasId, now, patch));
    const placeOf = (project: Project): CanvasPlace => ({
      projectId: project.id,
      canvasId: project.canvases[0]?.id ?? "",
    });

    return {
      hydrated: false,
      hydrationStatus: "pending",
      saveFailed: false,
      restored: false,
      projects: [],

      createProject(title = translate("canvas.project.untitled"), appearance) {
        const project = createProjectRecord(title, isoNow(), appearance);
        change((projects) => [project, ...projects]);
        requestWorkspace(project.id, title, (path) => get().setProjectWorkspacePath(project.id, path));
        return placeOf(project);
      },
      createCanvas(projectId, title = untitledCanvas()) {
        const canvas = createCanvasRecord(title);
        const isAdded = patchProject(projectId, ({ canvases }) => ({ canvases: [...canvases, canvas] }));
        return isAdded ? canvas.id : "";
      },
      addHomeCanvas(title) {
        const { projects, createCanvas } = get();
        if (findProjectById(projects, HOME_PROJECT_ID)) {
          return { projectId: HOME_PROJECT_ID, canvasId: createCanvas(HOME_PROJECT_ID, title) };
        }
        const project = { ...createProjectRecord(title), id: HOME_PROJECT_ID };
        change((others) => [project, ...others]);
        return placeOf(project);
      },
      createHomeCanvas(target) {
        const { hydrated, hydrationStatus, projects, createCanvas, addHomeCanvas } = get();
        if (!hydrated || hydrationStatus !== "success") return { ok: false, reason: "not-ready" };
        if (!target) return { ok: true, ...addHomeCanvas(untitledCanvas()) };
        const { projectId } = target;
        const project = findProjectById(projects, projectId);
        if (!project) return { ok: false, reason: "project-missing" };
        const wanted = project.canvases.find(({ id }) => id === target.canvasId);
        if (wanted && wanted.nodes.length === 0 && wanted.connections.length === 0) {
          return { ok: true, projectId, canvasId: wanted.id };
        }
        return { ok: true, projectId, canvasId: createCanvas(projectId) };
      },
      moveCanvasToProject(fromProjectId, canvasId, toProjectId) {
        change((projects, updatedAt) => {
          const canvas = findProjectById(projects, fromProjectId)?.canvases.find(({ id }) => id === canvasId);
          if (fromProjectId === toProjectId || !canvas || !findProjectById(projects, toProjectId)) return projects;
          return projects.map((project) => {
            if (project.id === toProjectId) return { ...project, updatedAt, canvases: [...project.canvases, canvas] };
            if (project.id !== fromProjectId) return project;
            return { ...project, updatedAt, canvases: project.canvases.filter((one) => one !== canvas) };
          });
        });
      },
      renameCanvas(projectId, canvasId, title) {
        patchCanvas(projectId, canvasId, (canvas) => ({ ...canvas, title: title.trim() || untitledCanvas() }));
      },
      deleteCanvas(projectId, canvasId, { allowLast = false } = {}) {
        change((projects, updatedAt) =>
          changeProject(projects, projectId, (project) => {
            const deleted = project.canvases.find(({ id }) => id === canvasId);
            if (!deleted || (project.canvases.length === 1 && !allowLast)) return project;
            const canvases = project.canvases.filter((canvas) => canvas !== deleted);
            // Without a version no other machine knows it.
            const { versions } = deleted;
            const deletedCanvases = versions && { ...project.deletedCanvases, [canvasId]: versions };
            return { ...project, updatedAt, canvases, ...(deletedCanvases && { deletedCanvases }) };
          }),
        );
      },
      updateCanvas(projectId, canvasId, patch) {
        patchCanvas(projectId, canvasId, (canvas) => ({ ...canvas, ...patch }));
      },
      touchCanvas(projectId, canvasId) {
        patchCanvas(projectId, canvasId, (canvas) => ({ ...canvas }));
      },
      updateCanvasNodes: (projectId, canvasId, update) =>
        patchCanvas(projectId, canvasId, (canvas) => {
          const nodes = update(canvas.nodes);
          return nodes === canvas.nodes ? canvas : { ...canvas, nodes };
        }),
      applyCanvasAssetMigration(projectId, changes) {
        const metadata = new Map(changes.map((one) => [`${one.canvasId}\n${one.nodeId}`, one.metadata]));
        const migrate = (canvas: Canvas): Canvas => {
          const changed = (node: CanvasNode) => metadata.get(`${canvas.id}\n${node.id}`);
          if (!canvas.nodes.some(changed)) return canvas;
          const nodes = canvas.nodes.map((node) => {
            const next = changed(node);
            return next ? { ...node, metadata: next } : node;
          });
          return { ...canvas, nodes };
        };
        return change((projects, updatedAt) =>
          changeProject(projects, projectId, (project) => {
            const canvases = project.canvases.map(migrate);
            const isChanged = canvases.some((canvas, index) => canvas !== project.canvases[index]);
            return isChanged ? { ...project, updatedAt, canvases } : project;
          }),
        );
      },
      transactCanvasNodes: (projectId, canvasId, update, options) =>
        transactCanvasNodes(keeper, { projectId, canvasId }, update, options),
      flush: (context) => keeper.flush(context),
      findCanvas: (canvasId) => findCanvas(get().projects, canvasId),
      renameProject(projectId, title) {
        patchProject(projectId, (project) => ({ title: title.trim() || project.title }));
      },
      updateProjectAppearance(projectId, { title, icon, color }) {
        patchProject(projectId, (project) => ({
          title: title?.trim() || project.title,
          icon: icon || project.icon,
          color: color || project.color,
        }));
      },
      setProjectWorkspacePath(projectId, workspacePath) {
        patchProject(projectId, () => ({ workspacePath }));
      },
      deleteProjects(projectIds) {
        change((projects) => {
          const kept = projects.filter(({ id }) => !projectIds.includes(id));
          return kept.length === projects.length ? projects : kept;
        });
      },
      mergeProjects: (update) => void change(update),
      replaceProjects(incoming) {
        change((projects) =>
          incoming.flatMap((value) => {
            const id = (value as Partial<Project> | null)?.id;
            const present = projects.find((project) => project.id === id);
            const [project] = isStoredProject(value) && !isNestedTooDeep(value) ? normalizeLegacyProjects([value]) : [];
            if (!project) return present ?? [];
            const workspacePath = project.workspacePath ?? present?.workspacePath;
            return workspacePath === undefined ? project : { ...project, workspacePath };
          }),
        );
      },
      setProjectCategory(projectId, category) {
        patchProject(projectId, () => ({ category: normalizeCategory(category) }));
      },
      importProject(value) {
        const read = readForeignProject(value);
        const title = (value as Partial<Project> | null)?.title;
        const fallback = typeof title === "string" && title ? title : translate("canvas.project.imported");
        const { workspacePath: _, ...source } = read ?? createProjectRecord(fallback);
        const canvases = source.canvases.map((canvas) => ({ ...canvas, id: randomId() }));
        const project: Project = { ...source, id: randomId(), canvases };
        change((projects) => [project, ...projects]);
        return project.id;
      },
    };
  });

  const keeper = new ProjectKeeper(
    {
      get: () => useStore.getState().projects,
      set: (projects) => useStore.setState({ projects }),
      setStatus: (hydrationStatus) => useStore.setState({ hydrated: hydrationStatus !== "pending", hydrationStatus }),
      setSaveFailed: (saveFailed) => useStore.setState({ saveFailed }),
    },
    disk,
  );
  useStore.subscribe((state, before) => {
    if (state.projects !== before.projects) keeper.changed();
  });
  return { useStore, keeper };
}

/** So long a closing page waits at most. */
const FETCHING_MS = 200;

const mainText = workerWriter(
  () => new Worker(new URL("./main-text-worker.ts", import.meta.url), { type: "module", name: "canvas-store" }),
);
const copy = createHostCopy(
  { name: "projects", current: () => page.keeper.mainText(), bytes: mainText.lastWritten },
  copiesOf(CANVAS_STORE_KEY),
);
const texts = withHostCopy(appState, CANVAS_STORE_KEY, copy, () => useProjectStore.setState({ restored: true }));
const page = createProjectStore({
  texts,
  async writeMain(projects, revision) {
    copy?.changed();
    // Where workers fail, holding up the page is better than losing its work.
    await mainText
      .write(projects, revision)
      .catch(() => texts.set(CANVAS_STORE_KEY, formatEnvelope(projects, revision)));
  },
});

/** The page's one store of projects and canvases. */
export const useProjectStore = page.useStore;

/** Lets the host's copy follow now: what was just kept is paid, and no minute of it may be lost. */
export const copyProjects = (): void => void copy?.kept().catch((error) => console.error("[copies]", error));

// Without a page there is no database, and nothing to read.
if (globalThis.indexedDB) {
  void isOurTurn.then((isOurs) => (isOurs ? page.keeper.hydrate() : undefined));
  let isWriting = false;
  globalThis.addEventListener("beforeunload", (event) => {
    const lastWrite = page.keeper.beginLastWrite();
    isWriting = lastWrite !== undefined;
    void lastWrite?.then(() => {
      isWriting = false;
    });
    copy?.leave();
    // The browser then asks whether to leave.
    if (page.keeper.holdsUnwritable()) event.preventDefault();
  });
  // The browser fetches a large text from the page in its own time, and drops the write when the page is gone before.
  globalThis.addEventListener("pagehide", () => {
    const end = isWriting ? performance.now() + FETCHING_MS : 0;
    while (performance.now() < end);
  });
  // On a full disk browsers throw away what web sites keep, unless they were asked not to.
  const stop = useProjectStore.subscribe(({ projects }) => {
    if (projects.length === 0) return;
    stop();
    void navigator.storage?.persist().catch(() => undefined);
  });
}
