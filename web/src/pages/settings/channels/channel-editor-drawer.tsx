import { useQueryClient } from "@tanstack/react-query";
import { ListChecks } from "lucide-react";
import { useRef, useState } from "react";
import { mergeCatalogModels } from "../../../canvas/models/merge-catalog-models.ts";
import { completeBaseUrl, defaultBaseUrl } from "../../../generation/config/channels.ts";
import { inferModelCapability } from "../../../generation/config/model-capability.ts";
import { isAutodlChannel } from "../../../generation/config/model-routes.ts";
import type { CatalogEntry } from "../../../generation/sources/model-catalog.ts";
import { resolveProviderId } from "../../../lib/providers.ts";
import type { ApiFormat, Channel } from "../../../types/ai-config.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { confirmDiscard } from "../../../ui/controls/confirm.tsx";
import { Dialog, DialogContent, DialogTitle } from "../../../ui/controls/dialog.tsx";
import { Field } from "../../../ui/controls/field.tsx";
import { Input } from "../../../ui/controls/input.tsx";
import { OptionSelect } from "../../../ui/controls/select.tsx";
import { SettingsSection } from "../../../ui/controls/settings-section.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { CHANNEL_CATALOG } from "./channel-catalog.ts";
import { ChannelModels } from "./channel-models.tsx";
import { HiapiCatalogButton } from "./hiapi-catalog-button.tsx";
import { ModelSelectDialog } from "./model-select-dialog.tsx";

const FORMATS = [
  { value: "openai", label: "OpenAI" },
  { value: "gemini", label: "Gemini" },
] as const;

/** A copy whose models can be changed without touching the channel's own. */
export const cloneChannel = (channel: Channel): Channel => ({
  ...channel,
  models: channel.models.map((model) => ({
    ...model,
    ...(model.remoteTask && { remoteTask: { ...model.remoteTask } }),
  })),
});

/** The models that were chosen; what was set by hand on those that stay is kept. */
function withChosenModels(channel: Channel, names: string[], entries: CatalogEntry[]): Channel {
  const hasCatalog = channel.provider === "fal" || channel.provider === "openrouter";
  const models = hasCatalog
    ? mergeCatalogModels(channel, names, entries)
    : names.map(
        (name) =>
          channel.models.find((model) => model.name === name) ?? {
            name,
            capability: inferModelCapability(name, channel),
          },
      );
  return { ...channel, models };
}

interface Props {
  open: boolean;
  channel: Channel | undefined;
  onSave: (channel: Channel) => void;
  onClose: () => void;
}

/** Edits a copy of one channel; nothing is kept before "Save". */
export function ChannelEditorDrawer({ open, channel, onSave, onClose }: Props) {
  const keyField = useRef<HTMLInputElement>(null);
  const isEdited = useRef(false);
  const askToClose = async () => {
    if (await confirmDiscard()) onClose();
  };
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onClose()}>
      <DialogContent
        data-side="right"
        showCloseButton={false}
        aria-describedby={undefined}
        className="mr-0 flex h-full max-h-none w-[min(720px,100vw)] flex-col gap-0 overflow-hidden rounded-none border-y-0 border-r-0 p-0 sm:max-w-none"
        // A press beside the drawer must not throw away a key that was just pasted.
        onPointerDownOutside={(event) => event.preventDefault()}
        onEscapeKeyDown={(event) => {
          if (!isEdited.current) return;
          event.preventDefault();
          void askToClose();
        }}
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          keyField.current?.focus();
        }}
      >
        {channel && (
          <ChannelForm
            key={channel.id}
            channel={channel}
            keyField={keyField}
            isEdited={isEdited}
            onSave={onSave}
            onClose={onClose}
          />
        )}
      </DialogContent>
    </Dialog>
  );
}

