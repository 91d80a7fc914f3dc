import { SettingsSection } from "../../../ui/controls/settings-section.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { ChatGptSection } from "./chatgpt-section.tsx";

/** What the user pays for by subscription. */
export function AccountTab({ onChooseModel }: { onChooseModel: () => void }) {
  const { t } = useTranslation();
  return (
    <SettingsSection title={t("aiSources.chatgpt")} description={t("aiSources.chatgptDescription")}>
      <ChatGptSection onChooseModel={onChooseModel} />
    </SettingsSection>
  );
}
