/*
 * Shows the model's reasoning as a line that opens. While the reasoning runs, one flag changes the
 * label, lets it shimmer, keeps the newest text in sight and fades in arriving words; when it
 * ends, all four stop together. The Markdown is drawn only while the line is open.
 */
import { Lightbulb } from "lucide-react";
import { cn } from "../../ui/controls/cn.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { ReasoningItem } from "../transcript/types.ts";
import { Disclosure } from "./disclosure.tsx";
import { FadingBox } from "./fading-box.tsx";
import { MessageMarkdown } from "./message-markdown.tsx";

export function ReasoningRow({ item: { text, running } }: { item: ReasoningItem }) {
  const { t } = useTranslation();
  return (
    <Disclosure
      summary={
        <>
          <Lightbulb className="size-3.5 shrink-0" aria-hidden />
          <span className={cn(running && "shimmer")}>
            {t(running ? "agent.message.thinking" : "agent.events.reasoning")}
          </span>
        </>
      }
    >
      {() => (
        <FadingBox follows={running} className="mt-1 mb-2 border-border border-l-2 pl-3 text-muted-foreground">
          <MessageMarkdown text={text} arriving={running} />
        </FadingBox>
      )}
    </Disclosure>
  );
}
