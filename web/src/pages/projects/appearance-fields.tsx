/*
 * Draws the name field, the icon grid and the colour swatches for a project's looks. The component
 * is controlled: it keeps no copy of the values, and each change hands the caller a whole new
 * `Appearance` with one property replaced. The caller must pass that back as `value`, or the
 * change won't show. Submitting is the caller's business too, and Enter in the name field asks for
 * it.
 */
import { Check } from "lucide-react";
import { PROJECT_COLORS, PROJECT_ICON_IDS } from "../../project/store/project-records.ts";
import { cn } from "../../ui/controls/cn.ts";
import { Field } from "../../ui/controls/field.tsx";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { Input } from "../../ui/controls/input.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { projectIconComponent } from "../../ui/shared/project-icon.tsx";

/**
 * The draft being edited. Nothing here trims or checks the title, so it may be empty while the
 * user types.
 */
export interface Appearance {
  title: string;
  /**
   * An id from PROJECT_ICON_IDS. With any other value no icon shows as pressed.
   */
  icon: string;
  /**
   * Needs to be a six-digit hex colour, because the chosen icon's background appends "1f" as an
   * alpha channel: "#336699" becomes "#3366991f", about 12% opaque. A named colour or `rgb()`
   * would make that background invalid.
   */
  color: string;
}

/** Name, icon and colour of a project. */
export function AppearanceFields({
  value,
  onChange,
  onSubmit,
}: {
  value: Appearance;
  /**
   * Receives the complete value, not just the changed part, so it can be a state setter directly.
   */
  onChange: (value: Appearance) => void;
  /**
   * Not called for an Enter that confirms a candidate in an input method, since that would submit
   * a half-typed name.
   */
  onSubmit: () => void;
}) {
  const { t } = useTranslation();
  return (
    <>
      <Field label={t("projects.namePlaceholder")}>
        <Input
          autoFocus
          value={value.title}
          placeholder={t("projects.namePlaceholder")}
          onFocus={(event) => event.currentTarget.select()}
          onChange={(event) => onChange({ ...value, title: event.target.value })}
          onKeyDown={(event) => event.key === "Enter" && !event.nativeEvent.isComposing && onSubmit()}
          className="h-9"
        />
      </Field>
      <fieldset className="flex flex-col gap-2">
        <legend className="mb-2 font-medium text-[13px]">{t("projects.iconLabel")}</legend>
        <div className="grid grid-cols-8 gap-1.5">
          {PROJECT_ICON_IDS.map((icon) => {
            // The capital letter matters: JSX treats a lowercase tag as an HTML element.
            const Glyph = projectIconComponent(icon);
            // Drives both the pressed state for screen readers and the tint in the project's
            // colour, so picking another colour recolours the chosen icon at once.
            const chosen = icon === value.icon;
            return (
              <button
                key={icon}
                type="button"
                aria-label={icon}
                aria-pressed={chosen}
                onClick={() => onChange({ ...value, icon })}
                className={cn(
                  "flex h-10 items-center justify-center rounded-xl border border-transparent text-muted-foreground transition-colors hover:bg-item-hover hover:text-foreground",
                  FOCUS_RING,
                )}
                style={
                  chosen
                    ? { color: value.color, borderColor: value.color, backgroundColor: `${value.color}1f` }
                    : undefined
                }
              >
                <Glyph className="size-4.5" aria-hidden />
              </button>
            );
          })}
        </div>
      </fieldset>
      <fieldset>
        <legend className="mb-2 font-medium text-[13px]">{t("projects.colorLabel")}</legend>
        <div className="flex flex-wrap gap-2.5">
          {PROJECT_COLORS.map((color) => (
            <button
              key={color}
              type="button"
              aria-label={color}
              aria-pressed={color === value.color}
              onClick={() => onChange({ ...value, color })}
              className={cn(
                "flex size-7 items-center justify-center rounded-full text-white transition-transform hover:scale-110",
                FOCUS_RING,
              )}
              style={{ backgroundColor: color }}
            >
              {color === value.color && <Check className="size-4" strokeWidth={3} aria-hidden />}
            </button>
          ))}
        </div>
      </fieldset>
    </>
  );
}
