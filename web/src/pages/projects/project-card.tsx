/*
 * Draws a project as a link with two tilted sheets above a front panel that carries its icon,
 * title, canvas count and update time. The pictures come from `projectCardArtifacts`, and each is
 * resolved to an image address by its own `Thumbnail`. Sheets without a picture are drawn empty,
 * so a new project still looks like a folder.
 */
import { Link, useLocation } from "react-router";
import { useCover } from "../../canvas/open/view/use-cover.ts";
import type { Project } from "../../types/canvas.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { formatSyncTime } from "../../ui/shared/format.ts";
import { ProjectIcon } from "../../ui/shared/project-icon.tsx";
import { type CardArtifact, projectCardArtifacts } from "./card-artifacts.ts";

/**
 * What both sheets share. The position and tilt come from TILTS.
 */
const SHEET =
  "absolute top-4 h-24 w-[46%] overflow-hidden rounded-lg border border-border bg-card shadow-menu transition-transform duration-(--duration-slow) ease-emphasis";
/**
 * One entry per sheet, drawn in order, so the second lies over the first. The strings also serve
 * as React keys and must differ.
 */
const TILTS = [
  "left-[7%] -rotate-4 group-hover:-translate-y-1.5 group-focus-visible:-translate-y-1.5",
  "right-[7%] rotate-3 group-hover:-translate-y-2.5 group-focus-visible:-translate-y-2.5",
];

/**
 * A component of its own because `useCover` is a hook and the number of pictures varies between
 * projects.
 */
function Thumbnail({ artifact, className }: { artifact: CardArtifact; className: string }) {
  const url = useCover({ kind: "image", assetRef: artifact.assetRef, url: artifact.content });
  // Draws nothing while there is no address, rather than a broken image.
  if (!url) return null;
  return (
    <span className={className}>
      <img src={url} alt={artifact.title} loading="lazy" draggable={false} className="size-full object-cover" />
    </span>
  );
}

/** A project drawn as a folder with its newest pictures behind the front. */
export function ProjectCard({ project }: { project: Project }) {
  const { t, language } = useTranslation();
  // The current query string is carried over into the link to the project.
  const { search } = useLocation();
  const artifacts = projectCardArtifacts(project);
  return (
    <Link
      to={`/projects/${project.id}${search}`}
      data-slot="project-card"
      className={cn(
        "group relative block h-48 overflow-hidden rounded-2xl border border-border transition-colors hover:border-border-strong",
        FOCUS_RING,
      )}
      style={{ backgroundColor: `color-mix(in srgb, ${project.color} 9%, var(--card))` }}
    >
      {TILTS.map((tilt, index) => {
        // A single picture lies on top, an empty sheet behind it.
        const artifact = artifacts[index - (TILTS.length - artifacts.length)];
        // With one picture the offset is 2 - 1 = 1: sheet 0 looks up index -1, finds undefined and
        // stays empty, while sheet 1 gets picture 0. With two pictures the offset is 0 and each
        // sheet takes its own, the newest on top.
        return artifact ? (
          <Thumbnail key={tilt} artifact={artifact} className={cn(SHEET, tilt)} />
        ) : (
          <span key={tilt} data-slot="empty-thumbnail" className={cn(SHEET, tilt, "bg-card/60 shadow-none")} />
        );
      })}
      <span className="absolute inset-x-0 bottom-0 flex h-22 items-center gap-3 rounded-2xl border-border border-t bg-card px-4">
        <ProjectIcon icon={project.icon} color={project.color} size={30} />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium text-[15px]">{project.title}</span>
          <span className="mt-0.5 flex gap-2 text-muted-foreground text-xs">
            <span className="shrink-0">{t("canvas.project.canvasCount", { count: project.canvases.length })}</span>
            <span aria-hidden>·</span>
            <span className="truncate">
              {t("canvas.project.updated", { date: formatSyncTime(project.updatedAt, language) })}
            </span>
          </span>
        </span>
      </span>
    </Link>
  );
}
