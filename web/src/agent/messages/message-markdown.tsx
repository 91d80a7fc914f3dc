import { memo, useDeferredValue, useMemo } from "react";
import { defaultComponents, type LinkSafetyModalProps, Streamdown, type StreamdownProps } from "streamdown/core";
import { translate, useTranslation } from "../../ui/i18n/runtime.ts";
import { LinkDialog } from "./link-dialog.tsx";
import { markdownPlugins, remarkPlugins } from "./markdown-plugins.ts";
import "./messages.css";

// The renderer draws anew whenever it is given another object.
const CONTROLS: StreamdownProps["controls"] = {
  code: { copy: true, download: false },
  table: { copy: true, download: false, fullscreen: false },
  mermaid: { copy: true, download: false, fullscreen: false, panZoom: false },
};
const LINKS: StreamdownProps["linkSafety"] = {
  enabled: true,
  renderModal: ({ isOpen, url, onClose }: LinkSafetyModalProps) => isOpen && <LinkDialog url={url} onClose={onClose} />,
};
const Link = defaultComponents.a;
const COMPONENTS: StreamdownProps["components"] = {
  /**
   * A picture is asked for as soon as it is drawn, and what the agent has read may have told it to put the user's files
   * into that address. So it is a link like any other.
   */
  img: ({ src, alt }) => (typeof src === "string" ? <Link href={src}>{alt || src}</Link> : null),
};
const ARRIVING = { duration: 20, stagger: 0, sep: "word" } as const;

const texts = (): StreamdownProps["translations"] => ({
  close: translate("agent.message.close"),
  copied: translate("agent.message.copied"),
  copyCode: translate("agent.message.copyCode"),
  copyLink: translate("agent.message.copyLink"),
  copyTable: translate("agent.message.copyTable"),
  copyTableAsMarkdown: translate("agent.message.copyTableAsMarkdown"),
  copyTableAsCsv: translate("agent.message.copyTableAsCsv"),
  copyTableAsTsv: translate("agent.message.copyTableAsTsv"),
  errorMermaid: translate("agent.message.diagramFailed"),
  externalLinkWarning: translate("agent.message.externalWarning"),
  openExternalLink: translate("agent.message.openExternal"),
  openLink: translate("agent.message.continueOpen"),
});

/** What a model wrote. With `arriving` its words fade in. */
export const MessageMarkdown = memo(function MessageMarkdown({
  text,
  arriving = false,
}: {
  text: string;
  arriving?: boolean;
}) {
  const { language } = useTranslation();
  // What is hard to draw waits for the user's clicks, and is left out when more has arrived meanwhile.
  const drawn = useDeferredValue(text);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the texts are those of the language of the moment.
  const translations = useMemo(texts, [language]);
  return (
    <Streamdown
      className="message-markdown"
      plugins={markdownPlugins}
      remarkPlugins={remarkPlugins}
      components={COMPONENTS}
      controls={CONTROLS}
      lineNumbers={false}
      linkSafety={LINKS}
      translations={translations}
      animated={arriving && ARRIVING}
      isAnimating={arriving}
    >
      {drawn}
    </Streamdown>
  );
});
