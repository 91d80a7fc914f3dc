/*
 * Lets the user pick, create or drop the project for a new canvas, from a button that opens a
 * searchable list. The choice itself belongs to the caller and comes in as value; kept here are
 * only whether the list or the dialog is open and where the focus goes next. A choice closes the
 * list first, and what follows, onDone or the dialog, runs when the popover hands back the focus.
 * The order matters, as popover and dialog each hold the focus while they are open.
 */
import { Check, ChevronDown, Folder, FolderX, Plus } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { findProjectById, HOME_PROJECT_ID } from "../../project/store/project-records.ts";
import { type HomeCanvasTarget, useProjectStore } from "../../project/store/project-store.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { Input } from "../../ui/controls/input.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/controls/popover.tsx";
import { walkRows } from "../../ui/controls/walk-rows.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ProjectIcon } from "../../ui/shared/project-icon.tsx";
import { CreateProjectDialog } from "../projects/create-project-dialog.tsx";

/** Chooses the project that the new canvas goes into, an old or a new one. */
export function ProjectPicker({
  value,
  onChange,
  onDone,
}: {
  value: HomeCanvasTarget | null;
  onChange: (target: HomeCanvasTarget | null) => void;
  /** The user has chosen, and goes on elsewhere. */
  onDone: () => void;
}) {
  const { t } = useTranslation();
  const { hydrated, projects } = useProjectStore();
  const [isOpen, setIsOpen] = useState(false);
  const [isCreating, setIsCreating] = useState(false);
  /** Where the focus goes from the list; by itself it goes back to the button. */
  const goOn = useRef<() => void>(null);
  // Also empty when the target's project has been deleted meanwhile. The button then looks as if
  // none were chosen, though value still holds the id.
  const chosen = value && findProjectById(projects, value.projectId);

  // Runs when the popover itself asks to open or close, as with its button, Escape or a click
  // outside. Clearing goOn lets such a close give the focus back to the button. The two functions
  // below set isOpen directly, so that this doesn't run and what they put into goOn stays.
  const open = (next: boolean) => {
    goOn.current = null;
    setIsOpen(next);
  };
  // The caller learns of the choice at once, but onDone is only laid by until the list has closed.
  // Called here, it would move the focus while the popover still holds it, and the closing would
  // then bring it back to the button.
  const choose = (target: HomeCanvasTarget | null) => {
    onChange(target);
    goOn.current = onDone;
    setIsOpen(false);
  };
  // The dialog waits for the list to close, so that the two don't contend for the focus.
  const create = () => {
    goOn.current = () => setIsCreating(true);
    setIsOpen(false);
  };
  // Serves both ends of the dialog, with a new project or without one; either way the user goes on
  // where onDone leads.
  const endCreating = () => {
    setIsCreating(false);
    // The dialog holds the focus until it is gone.
    requestAnimationFrame(onDone);
  };

  return (
    <>
      <Popover open={isOpen} onOpenChange={open}>
        <PopoverTrigger
          disabled={!hydrated}
          aria-label={chosen ? t("composer.project.current", { name: chosen.title }) : t("composer.project.select")}
          className={cn(
            "flex h-8 min-w-0 max-w-56 items-center gap-1.5 rounded-lg px-2 text-[13px] transition-colors hover:bg-item-hover hover:text-foreground disabled:opacity-50 data-[state=open]:bg-item-hover",
            FOCUS_RING,
          )}
        >
          {chosen ? (
            <ProjectIcon icon={chosen.icon} color={chosen.color} size={16} />
          ) : (
            <Folder className="size-4 shrink-0" aria-hidden />
          )}
          <span className={cn("truncate", chosen && "text-foreground")}>
            {chosen?.title ?? t("composer.project.label")}
          </span>
          <ChevronDown className="size-3.5 shrink-0" aria-hidden />
        </PopoverTrigger>
        <PopoverContent
          aria-label={t("composer.project.select")}
          className="flex w-72 flex-col overflow-hidden p-0"
          onCloseAutoFocus={(event) => {
            // Nothing was chosen, so that the popover may focus its button as usual.
            if (!goOn.current) return;
            // Without this the popover would focus its button and undo what goOn does with the
            // focus.
            event.preventDefault();
            goOn.current();
          }}
        >
          {/* One that was deleted can be taken back too. */}
          <ProjectList chosenId={value?.projectId} onChoose={choose} onCreate={create} />
        </PopoverContent>
      </Popover>
      <CreateProjectDialog
        open={isCreating}
        onClose={endCreating}
        onCreate={(title, icon, color) => {
          // What createProject gives back carries the projectId and so serves as the target as it
          // is. The state is read at the click, as only its action is needed.
          onChange(useProjectStore.getState().createProject(title, { icon, color }));
          endCreating();
        }}
      />
    </>
  );
}

