/*
 * Shows a picker for the model of one capability, from either of two sources. Where the plan
 * doesn't apply, the props go straight on to ModelPicker; where it does, the managed snapshot
 * supplies the list and settles which model is shown. If none can be settled, a line of text takes
 * the place of the picker.
 */
import { usesPlan } from "../../generation/config/model-config.ts";
import { chooseManagedModel, managedModelsOf, planLacks } from "../../generation/sources/managed-catalog.ts";
import { useManagedModels } from "../../generation/sources/managed-models.ts";
import type { ModelCapability } from "../../types/ai-config.ts";
import { cn } from "../../ui/controls/cn.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ModelPicker, type ModelPickerProps } from "./model-picker.tsx";

export type ModelSelectProps = Pick<
  ModelPickerProps,
  "config" | "value" | "onChange" | "className" | "fullWidth" | "onMissingConfig" | "currentLabel"
> & {
  capability: ModelCapability;
  /** Whether the plan provides it; else as the user has chosen for its kind. */
  isPlanned?: boolean;
};

/** The model that makes something: one of the user's own channels, or of his plan. */
export function ModelSelect(props: ModelSelectProps) {
  // The default counts only while isPlanned is undefined, so an explicit false shows the user's
  // channels even where the configuration is on the plan.
  const { config, capability, value, className, isPlanned = usesPlan(config, capability) } = props;
  const { t } = useTranslation();
  const snapshot = useManagedModels(isPlanned);
  // This return has to stay below the hooks, or their number would change between renders when
  // isPlanned does.
  if (!isPlanned) return <ModelPicker {...props} />;

  const models = managedModelsOf(snapshot, capability);
  const shown = chooseManagedModel(config, capability, value, snapshot);
  const kind = t(`config.credentialMode.capabilities.${capability}`);
  if (!shown) {
    const text = !snapshot || snapshot.status === "error" ? t("config.managed.provided") : planLacks(capability);
    return (
      <span title={text} className={cn("flex min-w-0 items-center px-2.5 text-muted-foreground text-xs", className)}>
        <span className="truncate">{text}</span>
      </span>
    );
  }
  // What follows the spread wins: the settled model replaces the caller's value and currentLabel.
  return (
    <ModelPicker
      {...props}
      value={shown.id}
      currentLabel={shown.name}
      extraOnly
      extraOptions={models.map(({ id, name }) => ({ value: id, label: name }))}
      extraOptionsHeader={
        <h4 className="px-2.5 pt-2 pb-1 text-muted-foreground text-xs">
          {t("config.managed.catalogTitle", { capability: kind, count: models.length })}
        </h4>
      }
    />
  );
}
