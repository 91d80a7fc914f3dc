/*
 * Wraps the app in what all its screens share: the query client, the theme, the language of the
 * document, and the places where questions and notices appear. It also runs the root effects.
 */
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { type ReactNode, useEffect } from "react";
import { RemoteTaskLifecycle } from "../../generation/tasks/remote-task-lifecycle.ts";
import { Questions } from "../../ui/controls/confirm.tsx";
import { Notices } from "../../ui/controls/notify.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { HAS_DESKTOP_BRIDGE } from "../../ui/shared/bridge.ts";
import { applyTheme } from "../../ui/theme/apply-theme.ts";
import { useThemeStore } from "../../ui/theme/theme-store.ts";
import { useRootEffects } from "./root-effects.ts";

/**
 * Results count as fresh for 30 seconds. A failed query reports its error at once instead of
 * trying again.
 */
export const queryClient = new QueryClient({
  defaultOptions: { queries: { staleTime: 30_000, retry: false, refetchOnWindowFocus: false } },
});

export function RootProviders({ children }: { children: ReactNode }) {
  const theme = useThemeStore((state) => state.theme);
  const { t, language } = useTranslation();
  useEffect(() => applyTheme(theme), [theme]);
  useEffect(() => {
    document.documentElement.lang = language;
    // Without a title the address is shown: a browser's tab needs it, the program's title bar stays empty by a blank.
    document.title = HAS_DESKTOP_BRIDGE ? "\u200b" : "";
    // A page without this tag is left as it is.
    document.querySelector('meta[name="description"]')?.setAttribute("content", t("meta.description"));
  }, [language, t]);
  // React runs the effects of children before those of their parent, so the questions and notices
  // below are mounted when these effects first need them.
  useRootEffects();
  return (
    <QueryClientProvider client={queryClient}>
      {children}
      <RemoteTaskLifecycle />
      <Questions />
      <Notices />
    </QueryClientProvider>
  );
}
