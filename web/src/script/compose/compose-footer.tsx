/*
 * Ends the compose step with a status line and the actions on the whole script. While something is
 * being generated it shows the number and hides the buttons. Otherwise it tells how many shots are
 * composed, offers the agent for those that remain, and has a button that runs expandScript.
 */
import { Film } from "lucide-react";
import { useState } from "react";
import { expandScript } from "../../canvas/script/expand-script.ts";
import { Button } from "../../ui/controls/button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { AgentButton } from "../shell/agent-button.tsx";
import { useStudio } from "../studio-context.ts";

/** Brings all confirmed shots onto the canvas, or has the agent write what is missing. */
export function ComposeFooter({ generating }: { generating: number }) {
  const { t } = useTranslation();
  const { host, nodeId, script, close } = useStudio();
  const [isBusy, setBusy] = useState(false);
  const { shots, shotVideoVersions = {} } = script.output;
  const done = shots.filter(({ composed }) => composed).length;
  const remaining = shots.length - done;
  // Asks for versions as well, since a script without shots also has none remaining: 0 - 0 = 0.
  const isAgain = remaining === 0 && Object.keys(shotVideoVersions).length > 0;
  const expand = async () => {
    setBusy(true);
    const isDone = await expandScript(host, nodeId);
    // On success the button is left busy while the studio is told to close; a false result frees
    // it for another try.
    if (isDone) close();
    else setBusy(false);
  };
  return (
    <footer className="sticky bottom-0 z-10 -mx-5 mt-auto -mb-5 flex min-h-14 items-center gap-2 border-border border-t bg-background px-5 py-2.5">
      <p role="status" className="flex-1 text-muted-foreground text-[13px] tabular-nums">
        {generating > 0
          ? t("canvas.scriptCompose.generatingStatus", { count: generating })
          : t("canvas.scriptCompose.composedStatus", { done, count: shots.length })}
      </p>
      {generating === 0 && (
        <>
          {remaining > 0 && (
            <AgentButton>{t("canvas.scriptCompose.composeWithAgent", { count: remaining })}</AgentButton>
          )}
          <Button variant={isAgain ? "secondary" : "default"} loading={isBusy} onClick={() => void expand()}>
            {!isBusy && <Film aria-hidden />}
            {t(isAgain ? "canvas.scriptCompose.regenerateAll" : "canvas.scriptCompose.batchRemaining")}
          </Button>
        </>
      )}
    </footer>
  );
}
