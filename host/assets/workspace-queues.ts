import { mkdir, realpath, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { SerialQueues } from "#lib/serial-queues.ts";
import { isMissingError, withinRoot } from "./files.ts";

/** Where the requests that name a folder are carried out. Requests keep theirs, so a move reaches those in line. */
export interface Place {
  path: string;
}

/**
 * One queue for each real workspace folder. A workspace that moves keeps its queue until the copy is whole; what
 * waited behind, and what still names the old folder, is then done in the new one.
 */
export class WorkspaceQueues {
  #queues = new SerialQueues();
  /** Looking up a folder takes time; whoever comes first must still be first in the queue. */
  #arrivals = new SerialQueues();
  #places = new Map<string, Place>();
  /** Where the program makes the folders of projects by itself. */
  #ownRoot: string | undefined;
  /** An empty folder may be what is left where a disk was. */
  isAway: (folder: string) => Promise<boolean> = async () => false;
  /** Counts the documents that asked: a new one names the folders that its projects know. */
  #document = 0;

  /** For a request that takes its turn later: the folder may move until then. */
  place(workspacePath: string): Promise<Place> {
    return this.#arrivals.run(workspacePath, async () => {
      try {
        return await this.#locate(workspacePath);
      } catch (error) {
        if (!isMissingError(error) || !(await this.#isOwn(workspacePath))) throw error;
        await mkdir(workspacePath, { recursive: true });
        return this.#locate(workspacePath);
      }
    });
  }

  /**
   * Folders below this one are made again when the user has deleted them: their projects could take no file any more.
   * Others may lie on a disk that comes back.
   */
  renewBelow(root: string): void {
    this.#ownRoot = root;
  }

  async #isOwn(workspacePath: string): Promise<boolean> {
    if (this.#ownRoot === undefined) return false;
    const parent = await realpath(dirname(this.#ownRoot)).catch(() => "");
    return parent !== "" && withinRoot(join(parent, basename(this.#ownRoot)), workspacePath);
  }

  async run<T>(workspace: string | Place, task: (workspace: string) => Promise<T>): Promise<T> {
    const place = typeof workspace === "string" ? await this.place(workspace) : workspace;
    for (;;) {
      const { path } = place;
      // The folder may have moved while this waited; then the turn is given back and taken in the new one.
      const done = await this.#queues.run(path, async () =>
        place.path === path ? { value: await task(path) } : undefined,
      );
      if (done) return done.value;
    }
  }

  /** Reading takes no turn in the queue. */
  async current(workspacePath: string): Promise<string> {
    return (await this.#locate(workspacePath)).path;
  }

  /** The task copies the workspace and answers its new folder. */
  move(workspacePath: string, copy: (workspace: string) => Promise<string>): Promise<string> {
    const document = this.#document;
    return this.run(workspacePath, async (workspace) => {
      const target = await copy(workspace);
      // Nobody is left who would hear of the new folder.
      if (target === workspace || document !== this.#document) return target;
      for (const [named, place] of [...this.#places]) {
        if (named === target) this.#places.delete(named);
        else if (place.path === workspace) place.path = target;
      }
      return target;
    });
  }

  /**
   * The page that knew of the moves is gone, perhaps before it could write down where its project lies now: from here
   * on each folder is the one that is named.
   */
  forgetMoves(): void {
    this.#document += 1;
    for (const [named, place] of this.#places) place.path = named;
    this.#places.clear();
  }

  async #locate(workspacePath: string): Promise<Place> {
    const named = await realpath(workspacePath);
    if (!(await stat(named)).isDirectory()) throw new Error(`项目工作区不是目录：${workspacePath}`);
    if (await this.isAway(named)) {
      throw Object.assign(new Error(`ENOENT: the disk is away, '${workspacePath}'`), { code: "ENOENT" });
    }
    // Whoever names the new folder knows of the move: from here on the old one is a folder like any other.
    for (const [old, place] of [...this.#places]) if (old !== named && place.path === named) this.#places.delete(old);
    const place = this.#places.get(named) ?? { path: named };
    this.#places.set(named, place);
    return place;
  }
}

/** Shared by everything that writes into workspaces. */
export const workspaceQueues = new WorkspaceQueues();
