/*
 * Turns the project store's records into the small tree the sidebar draws, with the home project's
 * canvases set apart from the rest. readProjectTree builds a new tree at each call; useProjectTree
 * runs it as a store selector and keeps the last result in a ref.
 */
import { useRef } from "react";
import { compareByUpdatedAt, HOME_PROJECT_ID } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import type { Project } from "../../types/canvas.ts";

export interface TreeCanvas {
  id: string;
  title: string;
}
export interface TreeProject {
  id: string;
  title: string;
  icon: string;
  color: string;
  /** Newest change first. */
  canvases: TreeCanvas[];
}
export interface ProjectTree {
  projects: TreeProject[];
  /** The canvases of the hidden home project. */
  uncategorized: TreeCanvas[];
}

/**
 * The sort works on a copy, so the array held by the store keeps its order.
 */
const canvasesOf = ({ canvases }: Project): TreeCanvas[] =>
  canvases.toSorted(compareByUpdatedAt).map(({ id, title }) => ({ id, title }));

export function readProjectTree(projects: readonly Project[]): ProjectTree {
  const home = projects.find(({ id }) => id === HOME_PROJECT_ID);
  return {
    projects: projects
      .filter((project) => project !== home)
      .map((project) => {
        const { id, title, icon, color } = project;
        return { id, title, icon, color, canvases: canvasesOf(project) };
      }),
    uncategorized: home ? canvasesOf(home) : [],
  };
}

/** Every stroke on a canvas changes the store; the tree changes only with what it shows. */
export function useProjectTree(): ProjectTree {
  const last = useRef({ text: "", tree: null as ProjectTree | null });
  return useProjectStore(({ projects }) => {
    const tree = readProjectTree(projects);
    const text = JSON.stringify(tree);
    // A selector that returned a fresh object each time would rerender the sidebar at each store
    // change. A stroke that leaves titles and canvas order alone gives equal text, so the old tree
    // object is returned; a rename gives another text and replaces it.
    if (last.current.tree === null || last.current.text !== text) last.current = { text, tree };
    return last.current.tree ?? tree;
  });
}
