import { useEffect, useRef } from "react";
import { useLocation, useNavigate } from "react-router";
import { HOME_PROJECT_ID } from "../../project/store/project-records.ts";
import { useProjectStore } from "../../project/store/project-store.ts";
import { translate } from "../../ui/i18n/runtime.ts";

const MODES = ["new", "recent", "choose"];
export const hasMode = (query: URLSearchParams): boolean => MODES.includes(query.get("mode") ?? "");

/**
 * The address may ask for a new canvas or for the latest project. Answers whether that is being done, and the
 * query that goes along to the pages opened from here.
 */
export function useModeQuery(): { opening: boolean; carried: string } {
  const { search, key } = useLocation();
  const navigate = useNavigate();
  const hydrated = useProjectStore((state) => state.hydrated);
  const query = new URLSearchParams(search);
  const mode = query.get("mode");
  const carried = hasMode(query) ? search : "";
  const opening = hydrated && (mode === "new" || mode === "recent");

  // Effects run twice in development, and the page may render again.
  const handledVisit = useRef("");
  useEffect(() => {
    const visit = `${key}${search}`;
    if (!opening || handledVisit.current === visit) return;
    handledVisit.current = visit;
    const { projects, createProject } = useProjectStore.getState();
    const create = () => createProject(translate("canvas.defaultTitle", { count: projects.length + 1 }));
    if (mode === "new") {
      const { projectId, canvasId } = create();
      void navigate(`/canvas/${projectId}/${canvasId}${search}`, { replace: true });
      return;
    }
    const projectId = projects.find(({ id }) => id !== HOME_PROJECT_ID)?.id ?? create().projectId;
    void navigate(`/projects/${projectId}${search}`, { replace: true });
  }, [opening, mode, key, search, navigate]);

  return { opening, carried };
}
