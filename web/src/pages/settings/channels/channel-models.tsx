import { Trash2 } from "lucide-react";
import { ModelIcon } from "../../../canvas/models/model-icon.tsx";
import { guessSupportsImageInput } from "../../../generation/config/model-capability.ts";
import { isAutodlChannel } from "../../../generation/config/model-routes.ts";
import { getAutodlWorkflow } from "../../../lib/models/autodl/workflows.ts";
import type { Channel, ChannelModel, ModelCapability } from "../../../types/ai-config.ts";
import { IconButton } from "../../../ui/controls/icon-button.tsx";
import { OptionSelect } from "../../../ui/controls/select.tsx";
import { Switch } from "../../../ui/controls/switch.tsx";
import { Tag } from "../../../ui/controls/tag.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { ModelInferenceSummary } from "./model-inference-summary.tsx";

const MODEL_CAPABILITY_ORDER: readonly ModelCapability[] = ["image", "video", "audio", "text"];

/** A model that an older version of the program called with the user's own script. */
export const hasModelScript = ({ script, remoteTask }: ChannelModel): boolean =>
  [script, remoteTask?.submitScript, remoteTask?.queryScript].some((text) => text?.trim());

/** The models of a channel by what they make. */
export function ChannelModels({ channel, onChange }: { channel: Channel; onChange: (models: ChannelModel[]) => void }) {
  const { t } = useTranslation();
  const { models } = channel;
  const replace = (name: string, next: Partial<ChannelModel>) =>
    onChange(models.map((model) => (model.name === name ? { ...model, ...next } : model)));
  const groups = MODEL_CAPABILITY_ORDER.map((capability) => ({
    capability,
    members: models.filter((model) => model.capability === capability),
  })).filter(({ members }) => members.length > 0);

  if (groups.length === 0) {
    return (
      <p className="rounded-xl border border-border border-dashed px-4 py-8 text-center text-muted-foreground text-sm">
        {t("config.channelEditor.empty")}
      </p>
    );
  }
  return groups.map(({ capability, members }) => (
    <section key={capability} className="flex flex-col gap-1.5">
      <h4 className="text-muted-foreground text-xs">
        {t(`config.channelEditor.groups.${capability}`)} {members.length}
      </h4>
      <ul className="divide-y divide-border rounded-xl border border-border">
        {members.map((model) => (
          <ModelRow
            key={model.name}
            channel={channel}
            model={model}
            onChange={(next) => replace(model.name, next)}
            onDelete={() => onChange(models.filter(({ name }) => name !== model.name))}
          />
        ))}
      </ul>
    </section>
  ));
}

function ModelRow({
  channel,
  model,
  onChange,
  onDelete,
}: {
  channel: Channel;
  model: ChannelModel;
  onChange: (next: Partial<ChannelModel>) => void;
  onDelete: () => void;
}) {
  const { t } = useTranslation();
  const { name, capability, catalog } = model;
  const workflow = isAutodlChannel(channel) ? getAutodlWorkflow(name) : undefined;
  const options = MODEL_CAPABILITY_ORDER.map((value) => ({
    value,
    label: t(`config.channelEditor.capabilities.${value}`),
  }));
  const seesImages = model.supportsImageInput ?? guessSupportsImageInput(name, channel) ?? false;
  return (
    <li className="flex items-center gap-3 px-3 py-2.5">
      <ModelIcon model={name} className="text-muted-foreground" />
      <div className="flex min-w-0 flex-1 flex-col">
        <span className="flex items-center gap-2">
          <span className="min-w-0 break-all text-[13px] leading-5">
            {workflow ? `${t(workflow.labelKey)} · ${name}` : name}
          </span>
          {hasModelScript(model) && <Tag>{t("config.modelInference.legacy")}</Tag>}
        </span>
        <ModelInferenceSummary channel={channel} modelName={name} metadata={catalog} capability={capability} />
        {capability === "text" && (
          <div className="mt-1.5 flex gap-4 text-xs">
            <Ability
              label={t("config.channelEditor.imageInput")}
              name={t("config.channelEditor.imageInputFor", { model: name })}
              checked={seesImages}
              onChange={(supportsImageInput) => onChange({ supportsImageInput })}
            />
            <Ability
              label={t("config.channelEditor.reasoning")}
              name={t("config.channelEditor.reasoningFor", { model: name })}
              checked={model.supportsReasoning ?? false}
              onChange={(supportsReasoning) => onChange({ supportsReasoning })}
            />
          </div>
        )}
      </div>
      <OptionSelect
        size="sm"
        value={capability}
        options={options}
        onChange={(next) => onChange({ capability: next })}
        label={t("config.channelEditor.capabilityFor", { model: name })}
        disabled={channel.provider === "fal"}
      />
      <IconButton
        icon={Trash2}
        label={t("config.channelEditor.deleteModel")}
        onClick={onDelete}
        className="text-muted-foreground"
      />
    </li>
  );
}

const Ability = ({
  label,
  name,
  checked,
  onChange,
}: {
  label: string;
  name: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
}) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the switch is a control
  <label className="flex items-center gap-2">
    <Switch aria-label={name} checked={checked} onCheckedChange={onChange} />
    {label}
  </label>
);
