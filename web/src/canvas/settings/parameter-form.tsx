/*
 * Lays out the parameters that a model's profile lists, the plain ones in view and the advanced
 * ones folded away, followed by the media it takes and by what is wrong. Profile, config and
 * provider options are bundled into one source, from which the shown values, the check and each
 * patch are made. A changed row becomes a metadata patch for `onChange`, and the node's new
 * metadata then comes back through the props.
 */
import { ChevronRight } from "lucide-react";
import { type ReactNode, useMemo, useState } from "react";
import type { FalField, FalProfile, Json } from "../../lib/models/fal/profile.ts";
import { cn } from "../../ui/controls/cn.ts";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { translateKey, useTranslation } from "../../ui/i18n/runtime.ts";
import type { PanelProps } from "./panel-parts.tsx";
import { ParameterControl } from "./parameter-control.tsx";
import { checkParameters, failureOf, parameterPatch, shownParameters } from "./parameter-values.ts";

/** The settings of a model that describes its own parameters. */
export function ParameterForm({ profile, config, metadata, onChange }: PanelProps & { profile: FalProfile }) {
  const { t, language } = useTranslation();
  // Why the last change was not taken. The next change that succeeds clears it, because
  // `failureOf` then returns undefined.
  const [refused, setRefused] = useState<string>();
  // The two memos below depend on this object's identity; a new one on each render would run the
  // check every time.
  const source = useMemo(
    () => ({ profile, config, options: metadata.providerOptions }),
    [profile, config, metadata.providerOptions],
  );
  const values = useMemo(() => shownParameters(source), [source]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the failure is told in the language.
  const failure = useMemo(() => failureOf(() => checkParameters(source)), [source, language]);

  // The patch is built before `onChange` is called. If `parameterPatch` throws, as it may when the
  // stored options can't be read, the node keeps what it had and the reason is shown.
  const change = (field: FalField, value: Json | undefined) =>
    setRefused(failureOf(() => onChange(parameterPatch(source, field, value))));
  // Both groups keep the order that the profile gives its fields.
  const rowsOf = (isAdvanced: boolean) =>
    profile.fields
      .filter(({ advanced }) => advanced === isAdvanced)
      .map((field) => (
        <div key={field.name} className="flex items-center justify-between gap-3">
          <span className="text-[13px]">{translateKey(field.labelKey)}</span>
          <ParameterControl field={field} value={values.get(field.name)} onChange={(value) => change(field, value)} />
        </div>
      ));
  const advanced = rowsOf(true);
  // What is wrong with the settings as they stand goes before a refused change, and only one of
  // the two is shown.
  const error = failure ?? refused;
  return (
    <div className="flex flex-col gap-3">
      {rowsOf(false)}
      {advanced.length > 0 && <Collapsible title={t("fal.settings.advanced")}>{advanced}</Collapsible>}
      {profile.media.length > 0 && (
        <ul className="text-muted-foreground text-xs leading-5">
          {profile.media.map(({ field, role, required }, index) => (
            <li key={field}>
              {t(`fal.settings.${role}`, { index: index + 1 })} ·{" "}
              {t(required ? "fal.settings.required" : "fal.settings.optional")}
            </li>
          ))}
        </ul>
      )}
      {error && <InlineNotice kind="error">{error}</InlineNotice>}
    </div>
  );
}

/** Further rows, closed until they are asked for. */
export const Collapsible = ({ title, children }: { title: string; children: ReactNode }) => (
  <details className="group">
    <summary className={cn("flex w-fit cursor-default list-none items-center gap-1 rounded-md text-xs", FOCUS_RING)}>
      <ChevronRight className="size-3.5 transition-transform group-open:rotate-90" aria-hidden />
      {title}
    </summary>
    <div className="mt-3 flex flex-col gap-3">{children}</div>
  </details>
);
