/*
 * Lets the user pick one of the plan's models for a capability, or says why there is none. The
 * list comes from the shared snapshot of managed models, and the chosen id goes back through
 * onChange, so nothing is stored here. The empty cases are told apart in a fixed order, and each
 * later check relies on the earlier ones having returned.
 */
import { ModelSelect } from "../../../canvas/models/model-select.tsx";
import { managedModelsOf } from "../../../generation/sources/managed-catalog.ts";
import { reloadManagedModels, useManagedModels } from "../../../generation/sources/managed-models.ts";
import type { AiConfig, ModelCapability } from "../../../types/ai-config.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { InlineNotice } from "../../../ui/controls/inline-notice.tsx";
import { type MessageKey, useTranslation } from "../../../ui/i18n/runtime.ts";

interface PlanModelFieldProps {
  config: AiConfig;
  capability: ModelCapability;
  value: string;
  /**
   * For the agent, a stored id that the plan lacks is shown as the first model: with models a and
   * b and the value c, a appears. onChange isn't called for this, so c stays stored until the user
   * picks.
   */
  isAgent?: boolean;
  onChange: (id: string) => void;
}

/** One of the plan's models, or why there is none to choose. */
export function PlanModelField({ config, capability, value, isAgent = false, onChange }: PlanModelFieldProps) {
  const { t } = useTranslation();
  const snapshot = useManagedModels(true);
  const models = managedModelsOf(snapshot, capability);
  const hasModels = models.length > 0;
  // The agent has no default of another kind to fall back on.
  const shown = isAgent ? (models.find(({ id }) => id === value) ?? models[0])?.id : value;
  const notice = (text: string, hint?: MessageKey) => (
    <InlineNotice
      kind="warning"
      action={
        <Button variant="outline" size="sm" onClick={() => void reloadManagedModels().catch(() => undefined)}>
          {t("config.managed.retry")}
        </Button>
      }
    >
      {text}
      {hint && <p className="text-muted-foreground text-xs">{t(hint)}</p>}
    </InlineNotice>
  );

  // Comes before the checks of the snapshot, so that missing audio models give a plain note
  // without a retry, whatever the state of the list.
  if (capability === "audio" && !hasModels) {
    return <p className="py-1.5 text-muted-foreground text-xs">{t("config.managed.audioNotProvided")}</p>;
  }
  if (!snapshot) return <p className="py-1.5 text-muted-foreground text-xs">{t("config.managed.provided")}</p>;
  // An empty list means something only once the snapshot is ready; before that the loading is to
  // blame, and a retry is offered.
  if (!hasModels && snapshot.status !== "ready") return notice(t("config.managed.fetchFailed"));
  if (!hasModels) {
    return isAgent
      ? notice(t("config.managed.agentMissingText"), "config.managed.agentMissingHint")
      : notice(
          t("config.managed.missingCapability", { capability: t(`config.credentialMode.capabilities.${capability}`) }),
        );
  }
  // A stale list can still be chosen from; the warning with its retry stands below the selector.
  return (
    <>
      <ModelSelect
        config={config}
        capability={capability}
        isPlanned
        value={shown ?? ""}
        fullWidth
        onChange={onChange}
      />
      {snapshot.status === "stale" && notice(t("config.managed.stale"), "config.managed.fetchFailedHint")}
    </>
  );
}
