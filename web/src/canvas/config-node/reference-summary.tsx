/*
 * Shows, for each group of inputs, a label, up to three small previews and a count of the rest.
 * The groups come ready-made from the input summary, and nothing is kept here between renders. An
 * empty group stays in the row with a note that nothing is connected.
 */
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { InputSummary } from "../generation/input-summary.ts";
import { KIND_ICONS } from "../prompt/kind-icons.ts";

const MAX_REFERENCE_THUMBS = 3;
/**
 * Used only when there is a single group. Beside others, the key is built from the kind instead,
 * so a new kind needs a text in both places.
 */
const REFERENCE_GROUP_LABEL_KEYS = {
  image: "canvas.configNode.references",
  video: "canvas.configNode.videoReferences",
  audio: "canvas.configNode.audioReferences",
} as const;

/** How many references of each kind a configuration node has, with the first few of them. */
export function ReferenceSummary({ groups }: Pick<InputSummary, "groups">) {
  const { t } = useTranslation();
  return (
    <div className="flex min-h-[22px] gap-4 text-xs">
      {groups.map(({ kind, items }) => {
        const Icon = KIND_ICONS[kind];
        // Zero or less while all items fit, and then no count is shown. With 5 items, 3 are drawn
        // and `more` is 2.
        const more = items.length - MAX_REFERENCE_THUMBS;
        // Two long labels would both be cut off.
        const label = t(
          groups.length > 1 ? `canvas.configNode.besideOthers.${kind}` : REFERENCE_GROUP_LABEL_KEYS[kind],
        );
        return (
          <div key={kind} className="flex min-w-0 items-center gap-2">
            <span className="truncate text-(--node-muted)">{label}</span>
            {items.length === 0 && (
              <span className="truncate text-(--node-faint)">{t("canvas.configNode.notConnected")}</span>
            )}
            <span className="flex shrink-0 -space-x-1.5">
              {items.slice(0, MAX_REFERENCE_THUMBS).map(({ nodeId, title, previewUrl }) => (
                <span
                  key={nodeId}
                  title={title}
                  className="flex size-[22px] items-center justify-center overflow-hidden rounded-md bg-item-hover ring-2 ring-(--node-fill)"
                >
                  {previewUrl ? (
                    <img src={previewUrl} alt="" draggable={false} className="size-full object-cover" />
                  ) : (
                    <Icon className="size-3 opacity-70" aria-hidden />
                  )}
                </span>
              ))}
            </span>
            {more > 0 && <span className="shrink-0">{t("canvas.configNode.moreReferences", { count: more })}</span>}
          </div>
        );
      })}
    </div>
  );
}
