/*
 * Draws a tool call as one line with icon, name, first argument and status, and below it, once
 * opened, the arguments and the output. The arguments are taken apart once per drawing; the closed
 * line uses the first row as a preview and the opened part gets them all.
 */
import { cn } from "../../ui/controls/cn.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { ToolItem } from "../transcript/types.ts";
import { Disclosure } from "./disclosure.tsx";
import { FadingBox } from "./fading-box.tsx";
import { toolIcon } from "./tool-icons.ts";
import { describeArguments, toolLabel, toolStatus } from "./tool-words.ts";

const MONO = "select-text whitespace-pre-wrap break-words font-mono text-[11.5px] leading-relaxed";

/** What the agent did with a tool, in one line; opened, with what it was told and what came of it. */
export function ToolRow({ item }: { item: ToolItem }) {
  // Called for the language alone: the words come from helpers that aren't given `t`, so the row
  // has to be drawn anew when the language changes.
  useTranslation();
  // Renamed because `status` below is the worded form with its label and error flag, while this
  // one is the raw state.
  const { toolName, args, status: state } = item;
  const Icon = toolIcon(toolName);
  const { rows, rest } = describeArguments(toolName, args);
  const status = toolStatus(item);
  return (
    <Disclosure
      summary={
        <>
          <Icon className="size-3.5 shrink-0" aria-hidden />
          <span className={cn("shrink-0", state === "running" && "shimmer")}>{toolLabel(toolName)}</span>
          {rows[0] && <span className="truncate font-mono text-[11.5px] opacity-70">{rows[0].value}</span>}
        </>
      }
      end={
        <span
          className={cn("ml-auto shrink-0 pl-2 text-xs", status.isError ? "font-medium text-danger" : "opacity-70")}
        >
          {status.label}
        </span>
      }
    >
      {() => <ToolDetail item={item} rows={rows} rest={rest} />}
    </Disclosure>
  );
}

/**
 * The type of the props follows from what `describeArguments` returns, so a change there shows up
 * here when compiling.
 */
function ToolDetail({ item, rows, rest }: { item: ToolItem } & ReturnType<typeof describeArguments>) {
  const { t } = useTranslation();
  // Without arguments or output, nothing is drawn instead of an empty frame. This happens for a
  // running tool that takes no arguments.
  if (rows.length === 0 && !rest && !item.output) return null;
  return (
    <div className="mt-1 mb-2 flex flex-col gap-2.5 rounded-lg border border-border bg-card px-3 py-2.5 text-xs">
      {rows.length > 0 && (
        <dl className="grid grid-cols-[64px_minmax(0,1fr)] gap-x-3 gap-y-1">
          {rows.map(({ label, value }) => (
            <div key={label} className="contents">
              <dt className="text-muted-foreground leading-relaxed">{label}</dt>
              <dd className={cn(MONO, "max-h-45 overflow-y-auto")}>{value}</dd>
            </div>
          ))}
        </dl>
      )}
      {rest && <Block title={t("agent.message.inputInfo")} text={rest} />}
      {item.output && (
        <Block
          title={t(item.status === "failed" ? "agent.message.errorInfo" : "agent.message.output")}
          text={item.output}
        />
      )}
    </div>
  );
}

/**
 * The box isn't told to follow, so a long text opens at its beginning and stays where the user
 * scrolled, even if more output comes.
 */
const Block = ({ title, text }: { title: string; text: string }) => (
  <section>
    <h4 className="mb-1 text-muted-foreground">{title}</h4>
    <FadingBox className={MONO}>{text}</FadingBox>
  </section>
);