function ChannelForm({
  channel,
  keyField,
  isEdited,
  onSave,
  onClose,
}: {
  channel: Channel;
  keyField: React.RefObject<HTMLInputElement | null>;
  isEdited: React.RefObject<boolean>;
  onSave: (channel: Channel) => void;
  onClose: () => void;
}) {
  const { t, language } = useTranslation();
  const queries = useQueryClient();
  const [draft, setDraft] = useState(() => cloneChannel(channel));
  isEdited.current = JSON.stringify(draft) !== JSON.stringify(channel);
  const [choosing, setChoosing] = useState(false);
  const change = (next: Partial<Channel>) => setDraft((before) => ({ ...before, ...next }));

  const changeFormat = (apiFormat: ApiFormat) => {
    const untouched = !draft.baseUrl.trim() || draft.baseUrl === defaultBaseUrl(draft.apiFormat);
    change({ apiFormat, ...(untouched && { baseUrl: defaultBaseUrl(apiFormat) }) });
  };
  const changeKey = (apiKey: string) => {
    change({ apiKey });
    if (draft.provider !== "openrouter") return;
    const queryKey = [CHANNEL_CATALOG, draft.id];
    void queries.cancelQueries({ queryKey }).then(() => queries.invalidateQueries({ queryKey }));
  };
  const save = () => {
    onSave({
      ...draft,
      name: draft.name.trim() || t("config.channels.unnamed"),
      baseUrl: completeBaseUrl(draft.baseUrl),
    });
    onClose();
  };

  const isAutodl = isAutodlChannel(draft);
  const isHiapi = resolveProviderId(draft.provider, draft.baseUrl, draft.apiFormat) === "hiapi";
  const fixedProtocol = {
    fal: t("fal.catalog.protocol"),
    openrouter: t("config.catalog.protocol"),
    other: isAutodl ? t("autodl.protocol") : undefined,
  }[draft.provider === "fal" || draft.provider === "openrouter" ? draft.provider : "other"];

  return (
    <>
      <form
        className="flex min-h-0 flex-1 flex-col"
        onSubmit={(event) => {
          event.preventDefault();
          save();
        }}
      >
        <header className="flex shrink-0 items-center gap-2 border-border border-b px-5 py-3">
          <DialogTitle className="min-w-0 flex-1 truncate pr-0">{t("config.channelEditor.title")}</DialogTitle>
          <Button variant="outline" onClick={onClose}>
            {t("common.cancel")}
          </Button>
          <Button type="submit">{t("common.save")}</Button>
        </header>
        <div className="flex min-h-0 flex-1 flex-col gap-7 overflow-y-auto px-5 py-5">
          <div className="grid gap-4 sm:grid-cols-2">
            <Field label={t("config.channelEditor.name")}>
              <Input value={draft.name} onChange={(event) => change({ name: event.target.value })} />
            </Field>
            <Field label={t("config.channelEditor.protocol")}>
              {fixedProtocol === undefined ? (
                <OptionSelect
                  value={draft.apiFormat}
                  options={FORMATS}
                  onChange={changeFormat}
                  label={t("config.channelEditor.protocol")}
                  className="w-full"
                />
              ) : (
                <span className="flex h-8 items-center text-muted-foreground text-sm">{fixedProtocol}</span>
              )}
            </Field>
            <Field label={t("config.channelEditor.baseUrl")} className="sm:col-span-2">
              <Input
                inputMode="url"
                spellCheck={false}
                placeholder="https://api.example.com"
                value={draft.baseUrl}
                onChange={(event) => change({ baseUrl: event.target.value })}
                onBlur={(event) => change({ baseUrl: completeBaseUrl(event.target.value) })}
              />
            </Field>
            <Field label="API Key" hint={isAutodl && t("autodl.tokenHint")} className="sm:col-span-2">
              <Input
                ref={keyField}
                type="password"
                // Browsers offer to keep anything that looks like a login.
                autoComplete="new-password"
                spellCheck={false}
                placeholder="sk-..."
                value={draft.apiKey}
                // Copied keys often bring a blank or a line break along.
                onChange={(event) => changeKey(event.target.value.trim())}
              />
            </Field>
          </div>
          <SettingsSection
            title={t("config.channelEditor.models")}
            description={[
              t("config.channelEditor.modelDescription", { count: draft.models.length }),
              t("config.modelInference.automatic"),
            ].join(language === "zh-CN" ? "" : " ")}
            action={
              <div className="flex flex-wrap justify-end gap-2 sm:shrink-0">
                {isHiapi && <HiapiCatalogButton />}
                <Button variant="outline" onClick={() => setChoosing(true)}>
                  <ListChecks aria-hidden />
                  {t("config.channelEditor.selectModels")}
                </Button>
              </div>
            }
          >
            <ChannelModels channel={draft} onChange={(models) => change({ models })} />
          </SettingsSection>
        </div>
      </form>
      <ModelSelectDialog
        open={choosing}
        channel={draft}
        selectedNames={draft.models.map(({ name }) => name)}
        onConfirm={(names, entries) => setDraft((before) => withChosenModels(before, names, entries))}
        onClose={() => setChoosing(false)}
      />
    </>
  );
}
