/*
 * Shows which film version of a shot is current, offers the others in a menu and has a button for
 * making a new one. It holds no state: the order of films says which one is current, and a choice
 * only calls onSwitch, so the parent has to pass the films in a new order for the label to change.
 */
import { ChevronDown } from "lucide-react";
import { type FilmState, filmStateOf, type ShotFilm } from "../../lib/script/shot-nodes.ts";
import { Button } from "../../ui/controls/button.tsx";
import { cn } from "../../ui/controls/cn.ts";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../ui/controls/dropdown-menu.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";

/**
 * Typed as a full Record, so a state added to FilmState fails to compile until it has a colour
 * here.
 */
const DOTS: Readonly<Record<FilmState, string>> = {
  none: "bg-muted-foreground",
  idle: "bg-muted-foreground",
  generating: "bg-warning",
  failed: "bg-danger",
  ready: "bg-success",
};

interface VersionSwitcherProps {
  /** The current one first. */
  films: readonly ShotFilm[];
  /**
   * Locks the menu and shows the other button as loading.
   */
  isGenerating: boolean;
  /**
   * Without it no new film can be made, but switching between the existing ones stays possible.
   */
  isConfirmed: boolean;
  onSwitch(filmId: string): void;
  onRegenerate(): void;
}

/** The films that were made of a shot, and the way to another one. */
export function VersionSwitcher({ films, isGenerating, isConfirmed, onSwitch, onRegenerate }: VersionSwitcherProps) {
  const { t } = useTranslation();
  // The highest number need not be the current one: with films 2, 3, 1 the label names version 2
  // while V3 is marked as the latest. Without films this is -Infinity, which does no harm as the
  // menu then has no entries.
  const newest = Math.max(...films.map(({ no }) => no));
  // A film at work or failed shows that state in place of its length; a missing length, or one of
  // 0, becomes a dash.
  const detailOf = ({ node }: ShotFilm) => {
    const state = filmStateOf(node);
    if (state === "generating") return t("canvas.scriptCompose.versionGenerating");
    if (state === "failed") return t("canvas.scriptCompose.versionFailed");
    return node.metadata.seconds ? `${node.metadata.seconds}s` : "—";
  };
  return (
    <div className="flex items-center gap-1.5">
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="secondary" disabled={isGenerating} className="tabular-nums">
            {t("canvas.scriptCompose.versionLabel", { no: films[0]?.no ?? 1, count: films.length })}
            <ChevronDown aria-hidden />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" className="w-52">
          {films.map((film, index) => {
            // Serves both the dot and the lock on a film that is still being made. Selecting the
            // entry at index 0 calls nothing, since that film is already current.
            const state = filmStateOf(film.node);
            return (
              <DropdownMenuItem
                key={film.node.id}
                disabled={state === "generating"}
                onSelect={() => index > 0 && onSwitch(film.node.id)}
              >
                <span className={cn("size-1.5 shrink-0 rounded-full", DOTS[state])} />
                <span className="font-medium tabular-nums">V{film.no}</span>
                <span className="text-muted-foreground text-xs">{detailOf(film)}</span>
                {film.no === newest && (
                  <span className="ml-auto text-muted-foreground text-xs">
                    {t("canvas.scriptCompose.versionLatest")}
                  </span>
                )}
              </DropdownMenuItem>
            );
          })}
        </DropdownMenuContent>
      </DropdownMenu>
      <span title={isConfirmed || isGenerating ? undefined : t("canvas.scriptCompose.confirmFirst")}>
        <Button variant="outline" loading={isGenerating} disabled={!isConfirmed} onClick={onRegenerate}>
          {t(isGenerating ? "canvas.scriptCompose.generatingVideo" : "canvas.scriptCompose.regenerateVideo")}
        </Button>
      </span>
    </div>
  );
}
