/*
 * Lays out the settings tab for accounts and subscriptions. The three sections about the plan
 * appear together, when the desktop bridge offers an account or a cloud address is configured. The
 * ChatGPT section is there in either case, and `onChooseModel` is handed through to it, so the
 * tab's parent decides where that leads.
 */
import { runtimeSetting } from "../../../lib/endpoints.ts";
import { SettingsSection } from "../../../ui/controls/settings-section.tsx";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { AccountSection } from "./account-section.tsx";
import { ChatGptSection } from "./chatgpt-section.tsx";
import { ModelSourceSection } from "./model-source-section.tsx";
import { ReferralSection } from "./referral-section.tsx";

/** What the user pays for by subscription. Without a cloud there is no plan, and nothing speaks of one. */
export function AccountTab({ onChooseModel }: { onChooseModel: () => void }) {
  const { t } = useTranslation();
  return (
    <div className="flex flex-col gap-8">
      {(window.lumavane?.account || runtimeSetting("LUMAVANE_CLOUD_URL")) && (
        <>
          <AccountSection />
          <ReferralSection />
          <ModelSourceSection />
        </>
      )}
      <SettingsSection title={t("aiSources.chatgpt")} description={t("aiSources.chatgptDescription")}>
        <ChatGptSection onChooseModel={onChooseModel} />
      </SettingsSection>
    </div>
  );
}
