import { useEffect, useState } from "react";
import { matchPath } from "react-router";

const PROJECT_PAGES = ["/projects/:projectId", "/canvas/:projectId/:canvasId"];
const projectOf = (path: string) =>
  PROJECT_PAGES.map((pattern) => matchPath(pattern, path)?.params.projectId).find(Boolean);

/**
 * Which projects show their canvases in the sidebar. A project opens by itself when the user gets there, and never
 * closes by itself, not even while the sidebar is narrow.
 */
export function useOpenProjects(path: string) {
  const shown = projectOf(path);
  const [open, setOpen] = useState<ReadonlySet<string>>(() => new Set(shown ? [shown] : []));
  useEffect(() => {
    if (shown) setOpen((ids) => new Set(ids).add(shown));
  }, [shown]);
  const toggle = (id: string) =>
    setOpen((ids) => (ids.has(id) ? new Set([...ids].filter((other) => other !== id)) : new Set(ids).add(id)));
  return { open, toggle };
}
