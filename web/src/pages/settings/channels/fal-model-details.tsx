import { useQuery } from "@tanstack/react-query";
import { RefreshCw, X } from "lucide-react";
import { useEffect } from "react";
import {
  clearFalSchemaReview,
  type FalReviewResult,
  reviewFalModelSchema,
} from "../../../generation/sources/fal-schema-review.ts";
import type { FalField, FalProfile, Json } from "../../../lib/models/fal/profile.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { Field } from "../../../ui/controls/field.tsx";
import { IconButton } from "../../../ui/controls/icon-button.tsx";
import { InlineNotice } from "../../../ui/controls/inline-notice.tsx";
import { Input } from "../../../ui/controls/input.tsx";
import { LoadingSpinner } from "../../../ui/controls/loading-spinner.tsx";
import { OptionSelect } from "../../../ui/controls/select.tsx";
import { Switch } from "../../../ui/controls/switch.tsx";
import { translateKey, useTranslation } from "../../../ui/i18n/runtime.ts";

/** What an endpoint takes, checked against what its provider publishes today. */
export function FalModelDetails({
  profile,
  onReviewed,
  onClose,
}: {
  profile: FalProfile;
  onReviewed: (endpointId: string, result: FalReviewResult) => void;
  onClose: () => void;
}) {
  const { t } = useTranslation();
  const id = profile.endpointId;
  const review = useQuery({
    queryKey: ["fal-schema-review", id],
    queryFn: ({ signal }) => reviewFalModelSchema(id, signal),
    staleTime: 0,
    networkMode: "always",
    retry: false,
  });
  const { data } = review;
  useEffect(() => {
    if (data) onReviewed(id, data);
  }, [data, id, onReviewed]);
  const refresh = () => {
    clearFalSchemaReview(id);
    void review.refetch();
  };

  return (
    <section aria-label={id} className="flex flex-col gap-3 rounded-2xl border border-border bg-card p-4">
      <header className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <h3 className="break-all font-medium text-[13px]">{id}</h3>
          <p className="text-muted-foreground text-xs">{t("fal.catalog.parameters")}</p>
        </div>
        <Button variant="ghost" size="sm" disabled={review.isFetching} onClick={refresh}>
          <RefreshCw aria-hidden />
          {t("fal.catalog.refreshSchema")}
        </Button>
        <IconButton icon={X} label={t("common.close")} onClick={onClose} />
      </header>
      {review.isFetching && (
        <p className="flex items-center gap-2 text-muted-foreground text-xs">
          <LoadingSpinner />
          {t("fal.catalog.checking")}
        </p>
      )}
      {!review.isFetching && review.isError && (
        <InlineNotice kind="warning">{t("fal.catalog.schemaFailed")}</InlineNotice>
      )}
      {data?.cacheUnavailable && <InlineNotice kind="warning">{t("config.catalog.cacheUnavailable")}</InlineNotice>}
      {data?.availability === "schema-incompatible" && (
        <InlineNotice kind="error">
          {[t("fal.catalog.schema-incompatible"), data.diagnostics.join("; ")].filter(Boolean).join(" ")}
        </InlineNotice>
      )}
      <div className="grid grid-cols-2 gap-3 sm:grid-cols-4">
        {profile.fields.map((field) => (
          <Field key={field.name} label={translateKey(field.labelKey)}>
            <DefaultValue field={field} value={defaultOf(profile, field)} />
          </Field>
        ))}
      </div>
    </section>
  );
}

const defaultOf = (profile: FalProfile, { name }: FalField) =>
  profile.defaults[name] ?? (profile.inputSchema.properties?.[name]?.default as Json | undefined);

function DefaultValue({ field, value }: { field: FalField; value: Json | undefined }) {
  const text = value === undefined || value === null ? "" : String(value);
  if (field.kind === "boolean") return <Switch checked={value === true} disabled />;
  if (field.kind !== "enum") return <Input value={text} title={text} readOnly disabled />;
  const options = (field.options ?? []).map((option) => ({ value: String(option), label: String(option) }));
  return <OptionSelect value={text} options={options} onChange={() => {}} disabled className="w-full" />;
}
