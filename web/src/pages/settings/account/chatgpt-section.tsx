/*
 * Shows the state of the ChatGPT subscription and the actions that fit it. Actions go out through
 * the desktop bridge, and their outcome comes back as a new status in the store, from which the
 * section is drawn again. A sign-in runs in steps: the status carries a prompt or a device code,
 * `SignIn` picks the view for it, and `respond` sends the user's answer back with the id of the
 * prompt.
 */
import { type FormEvent, type ReactNode, useEffect, useState } from "react";
import { loadChatGpt, useChatGptStore } from "../../../generation/sources/chatgpt-store.ts";
import { CONFIRMED_LINK } from "../../../lib/confirmed-link.ts";
import type { ChatGptAuthStatus, ChatGptPrompt } from "../../../lib/desktop/chatgpt.ts";
import type { LumavaneBridge } from "../../../lib/desktop/types.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { Field } from "../../../ui/controls/field.tsx";
import { InlineNotice } from "../../../ui/controls/inline-notice.tsx";
import { Input } from "../../../ui/controls/input.tsx";
import { LoadingSpinner } from "../../../ui/controls/loading-spinner.tsx";
import { notify } from "../../../ui/controls/notify.tsx";
import { Tag } from "../../../ui/controls/tag.tsx";
import { translate, useTranslation } from "../../../ui/i18n/runtime.ts";
import { copyText } from "../../../ui/shared/copy-text.ts";

type ChatGptBridge = LumavaneBridge["chatgpt"];
/**
 * Picks the member of the status union with the given `state`, so that `SignIn` can read `prompt`
 * and `deviceCode`, which belong to a running sign-in.
 */
type StatusOf<State> = Extract<ChatGptAuthStatus, { state: State }>;

/** What follows from an action is told by the status. */
function act(action: (chatgpt: ChatGptBridge) => Promise<void>): void {
  // The bridge is looked up at the moment of the press, and without one nothing happens. A
  // rejected call ends in the same general notice whatever its cause.
  const chatgpt = window.lumavane?.chatgpt;
  if (chatgpt) action(chatgpt).catch(() => notify("error", translate("aiSources.actionFailed")));
}
const connect = () => act((chatgpt) => chatgpt.signIn());
const disconnect = () => act((chatgpt) => chatgpt.signOut());
const cancel = () => act((chatgpt) => chatgpt.cancelSignIn());
/**
 * The id ties the answer to its question: choosing "browser" for prompt "1" becomes `respond("1",
 * "browser")`.
 */
const respond = (prompt: ChatGptPrompt, value: string) => act((chatgpt) => chatgpt.respond(prompt.id, value));

/**
 * Indexed with the status's `state`, so a new state needs an entry here. `as const` keeps the
 * values as literal tones instead of plain strings.
 */
const TONES = { "signed-out": "neutral", "signing-in": "info", "signed-in": "success", error: "danger" } as const;

/** The user's ChatGPT subscription: how it stands, and what he can do about it. */
export function ChatGptSection({ onChooseModel }: { onChooseModel: () => void }) {
  const { t } = useTranslation();
  const status = useChatGptStore((state) => state.status);
  // Read while drawing and not subscribed to: a bridge that appeared later would not cause a new
  // drawing by itself.
  const isHere = window.lumavane?.chatgpt !== undefined;

  // The empty list makes this run once per mount. The failure text comes from `translate` and not
  // from the hook's `t`, which would have to be listed as a dependency.
  useEffect(() => {
    loadChatGpt().catch(() => notify("error", translate("aiSources.actionFailed")));
  }, []);

  if (!isHere) return <p className="text-muted-foreground text-sm">{t("aiSources.desktopOnly")}</p>;
  if (!status) return <LoadingSpinner />;
  return (
    <div className="flex flex-col gap-4 rounded-xl border border-border p-4">
      <div className="flex min-h-8 flex-wrap items-center justify-between gap-3">
        <Tag tone={TONES[status.state]}>{t(`aiSources.status.${status.state}`)}</Tag>
        <MainAction status={status} />
      </div>
      {status.state === "signing-in" && <SignIn status={status} />}
      {status.state === "signed-in" && (
        <p className="text-muted-foreground text-sm">
          {t("aiSources.chooseModel")}{" "}
          <Button variant="link" className="h-auto px-0" onClick={onChooseModel}>
            {t("config.tabs.preferences")}
          </Button>
        </p>
      )}
      {status.state === "error" && (
        <InlineNotice kind="error">{t(`aiSources.errors.${status.errorCode}`)}</InlineNotice>
      )}
    </div>
  );
}

