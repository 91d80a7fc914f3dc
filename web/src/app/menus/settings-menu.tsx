/*
 * Draws the sidebar's settings button and its menu: the configuration and release dialogs, a
 * switch for theme and one for language, and the documentation if an address is set. The entries
 * act directly on the stores that own each setting, and the menu keeps no state of its own. Its
 * opening and closing are passed on to the sidebar, which stays wide in between. The props type is
 * shared with UserMenu, so a change to it concerns both.
 */
import { CircleArrowUp, CircleHelp, Languages, Moon, Settings, SlidersHorizontal, Sun } from "lucide-react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { runtimeSetting } from "../../lib/endpoints.ts";
import { cn } from "../../ui/controls/cn.ts";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../ui/controls/dropdown-menu.tsx";
import { setUiLanguage, useTranslation } from "../../ui/i18n/runtime.ts";
import { useThemeStore } from "../../ui/theme/theme-store.ts";
import { SIDEBAR_ROW } from "../layout/sidebar-link.tsx";
import { NewVersionDot } from "../release/new-version-pill.tsx";
import { useReleaseStore } from "../release/release-store.ts";

export interface SidebarMenuProps {
  /**
   * In a narrow bar the trigger shrinks to a 9 by 9 square with the icon alone; aria-label still
   * names it.
   */
  collapsed: boolean;
  /** The sidebar stays wide while one of its menus is open. */
  onOpenChange: (open: boolean) => void;
}

/**
 * The menu is not modal, so the rest of the page still reacts to the pointer while it is open.
 */
export function SettingsMenu({ collapsed, onOpenChange }: SidebarMenuProps) {
  const { t, language } = useTranslation();
  const { theme, setTheme } = useThemeStore();
  // A selector is enough for an action. The release store is read with getState() inside its
  // handler, so this component does not subscribe to it.
  const openConfigDialog = useAiConfigStore((state) => state.openConfigDialog);
  // Without a value the documentation entry is not drawn.
  const docs = runtimeSetting("DOCS_URL");
  // The entry names the theme it leads to, not the present one: in dark it shows the sun and sets
  // "light".
  const dark = theme === "dark";
  // A switch between two languages, labelled with its target. Under zh-CN it offers en-US; under
  // any other language it offers zh-CN.
  const chinese = language === "zh-CN";

  return (
    <DropdownMenu modal={false} onOpenChange={onOpenChange}>
      <DropdownMenuTrigger
        aria-label={t("sidebar.settings.label")}
        className={cn(SIDEBAR_ROW, "h-9 gap-2.5 px-2.5 data-[state=open]:bg-item-active", collapsed && "w-9")}
      >
        <Settings className="size-4 shrink-0" aria-hidden />
        {!collapsed && <span className="truncate">{t("sidebar.settings.label")}</span>}
      </DropdownMenuTrigger>
      <DropdownMenuContent side="top" sideOffset={8} className="w-56">
        <DropdownMenuItem onSelect={() => openConfigDialog(false)}>
          <SlidersHorizontal aria-hidden />
          {t("sidebar.settings.config")}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => useReleaseStore.getState().setReleaseModalOpen(true)}>
          <CircleArrowUp aria-hidden />
          {t("sidebar.settings.updates")}
          <NewVersionDot />
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => setTheme(dark ? "light" : "dark")}>
          {dark ? <Sun aria-hidden /> : <Moon aria-hidden />}
          {t(dark ? "sidebar.settings.lightTheme" : "sidebar.settings.darkTheme")}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => setUiLanguage(chinese ? "en-US" : "zh-CN")}>
          <Languages aria-hidden />
          {t("sidebar.settings.language", { language: t(chinese ? "locale.enUS" : "locale.zhCN") })}
        </DropdownMenuItem>
        {docs && (
          <DropdownMenuItem asChild>
            <a href={docs} target="_blank" rel="noopener noreferrer">
              <CircleHelp aria-hidden />
              {t("sidebar.settings.docs")}
            </a>
          </DropdownMenuItem>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
