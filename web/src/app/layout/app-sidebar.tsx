/*
 * Draws the sidebar as two nested boxes: the outer one reserves room in the page and follows
 * pinned, while the nav inside follows collapsed and can grow beyond it. The path from the router
 * marks the current link and is handed down to the project tree. The tree is mounted only while
 * the sidebar is wide. Menus report their opening back to the width hook, so the state of the
 * width stays in one place.
 */
import { FolderOpen, PanelLeft, PanelLeftClose, Plus, Zap } from "lucide-react";
import { Link, useLocation } from "react-router";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { AppLogo } from "../../ui/shared/app-logo.tsx";
import { SettingsMenu } from "../menus/settings-menu.tsx";
import { UserMenu } from "../menus/user-menu.tsx";
import { NewVersionPill } from "../release/new-version-pill.tsx";
import { useProjectTree } from "./project-tree.ts";
import { ProjectTreeRow } from "./project-tree-row.tsx";
import { SidebarLink } from "./sidebar-link.tsx";
import { UncategorizedCanvasRow } from "./uncategorized-canvas-row.tsx";
import { useOpenProjects } from "./use-open-projects.ts";
import { useSidebarWidth } from "./use-sidebar-width.ts";

/**
 * The slash keeps sibling names apart: "/projects" and "/projects/42" are under "/projects", but
 * "/projects-old" is not.
 */
const isUnder = (path: string, folder: string) => path === folder || path.startsWith(`${folder}/`);

export function AppSidebar() {
  const { t } = useTranslation();
  const { pathname } = useLocation();
  // The two flags give the layout. When pinned, both boxes are w-60. When the sidebar is
  // collapsed, both are w-14. When it is widened without a pin, the outer box stays at w-14 and
  // the nav takes w-60, so it covers the page by the difference and gets a shadow. setMenuOpen
  // goes to the footer menu and to the uncategorized rows, which lets the hook know that a menu is
  // open.
  const { collapsed, pinned, setMenuOpen, togglePinned, onPointerEnter, onPointerLeave } = useSidebarWidth();
  // Called here and not in SidebarTree, because the tree is unmounted on each collapse and would
  // lose which projects are unfolded.
  const openProjects = useOpenProjects(pathname);
  // Picks the user menu where the page's window offers an account bridge, and the settings menu
  // elsewhere. Both must accept collapsed and onOpenChange, as they are rendered by the same line.
  // The capital letter makes JSX treat the variable as a component.
  const FooterMenu = window.lumavane?.account ? UserMenu : SettingsMenu;

  // When collapsed, an empty flex-1 box takes the place of the tree and keeps the footer at the
  // bottom. The start link compares the path for equality, while the other two stay current on
  // their subpages.
  return (
    // Only a pinned sidebar moves the page; one that is widened by the pointer lies over it.
    <div
      className={cn(
        "relative z-80 h-full shrink-0 transition-[width] duration-(--duration-slow) ease-emphasis",
        pinned ? "w-60" : "w-14",
      )}
    >
      <nav
        aria-label={t("sidebar.navLabel")}
        data-slot="app-sidebar"
        data-collapsed={collapsed}
        onPointerEnter={onPointerEnter}
        onPointerLeave={onPointerLeave}
        className={cn(
          "absolute inset-y-0 left-0 flex flex-col overflow-hidden border-border border-r bg-sidebar transition-[width,box-shadow] duration-(--duration-slow) ease-emphasis",
          collapsed ? "w-14" : "w-60",
          !collapsed && !pinned && "shadow-overlay",
        )}
      >
        <header className="flex h-14 shrink-0 items-center justify-between px-2.5">
          <Link
            to="/"
            aria-label={t("meta.title")}
            className={cn("flex h-9 items-center gap-2.5 rounded-lg px-1.5", FOCUS_RING)}
          >
            <AppLogo />
            {!collapsed && <span className="font-semibold text-[15px] tracking-tight">{t("meta.title")}</span>}
          </Link>
          {!collapsed && (
            <div className="flex items-center gap-1.5">
              <NewVersionPill />
              <IconButton
                icon={pinned ? PanelLeftClose : PanelLeft}
                label={t("sidebar.collapse")}
                aria-pressed={pinned}
                onClick={togglePinned}
                className="text-muted-foreground"
              />
            </div>
          )}
        </header>
        <div className="flex flex-col gap-1 px-2.5">
          <SidebarLink
            to="/"
            icon={<Plus aria-hidden />}
            label={t("sidebar.start")}
            current={pathname === "/"}
            collapsed={collapsed}
            primary
          />
          <SidebarLink
            to="/skills"
            icon={<Zap aria-hidden />}
            label={t("sidebar.skills")}
            current={isUnder(pathname, "/skills")}
            collapsed={collapsed}
          />
          <SidebarLink
            to="/projects"
            icon={<FolderOpen aria-hidden />}
            label={t("sidebar.projects")}
            current={isUnder(pathname, "/projects")}
            collapsed={collapsed}
          />
        </div>
        {collapsed ? (
          <div className="flex-1" />
        ) : (
          <SidebarTree activePath={pathname} openProjects={openProjects} onMenuOpenChange={setMenuOpen} />
        )}
        <footer className="shrink-0 p-2.5">
          <FooterMenu collapsed={collapsed} onOpenChange={setMenuOpen} />
        </footer>
      </nav>
    </div>
  );
}

const Heading = ({ children }: { children: string }) => (
  <h2 className="px-2 pt-4 pb-1 font-medium text-[11px] text-muted-foreground">{children}</h2>
);

/**
 * Draws the projects and, below them, the canvases without one. The second heading disappears with
 * its last canvas; the first stays even when there are no projects.
 */
function SidebarTree({
  activePath,
  openProjects,
  onMenuOpenChange,
}: {
  activePath: string;
  /**
   * Taken from the hook's return type, so a change there is checked here without a second
   * declaration.
   */
  openProjects: ReturnType<typeof useOpenProjects>;
  /**
   * Reaches the uncategorized rows alone; the project rows aren't given it.
   */
  onMenuOpenChange: (open: boolean) => void;
}) {
  const { t } = useTranslation();
  const { projects, uncategorized } = useProjectTree();
  // The fixed w-60 stops the rows from being squeezed while the nav's width is animated; the nav's
  // overflow-hidden cuts them off instead. min-h-0 lets this flex child shrink below its content,
  // and without it the list would push the footer out of view and not scroll.
  return (
    // The scroll bar stands in the padding, so that the rows stay as wide as the links above them.
    <div className="min-h-0 w-60 flex-1 overflow-y-auto overflow-x-hidden pb-2 pl-2.5 [scrollbar-gutter:stable]">
      <Heading>{t("sidebar.treeHeading")}</Heading>
      <ul className="flex flex-col gap-px">
        {projects.map((project) => (
          <ProjectTreeRow
            key={project.id}
            project={project}
            activePath={activePath}
            open={openProjects.open.has(project.id)}
            onToggle={openProjects.toggle}
          />
        ))}
      </ul>
      {uncategorized.length > 0 && (
        <>
          <Heading>{t("sidebar.uncategorized")}</Heading>
          <ul className="flex flex-col gap-px">
            {uncategorized.map((canvas) => (
              <UncategorizedCanvasRow
                key={canvas.id}
                canvas={canvas}
                activePath={activePath}
                projects={projects}
                onMenuOpenChange={onMenuOpenChange}
              />
            ))}
          </ul>
        </>
      )}
    </div>
  );
}
