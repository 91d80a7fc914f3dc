import { Pencil, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { useAiConfigStore } from "../../../generation/config/ai-config-store.ts";
import { CHANNEL_PRESETS } from "../../../generation/config/channel-presets.ts";
import { normalizeChannel } from "../../../generation/config/channels.ts";
import { isAutodlChannel } from "../../../generation/config/model-routes.ts";
import type { Channel, ProviderId } from "../../../types/ai-config.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { confirm } from "../../../ui/controls/confirm.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../../../ui/controls/dropdown-menu.tsx";
import { IconButton } from "../../../ui/controls/icon-button.tsx";
import { InlineNotice } from "../../../ui/controls/inline-notice.tsx";
import { notify } from "../../../ui/controls/notify.tsx";
import { type MessageKey, translate, useTranslation } from "../../../ui/i18n/runtime.ts";
import { apiFormatLabel } from "../../../ui/shared/settings-tables.ts";
import { applyChannelList } from "./apply-channel-list.ts";
import { ChannelEditorDrawer } from "./channel-editor-drawer.tsx";
import { ProviderIcon } from "./provider-icon.tsx";

const OFFERED: readonly Exclude<ProviderId, "custom">[] = [
  "minimax-cn",
  "minimax-global",
  "deepseek",
  "moonshot",
  "zhipu",
  "fal",
  "openrouter",
  "autodl",
  "hiapi",
];

const changeChannels = (change: (channels: Channel[]) => Channel[]) =>
  useAiConfigStore.setState(({ config }) => ({ config: applyChannelList(config, change(config.channels)) }));

function addChannel(provider: ProviderId): string {
  const count = useAiConfigStore.getState().config.channels.length + 1;
  const name = provider === "custom" ? translate("config.channels.numberedName", { count }) : undefined;
  const channel = normalizeChannel({ provider, name });
  changeChannels((channels) => [...channels, channel]);
  return channel.id;
}

async function deleteChannel({ id, name, apiKey }: Channel) {
  if (useAiConfigStore.getState().config.channels.length <= 1) {
    notify("warning", translate("config.channels.keepOne"));
    return;
  }
  // Many services show a key only once.
  const confirmed =
    apiKey.trim() === "" ||
    (await confirm({
      title: `${translate("common.delete")} ${name || translate("config.channels.unnamed")}`,
      description: translate("canvas.canvas.deleteConfirmDescription"),
      confirmText: translate("common.delete"),
      danger: true,
    }));
  if (confirmed) changeChannels((channels) => channels.filter((channel) => channel.id !== id));
}

function saveChannel(saved: Channel) {
  changeChannels((channels) => channels.map((channel) => (channel.id === saved.id ? saved : channel)));
  const { shouldPromptContinue, clearPromptContinue, setConfigDialogOpen } = useAiConfigStore.getState();
  const isUsable = Boolean(saved.apiKey.trim() && saved.baseUrl.trim() && saved.models.length > 0);
  if (!shouldPromptContinue || !isUsable) return;
  clearPromptContinue();
  // Back to what asked for the key.
  setConfigDialogOpen(false);
  notify("success", translate("config.savedContinue"));
}

const PROTOCOLS: Partial<Record<ProviderId, MessageKey>> = {
  fal: "fal.catalog.protocol",
  openrouter: "config.catalog.protocol",
};

function protocolOf(channel: Channel): string {
  const key = PROTOCOLS[channel.provider];
  if (key) return translate(key);
  return isAutodlChannel(channel) ? "AutoDL ComfyUI" : apiFormatLabel(channel.apiFormat);
}

/** The services that the user's own keys open. */
export function ChannelsTab() {
  const { t } = useTranslation();
  const channels = useAiConfigStore((state) => state.config.channels);
  const isWaitedFor = useAiConfigStore((state) => state.shouldPromptContinue);
  const [editedId, setEditedId] = useState("");
  const edited = channels.find(({ id }) => id === editedId);
  return (
    <div className="flex flex-col gap-4">
      {isWaitedFor && <InlineNotice kind="warning">{t("workbench.configFirst")}</InlineNotice>}
      <div className="flex items-center justify-between gap-4">
        <p className="text-muted-foreground text-sm leading-relaxed">{t("config.channels.description")}</p>
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button>
              <Plus aria-hidden />
              {t("config.channels.add")}
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent
            align="end"
            className="w-56"
            // The editor that opens has the focus already: what is being pasted belongs there.
            onCloseAutoFocus={(event) => editedId && event.preventDefault()}
          >
            {OFFERED.map((provider) => (
              <DropdownMenuItem key={provider} onSelect={() => setEditedId(addChannel(provider))}>
                <ProviderIcon provider={provider} />
                {t(CHANNEL_PRESETS[provider].nameKey)}
              </DropdownMenuItem>
            ))}
            <DropdownMenuSeparator />
            <DropdownMenuItem onSelect={() => setEditedId(addChannel("custom"))}>
              <Plus aria-hidden />
              {t("config.channels.presets.custom")}
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      </div>
      <ul className="flex flex-col gap-2">
        {channels.map((channel) => (
          <ChannelRow key={channel.id} channel={channel} onEdit={() => setEditedId(channel.id)} />
        ))}
      </ul>
      <ChannelEditorDrawer
        open={edited !== undefined}
        channel={edited}
        onSave={saveChannel}
        onClose={() => setEditedId("")}
      />
    </div>
  );
}

function ChannelRow({ channel, onEdit }: { channel: Channel; onEdit: () => void }) {
  const { t } = useTranslation();
  const facts = [
    protocolOf(channel),
    t("config.channels.modelCount", { count: channel.models.length }),
    channel.baseUrl || t("config.channels.missingUrl"),
  ];
  return (
    <li className="flex items-center gap-3 rounded-xl border border-border bg-card px-4 py-3">
      <ProviderIcon provider={channel.provider} className="size-5 text-muted-foreground" />
      <div className="min-w-0 flex-1">
        <div className="truncate font-medium text-sm">{channel.name || t("config.channels.unnamed")}</div>
        <div className="truncate text-muted-foreground text-xs">{facts.join(" · ")}</div>
      </div>
      <Button variant="outline" size="sm" onClick={onEdit}>
        <Pencil className="size-3.5" aria-hidden />
        {t("common.edit")}
      </Button>
      <IconButton
        icon={Trash2}
        label={t("common.delete")}
        onClick={() => void deleteChannel(channel)}
        className="text-muted-foreground"
      />
    </li>
  );
}