/**
 * Picks the action by state: disconnecting when signed in, cancelling while signing in, connecting
 * otherwise. Disconnecting and connecting stand side by side for the error "storage_failed" alone.
 */
function MainAction({ status }: { status: ChatGptAuthStatus }): ReactNode {
  const { t } = useTranslation();
  const leave = (
    <Button variant="outline" onClick={disconnect}>
      {t("aiSources.disconnect")}
    </Button>
  );
  if (status.state === "signed-in") return leave;
  if (status.state === "signing-in") {
    return (
      <Button variant="ghost" onClick={cancel}>
        {t("aiSources.cancel")}
      </Button>
    );
  }
  // Only "signed-out" and "error" get this far, so after a failure the user tries again with the
  // same button that starts a first sign-in.
  return (
    <div className="flex gap-2">
      {/* A stored sign-in that nobody can read any more. */}
      {status.state === "error" && status.errorCode === "storage_failed" && leave}
      <Button onClick={connect}>{t("aiSources.connect")}</Button>
    </div>
  );
}

function SignIn({ status: { prompt, deviceCode } }: { status: StatusOf<"signing-in"> }) {
  // The order decides when a status carries several things: a device code goes before a prompt,
  // and a prompt with options before one that wants typed text. With neither, there is nothing to
  // ask for yet, and the spinner stays until the next status.
  if (deviceCode) return <DeviceCode {...deviceCode} />;
  if (prompt?.options) return <Methods prompt={prompt} />;
  // The key mounts a fresh form for each prompt id. Without it, a code typed for prompt "2" would
  // still stand in the field when prompt "3" arrives.
  if (prompt) return <AuthorizationCode key={prompt.id} prompt={prompt} />;
  return <LoadingSpinner />;
}

/**
 * The buttons keep the order in which the options arrive, and the first one is drawn as the
 * preferred way.
 */
function Methods({ prompt }: { prompt: ChatGptPrompt }) {
  const { t } = useTranslation();
  /** Another way than these has only the name that the service gives it. */
  const labels: Record<string, string> = {
    browser: t("aiSources.browserLogin"),
    device_code: t("aiSources.deviceLogin"),
  };
  return (
    <div className="flex flex-col gap-3">
      <p className="text-sm">{t("aiSources.loginMethod")}</p>
      <div className="flex flex-wrap gap-2">
        {prompt.options?.map(({ id, label }, index) => (
          <Button key={id} variant={index === 0 ? "default" : "outline"} onClick={() => respond(prompt, id)}>
            {labels[id] ?? label}
          </Button>
        ))}
      </div>
    </div>
  );
}

function AuthorizationCode({ prompt }: { prompt: ChatGptPrompt }) {
  const { t } = useTranslation();
  const [code, setCode] = useState("");
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew. Blank input is
    // stopped here as well as by the disabled button, and " code " goes out as "code".
    event.preventDefault();
    if (code.trim()) respond(prompt, code.trim());
  };
  return (
    <form onSubmit={submit} className="flex flex-col items-start gap-3">
      <p className="text-sm leading-relaxed">{t("aiSources.browserWaiting")}</p>
      <div className="flex w-full items-end gap-2">
        <Field label={t("aiSources.authorizationCode")} className="flex-1">
          <Input value={code} onChange={(event) => setCode(event.target.value)} autoComplete="off" spellCheck={false} />
        </Field>
        <Button type="submit" variant="outline" disabled={!code.trim()}>
          {t("aiSources.submitCode")}
        </Button>
      </div>
    </form>
  );
}

/**
 * The user carries the code over to the verification page himself, so nothing is sent through
 * `respond` from here. The view goes away when a later status no longer has a device code.
 */
function DeviceCode({ userCode, verificationUri }: { userCode: string; verificationUri: string }) {
  const { t } = useTranslation();
  return (
    <div className="flex flex-col items-start gap-3">
      <p className="text-sm">{t("aiSources.enterDeviceCode")}</p>
      <output className="select-text rounded-lg bg-item-hover px-4 py-2 font-mono text-xl tracking-widest">
        {userCode}
      </output>
      <div className="flex flex-wrap gap-2">
        <Button onClick={() => window.open(verificationUri, CONFIRMED_LINK)}>{t("aiSources.openVerification")}</Button>
        <Button variant="outline" onClick={() => void copyText(userCode)}>
          {t("common.copy")}
        </Button>
      </div>
    </div>
  );
}
