/*
 * Lets the user decide whether his plan or his own keys pay, for everything at once with the two
 * large buttons or for a single capability in the rows below. Both ways lead through `press` to
 * `choose`, which switches to own keys, switches to the plan, or takes a step towards a plan that
 * can't be chosen yet. What appears as chosen is read from the configuration store, so the display
 * follows what was really written there.
 */
import { useState } from "react";
import { useAiConfigStore } from "../../../generation/config/ai-config-store.ts";
import { getCredentialMode } from "../../../generation/config/model-config.ts";
import { shownSnapshot, useAccountStore } from "../../../generation/sources/account-store.ts";
import type { CredentialMode } from "../../../types/ai-config.ts";
import { cn } from "../../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../../ui/controls/focus.ts";
import { InlineNotice } from "../../../ui/controls/inline-notice.tsx";
import { LoadingSpinner } from "../../../ui/controls/loading-spinner.tsx";
import { notify } from "../../../ui/controls/notify.tsx";
import { SegmentedChoice } from "../../../ui/controls/segmented-choice.tsx";
import { SettingsRow, SettingsSection } from "../../../ui/controls/settings-section.tsx";
import { type MessageKey, useTranslation } from "../../../ui/i18n/runtime.ts";
import { approachPlan, CAPABILITIES, chooseOwnKeys, choosePlan, type Scope } from "./model-source.ts";

/**
 * Also the order in which the buttons and the segments appear.
 */
const MODES: readonly CredentialMode[] = ["lumavane", "byok"];

/** Who pays for what is made: the user's plan, or his own keys. */
export function ModelSourceSection() {
  const { t } = useTranslation();
  // The large buttons take their pressed state from the agent's mode alone. They can show "byok"
  // as pressed while the row for images shows "lumavane".
  const config = useAiConfigStore((state) => state.config);
  // Without this part of the bridge the plan can't be pressed at all, and the hint under it speaks
  // of the desktop application instead of the account.
  const hasGateway = window.lumavane?.managedModels !== undefined;
  // While a plan is at work the account is read anew each minute: whoever presses just then is signed in all the same.
  const isSignedIn = useAccountStore(({ account }) => shownSnapshot(account) !== null);
  // A stale account doesn't count as ready: a press on the plan then goes to `approachPlan`, which
  // refreshes the account instead of choosing models.
  const isReady = useAccountStore(({ account }) => account.state !== "stale") && isSignedIn;
  // Blocks only the plan while its models load. Own keys can still be pressed, and `choosePlan`
  // respects that: whoever chooses the plan for all and then "byok" for images during the wait
  // keeps "byok" for images.
  const [isRunning, setRunning] = useState(false);
  // Holds the key and not the text, so the notice follows a change of language.
  const [notice, setNotice] = useState<MessageKey>();
  const isOffered = hasGateway && isReady;

  const choose = async (scope: Scope, mode: CredentialMode) => {
    // A notice from an earlier attempt must not stand beside the new one.
    setNotice(undefined);
    // Own keys need no account, so this comes before the question whether the plan is on offer.
    if (mode === "byok") return chooseOwnKeys(scope);
    if (!isOffered) return approachPlan();
    setRunning(true);
    // `choosePlan` answers a failed load with a message key instead of throwing, so the next line
    // is reached and the buttons are released. Undefined means success and leaves no notice.
    setNotice(await choosePlan(scope));
    setRunning(false);
  };
  // Catches what `choose` lets through, such as a failed change of the agent's source or a failed
  // sign-in.
  const press = (scope: Scope, mode: CredentialMode) =>
    void choose(scope, mode).catch(() => notify("error", t("aiSources.preferencesFailed")));

  return (
    <SettingsSection title={t("config.credentialMode.title")}>
      <div className="grid gap-3 sm:grid-cols-2">
        {MODES.map((mode) => (
          <button
            key={mode}
            type="button"
            aria-pressed={getCredentialMode(config, "agent") === mode}
            disabled={mode === "lumavane" && (isRunning || !hasGateway)}
            onClick={() => press("all", mode)}
            className={cn(
              "flex flex-col items-start gap-1 rounded-xl border border-border p-4 text-left transition-colors hover:border-ring disabled:opacity-60 aria-pressed:border-foreground aria-pressed:ring-1 aria-pressed:ring-foreground",
              FOCUS_RING,
            )}
          >
            <span className="flex items-center gap-2 font-medium text-sm">
              {t(`config.credentialMode.${mode}`)}
              {mode === "lumavane" && isRunning && <LoadingSpinner />}
            </span>
            <span className="text-muted-foreground text-xs leading-relaxed">
              {t(`config.credentialMode.${mode}Description`)}
            </span>
            {mode === "lumavane" && !(hasGateway && isSignedIn) && (
              <span className="text-warning text-xs leading-relaxed">
                {t(hasGateway ? "config.credentialMode.accountRequired" : "config.credentialMode.desktopOnly")}
              </span>
            )}
          </button>
        ))}
      </div>
      {notice && <InlineNotice kind="warning">{t(notice)}</InlineNotice>}
      <p className="mt-2 text-muted-foreground text-xs">{t("config.credentialMode.perCapability")}</p>
      {CAPABILITIES.map((capability) => {
        const name = t(`config.credentialMode.capabilities.${capability}`);
        return (
          <SettingsRow key={capability} label={name}>
            <SegmentedChoice
              label={name}
              value={getCredentialMode(config, capability)}
              onChange={(mode) => press(capability, mode)}
              options={MODES.map((value) => ({
                value,
                label: t(`config.credentialMode.${value}`),
                disabled: value === "lumavane" && (isRunning || !hasGateway),
              }))}
            />
          </SettingsRow>
        );
      })}
    </SettingsSection>
  );
}
