/*
 * Starts the page in one of two ways, after the language is loaded and it is known whether this
 * tab has the turn to write. With the turn it runs the full app; without it, it shows a message
 * and reloads once the other tab has ended.
 */
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { RouterProvider } from "react-router/dom";
import { isOurTurn, otherTabEnded } from "../lib/storage/writing-turn.ts";
import { registerBuiltinNodeTypes } from "../project/model/builtin-node-types.ts";
import "../script/provide-studio.ts";
import { loadLanguage, translate } from "../ui/i18n/runtime.ts";
import { initAnalytics, reportPageView } from "./entry/analytics.ts";
import { directImport } from "./entry/direct-import.tsx";
import { RootProviders } from "./entry/root-providers.tsx";
import { MessagePage } from "./layout/message-page.tsx";
import { createAppRouter } from "./routes.tsx";
import "./styles.css";

const root = document.getElementById("root");
if (!root) throw new Error("missing_root_element");

function start(container: HTMLElement): void {
  // First of all: the address may carry a key that neither router nor analytics may see.
  directImport.take();
  registerBuiltinNodeTypes();
  const appRouter = createAppRouter();
  initAnalytics();
  // The first page is reported by hand, because subscribe tells only of later changes.
  reportPageView(appRouter.state.location.pathname);
  appRouter.subscribe((state) => reportPageView(state.location.pathname));

  createRoot(container).render(
    <StrictMode>
      <RootProviders>
        <RouterProvider router={appRouter} />
      </RootProviders>
    </StrictMode>,
  );
}

function waitForOtherTab(container: HTMLElement): void {
  document.title = translate("pageError.elsewhereTitle");
  createRoot(container).render(
    <MessagePage
      title={translate("pageError.elsewhereTitle")}
      description={translate("pageError.elsewhereDescription")}
    />,
  );
  // A reload runs this module from the top, so the turn is asked for anew.
  void otherTabEnded().then(() => location.reload());
}

/**
 * Loading starts at once, alongside the wait for the turn. The catch makes a failure a log entry,
 * so the await below cannot reject and the page starts regardless.
 */
const language = loadLanguage().catch((failure) => console.error("[locale]", failure));
void isOurTurn.then(async (isOurs) => {
  await language;
  (isOurs ? start : waitForOtherTab)(root);
});
