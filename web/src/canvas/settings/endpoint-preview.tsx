/*
 * Shows how the reference pictures of a composed request are spread over the media slots of an
 * endpoint, and why the request would be refused. The pictures and slots become numbered rows,
 * each drawn with its role, whether it is required and the picture's title. An error from
 * composing the request goes before one from checking it, and the check runs only when there is a
 * context.
 */
import { useMemo } from "react";
import { fillMediaSlots } from "../../generation/adapters/fal/input.ts";
import type { FalMediaSlot } from "../../lib/models/fal/profile.ts";
import { useAssetUrl } from "../../project/media/use-asset-url.ts";
import type { ReferenceImage } from "../../types/media.ts";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { Collapsible } from "./parameter-form.tsx";
import { checkRequest, failureOf, type ParameterSource } from "./parameter-values.ts";
import type { ComposedRequest } from "./request-preview.tsx";
import { useSourceTitle } from "./source-title.ts";

/**
 * A row without an image is a slot that got no picture; "extra" marks a picture that no slot took.
 */
interface Row {
  role: FalMediaSlot["role"] | "extra";
  /** The place of the picture among all that go out. */
  index: number;
  required: boolean;
  image?: ReferenceImage;
}

/**
 * Two pictures in the first slot and none in the second give the rows 1, 2 and an empty 3. Three
 * pictures for a single slot that takes two give 1, 2 and an extra 3.
 */
function rowsOf(slots: readonly FalMediaSlot[], images: readonly ReferenceImage[]): Row[] {
  const { filled, extra } = fillMediaSlots(slots, images);
  let index = 0;
  // Counts a picture as it hands out the number, so it must be called once per picture and in the
  // order of the rows.
  const next = () => {
    index += 1;
    return index;
  };
  // An empty slot shows the number its picture would get but doesn't use it up: the next picture
  // placed has the same number.
  const placed = filled.flatMap(({ slot: { role, required }, images: taken }): Row[] =>
    taken.length > 0
      ? taken.map((image) => ({ role, required, image, index: next() }))
      : [{ role, required, index: index + 1 }],
  );
  // `extra` is a count, and the pictures left over are taken from the end of the list. Counting
  // from the length matters when it is 0: `slice(-0)` would return every picture instead of none.
  const left = images.slice(images.length - extra);
  return [...placed, ...left.map((image): Row => ({ role: "extra", required: false, image, index: next() }))];
}

/** Which picture takes which place of an endpoint, and what is wrong with the request. */
export function EndpointPreview({ request, ...source }: ParameterSource & { request: ComposedRequest }) {
  const { t, language } = useTranslation();
  const { profile, config, options } = source;
  const { context } = request;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the failure is told in the language.
  const refused = useMemo(
    () => (context ? failureOf(() => checkRequest({ profile, config, options }, context)) : undefined),
    [profile, config, options, context, language],
  );
  // Without a context the slots are still listed, all of them empty, so the user sees what the
  // endpoint takes.
  const rows = rowsOf(profile.media, context?.referenceImages ?? []);
  const error = request.error ?? refused;
  // A compiled prompt alone doesn't bring the section up; it needs a row or an error.
  if (rows.length === 0 && !error) return null;
  return (
    <section className="flex max-h-56 flex-col gap-2 overflow-y-auto text-xs">
      <h3 className="text-(--canvas-muted)">{t("fal.settings.preview")}</h3>
      {rows.length > 0 && (
        <ul className="flex flex-wrap gap-x-4 gap-y-2">
          {rows.map((row) => (
            <PreviewRow key={`${row.role}:${row.index}`} {...row} />
          ))}
        </ul>
      )}
      {error && <InlineNotice kind="error">{error}</InlineNotice>}
      {context?.prompt && (
        <Collapsible title={t("fal.settings.compiledPrompt")}>
          <p className="select-text whitespace-pre-wrap break-words leading-relaxed">{context.prompt}</p>
        </Collapsible>
      )}
      <p className="text-(--canvas-muted)">{t("fal.settings.mediaCheck")}</p>
    </section>
  );
}

function PreviewRow({ role, index, required, image }: Row) {
  const { t } = useTranslation();
  const titleOf = useSourceTitle();
  return (
    <li className="flex items-center gap-2">
      {image && <Thumbnail image={image} />}
      <span className="leading-4">
        {t(`fal.settings.${role}`, { index })} · {t(required ? "fal.settings.required" : "fal.settings.optional")}
        <br />
        <span className={image || !required ? "text-(--canvas-muted)" : "text-danger"}>
          {image ? titleOf(image) : t("fal.settings.missing")}
        </span>
      </span>
    </li>
  );
}

function Thumbnail({ image: { assetRef, storageKey, dataUrl } }: { image: ReferenceImage }) {
  // A reference to an asset goes before a storage key; with neither, the data URL is all there is
  // to show.
  const kept = assetRef ?? (storageKey ? { backend: "indexeddb" as const, storageKey } : undefined);
  const { url, status } = useAssetUrl(kept, dataUrl);
  // The row keeps its text when the picture can't be shown.
  if (!url || status === "missing") return null;
  return <img src={url} alt="" className="size-10 rounded-lg border border-(--canvas-border) object-cover" />;
}