function ProjectList({
  chosenId,
  onChoose,
  onCreate,
}: {
  chosenId: string | undefined;
  onChoose: (target: HomeCanvasTarget | null) => void;
  onCreate: () => void;
}) {
  const { t } = useTranslation();
  const [search, setSearch] = useState("");
  const projects = useProjectStore((state) => state.projects);
  // An empty search is part of every title and so shows all projects; " LAMP " becomes "lamp" and
  // finds "Lamp shop". Case is folded by the rules of the user's locale.
  const wanted = search.trim().toLocaleLowerCase();
  // The project under HOME_PROJECT_ID is not offered as a row; going without a project is done by
  // the row that chooses null.
  const found = projects.filter(
    ({ id, title }) => id !== HOME_PROJECT_ID && title.toLocaleLowerCase().includes(wanted),
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: hears the arrow keys of the controls inside
    <div className="flex min-h-0 flex-col" onKeyDown={walkRows}>
      <div className="border-border border-b p-1.5">
        <Input
          value={search}
          onChange={(event) => setSearch(event.target.value)}
          placeholder={t("composer.project.search")}
          aria-label={t("composer.project.search")}
          className="border-transparent bg-transparent px-2.5 hover:border-transparent focus-visible:border-transparent focus-visible:ring-0"
        />
      </div>
      <div className="flex flex-col gap-px p-1.5">
        <Row icon={<Plus className="size-4 text-muted-foreground" aria-hidden />} onChoose={onCreate}>
          {t("composer.project.create")}
        </Row>
        {chosenId && (
          <Row icon={<FolderX className="size-4 text-muted-foreground" aria-hidden />} onChoose={() => onChoose(null)}>
            {t("composer.project.none")}
          </Row>
        )}
      </div>
      <div className="flex max-h-72 min-h-0 flex-col gap-px overflow-y-auto border-border not-empty:border-t not-empty:p-1.5">
        {found.map(({ id, title, icon, color }) => (
          <Row
            key={id}
            icon={<ProjectIcon icon={icon} color={color} size={28} />}
            selected={id === chosenId}
            onChoose={() => onChoose({ projectId: id })}
          >
            {title}
          </Row>
        ))}
        {found.length === 0 && wanted && (
          <p className="px-3 py-5 text-center text-muted-foreground text-xs">{t("composer.project.empty")}</p>
        )}
      </div>
    </div>
  );
}

/**
 * One line of the list, for an action or a project. Actions leave selected out, so that
 * aria-pressed is absent and they aren't announced as toggles, while each project is either
 * pressed or not.
 */
const Row = ({
  icon,
  selected,
  onChoose,
  children,
}: {
  icon: ReactNode;
  selected?: boolean;
  onChoose: () => void;
  children: string;
}) => (
  <button
    type="button"
    data-row
    aria-pressed={selected}
    onClick={onChoose}
    className="flex min-h-8 shrink-0 items-center gap-2.5 rounded-xl px-2.5 py-1 text-left text-[13px] outline-none hover:bg-item-hover focus-visible:bg-item-hover"
  >
    <span className="flex w-7 shrink-0 justify-center">{icon}</span>
    <span className="min-w-0 flex-1 truncate">{children}</span>
    {selected && <Check className="size-4 shrink-0" aria-hidden />}
  </button>
);
