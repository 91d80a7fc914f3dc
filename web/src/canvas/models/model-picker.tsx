/*
 * Shows the chosen model on a button and opens a searchable list of models below it. ModelPicker
 * owns the open state, and PickerList works out the rows from the configuration, the extra options
 * and the search text, then hands a choice to onChange and closes. Pickers know of each other only
 * through a window event, which keeps one list open at a time. The default model of a capability
 * is written straight to the configuration store, apart from onChange.
 */
import { ChevronDown, Settings2 } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useId, useMemo, useRef, useState } from "react";
import { useAiConfigStore } from "../../generation/config/ai-config-store.ts";
import { formatModelRefLabel } from "../../generation/config/model-config.ts";
import { getModelName } from "../../generation/config/model-refs.ts";
import type { AiConfig, ModelCapability, ModelRef } from "../../types/ai-config.ts";
import { AnchoredPopover } from "../../ui/controls/anchored-popover.tsx";
import { cn } from "../../ui/controls/cn.ts";
import { isSubmitEnter } from "../../ui/controls/editable/keyboard.ts";
import { FIELD, FOCUS_RING } from "../../ui/controls/focus.ts";
import { InlineNotice } from "../../ui/controls/inline-notice.tsx";
import { Input } from "../../ui/controls/input.tsx";
import { notify } from "../../ui/controls/notify.tsx";
import { walkRows } from "../../ui/controls/walk-rows.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import { ModelIcon } from "./model-icon.tsx";
import { groupPickerRefs, listPickerRefs } from "./picker-options.ts";

/**
 * Sent on the window with the id of the picker that opens; the others close when they hear it.
 */
const OPENED = "model-picker-open";
/**
 * Where the configuration keeps the default of each capability. The satisfies clause makes the
 * compiler ask for a row here when a capability is added.
 */
const DEFAULT_KEYS = {
  image: "imageModel",
  video: "videoModel",
  audio: "audioModel",
  text: "textModel",
} as const satisfies Record<ModelCapability, keyof AiConfig>;

export interface ModelPickerOption {
  /**
   * Given to onChange as it is and compared with the picker's value, so it shares one space with
   * the model references.
   */
  value: string;
  label: string;
  disabled?: boolean;
}
export interface ModelPickerProps {
  /** The configuration whose channels are listed. */
  config: AiConfig;
  value: ModelRef;
  onChange: (ref: ModelRef) => void;
  /**
   * Left out, the rows offer no default mark and the text for an empty list names no capability.
   */
  capability?: ModelCapability;
  purpose?: "generation" | "agent";
  className?: string;
  fullWidth?: boolean;
  placeholder?: string;
  /**
   * Called on opening when a local configuration has nothing to offer, and again whenever the
   * footer button is pressed. Without it there is no footer.
   */
  onMissingConfig?: () => void;
  /** Choices that stand above the models of the channels. */
  extraOptions?: readonly ModelPickerOption[];
  /**
   * Stands on the button in place of the model's name, whatever the value is.
   */
  currentLabel?: string;
  disabled?: boolean;
  /** Offers the extra options alone. */
  extraOnly?: boolean;
  /**
   * Shown only together with extraOnly.
   */
  extraOptionsHeader?: ReactNode;
}

/** The button through which every panel chooses a model. */
export function ModelPicker(props: ModelPickerProps) {
  const { config, value, placeholder, currentLabel, disabled, fullWidth = false, className } = props;
  const { t } = useTranslation();
  // Tells this picker's own opening apart from that of another one.
  const id = useId();
  const anchor = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);

  useEffect(() => {
    const onOpened = (event: Event) => {
      // An event that carries this picker's own id is passed over, or it would close itself while
      // opening.
      if (event instanceof CustomEvent && event.detail !== id) setOpen(false);
    };
    addEventListener(OPENED, onOpened);
    return () => removeEventListener(OPENED, onOpened);
  }, [id]);

  const show = () => {
    const { capability, purpose = "generation", extraOptions = [], extraOnly, onMissingConfig } = props;
    // The same question that PickerList asks, put here as well because the caller must be told at
    // the click, before the list is drawn.
    const { refs } = listPickerRefs(config, { capability, purpose, value });
    // With extraOnly an empty list is no sign of missing providers, so it doesn't count as
    // nothing.
    const nothing = refs.length === 0 && extraOptions.length === 0 && !extraOnly;
    // The list opens even so; the caller is told besides, not instead.
    if (nothing && config.channelMode === "local") onMissingConfig?.();
    // Listeners run before dispatchEvent returns, so the other pickers have been told to close by
    // the time this one opens.
    dispatchEvent(new CustomEvent(OPENED, { detail: id }));
    setOpen(true);
  };

  // Stays empty when there is neither a label nor a value. Then the placeholder shows in a muted
  // colour and the icon is left out.
  const label = currentLabel || (value && formatModelRefLabel(config, value));
  const shown = label || placeholder || t("settingsPanels.model.select");
  // At least 340 pixels. A full-width button of 500 gives a list of 500, one of 200 still gives
  // 340. The button is not there to be measured on the first render, which counts as 0; the render
  // that opens the list reads its real width.
  const width = Math.max(340, fullWidth ? (anchor.current?.offsetWidth ?? 0) : 0);
  return (
    <>
      <button
        ref={anchor}
        type="button"
        data-slot="model-picker"
        data-state={open ? "open" : "closed"}
        aria-haspopup="dialog"
        aria-expanded={open}
        title={shown}
        disabled={disabled}
        onPointerDown={(event) => event.stopPropagation()}
        onMouseDown={(event) => event.stopPropagation()}
        onClick={() => (open ? setOpen(false) : show())}
        className={cn(
          "inline-flex h-8 min-w-0 items-center gap-2 rounded-lg px-2.5 text-left text-sm",
          fullWidth
            ? cn(FIELD, "w-full px-3")
            : cn(FOCUS_RING, "max-w-64 transition-colors hover:bg-item-hover disabled:opacity-50"),
          className,
        )}
      >
        {label && <ModelIcon model={value} />}
        <span className={cn("min-w-0 flex-1 truncate", !label && "text-muted-foreground")}>{shown}</span>
        <ChevronDown className="size-4 shrink-0 text-muted-foreground" aria-hidden />
      </button>
      <AnchoredPopover
        open={open}
        anchorRef={anchor}
        placement="bottomLeft"
        variant="page"
        width={width}
        padding={0}
        ariaLabel={t("settingsPanels.model.select")}
        className="model-picker-popover flex flex-col overflow-hidden"
        onOpenChange={setOpen}
      >
        <PickerList {...props} onClose={() => setOpen(false)} />
      </AnchoredPopover>
    </>
  );
}

/**
 * The search text lives here, not in ModelPicker, so typing draws only the list anew. Extra
 * options are filtered in this component by their label, while the models of the channels are
 * filtered and grouped by groupPickerRefs.
 */
function PickerList({
  config,
  value,
  onChange,
  capability,
  purpose = "generation",
  onMissingConfig,
  extraOptions = [],
  extraOnly = false,
  extraOptionsHeader,
  onClose,
}: ModelPickerProps & { onClose: () => void }) {
  const { t } = useTranslation();
  const searchField = useRef<HTMLInputElement>(null);
  const [search, setSearch] = useState("");
  // Runs once when the list appears, so that one can type at once. Without preventScroll the
  // browser might scroll the page or panel to the field.
  useEffect(() => searchField.current?.focus({ preventScroll: true }), []);
  // Doesn't depend on the search, so typing repeats only the grouping below. When dropped is set,
  // the list shows a warning above its rows.
  const { refs, dropped } = useMemo(
    () => listPickerRefs(config, { capability, purpose, value }),
    [config, capability, purpose, value],
  );
  // With extraOnly the models of the channels are held back here, so neither the rows nor the
  // Enter key can reach them.
  const groups = useMemo(
    () => groupPickerRefs(config, extraOnly ? [] : refs, search),
    [config, refs, search, extraOnly],
  );
  const wanted = search.trim().toLowerCase();
  // An empty search is part of every label, so all the extra options stay until something is
  // typed.
  const extras = extraOptions.filter(({ label }) => label.toLowerCase().includes(wanted));
  // During a search the text shows only when the extras have no match either. Before one it tells
  // of the channels alone: it can stand below extra options, but not with extraOnly, where no
  // channel models are expected.
  const isEmpty = groups.size === 0 && (wanted ? extras.length === 0 : !extraOnly);
  // The one way out for a choice, by click or by Enter: the caller gets the value first, then the
  // list closes.
  const choose = (chosen: string) => {
    onChange(chosen);
    onClose();
  };
  // Enter takes a model only when the search leaves a single one. Without a search text it does
  // nothing, so a stray key press can't change the model.
  const takeEnter = (event: KeyboardEvent) => {
    if (!wanted || !isSubmitEnter(event.nativeEvent)) return;
    // The button has the focus by then, and would open the list again.
    event.preventDefault();
    // Disabled options don't count: one free match beside two disabled ones is still the only one
    // and is taken.
    const free = extras.filter(({ disabled }) => !disabled).map((option) => option.value);
    // Two names are enough to tell one match from several: "away" with flux-9 and other fills
    // both, "flux" fills only the first.
    const [found, another] = [...free, ...[...groups.values()].flat()];
    if (found && !another) choose(found);
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: hears the arrow keys of the controls inside
    <div className="flex min-h-0 flex-col" onKeyDown={walkRows}>
      <div className="border-border border-b p-1.5">
        <Input
          ref={searchField}
          value={search}
          onChange={(event) => setSearch(event.target.value)}
          onKeyDown={takeEnter}
          placeholder={t("settingsPanels.model.search")}
          aria-label={t("settingsPanels.model.search")}
          className="border-transparent bg-transparent px-2.5 hover:border-transparent focus-visible:border-transparent focus-visible:ring-0"
        />
      </div>
      <div className="flex max-h-[60vh] min-h-0 flex-1 flex-col gap-px overflow-y-auto p-1.5">
        {dropped && (
          <InlineNotice kind="warning" className="m-1">
            {t("config.catalog.agentRequiresTools")}
          </InlineNotice>
        )}
        {extraOnly && extraOptionsHeader}
        {extras.map((option) => (
          <PickerRow
            key={option.value}
            selected={option.value === value}
            disabled={option.disabled}
            onChoose={() => choose(option.value)}
          >
            {option.label}
          </PickerRow>
        ))}
        {[...groups].map(([name, members]) => (
          <section key={name} aria-label={name} className="flex flex-col gap-px">
            <h4 className="px-2.5 pt-2 pb-1 text-muted-foreground text-xs">{name}</h4>
            {members.map((ref) => (
              <PickerRow
                key={ref}
                selected={ref === value}
                onChoose={() => choose(ref)}
                icon={<ModelIcon model={ref} />}
                action={capability && <DefaultMark model={ref} capability={capability} />}
              >
                {formatModelRefLabel(config, ref)}
              </PickerRow>
            ))}
          </section>
        ))}
        {isEmpty && (
          <p className="px-3 py-6 text-center text-muted-foreground text-xs">
            {t("settingsPanels.model.noMatch", {
              capability: capability ? t(`settingsPanels.model.capabilities.${capability}`) : "",
            })}
          </p>
        )}
      </div>
      {!extraOnly && onMissingConfig && (
        <div className="border-border border-t p-1.5">
          <button
            type="button"
            data-row
            onClick={() => {
              // Unlike the call on opening, this one asks neither for the channel mode nor whether
              // there are models: the user wants to go there.
              onClose();
              onMissingConfig();
            }}
            className={cn(
              "flex h-8 w-full items-center gap-2 rounded-xl px-2.5 text-[13px] text-muted-foreground hover:bg-item-hover hover:text-foreground",
              FOCUS_RING,
            )}
          >
            <Settings2 className="size-4" aria-hidden />
            {t("settingsPanels.model.manageProviders")}
          </button>
        </div>
      )}
    </div>
  );
}

/**
 * One line of the list. The action stands beside the main button, not inside it, because a button
 * must not hold another button; a click on it therefore doesn't choose the row. The dot is hidden
 * from screen readers, as aria-pressed already tells them what is selected.
 */
const PickerRow = ({
  selected,
  disabled,
  onChoose,
  icon,
  action,
  children,
}: {
  selected: boolean;
  disabled?: boolean;
  onChoose: () => void;
  icon?: ReactNode;
  action?: ReactNode;
  children: string;
}) => (
  <div
    className={cn(
      "group flex min-h-8 items-center gap-2 rounded-xl pr-2.5 focus-within:bg-item-hover hover:bg-item-hover",
      disabled && "pointer-events-none opacity-50",
    )}
  >
    <button
      type="button"
      data-row
      aria-pressed={selected}
      disabled={disabled}
      onClick={onChoose}
      className="flex min-w-0 flex-1 items-center gap-2 py-1.5 pl-2.5 text-left text-[13px] leading-5 outline-none"
    >
      {icon}
      <span className="min-w-0 flex-1 break-words">{children}</span>
    </button>
    {action}
    {selected && <span className="size-1.5 shrink-0 rounded-full bg-current" aria-hidden />}
  </div>
);

/** Tells the model that new nodes start with, or makes the row's model that one. */
function DefaultMark({ model, capability }: { model: ModelRef; capability: ModelCapability }) {
  const { t } = useTranslation();
  const key = DEFAULT_KEYS[capability];
  // Compared with the store, not with the config the picker was given, since the store is what
  // makeDefault writes. The selector gives a plain yes or no, so a change of default redraws only
  // the marks whose answer changes.
  const isDefault = useAiConfigStore((state) => state.config[key] === model);
  if (isDefault) {
    return <span className="shrink-0 text-muted-foreground text-xs">{t("settingsPanels.model.default")}</span>;
  }
  // The picker's value and the open list are left alone. Once the store has changed, this mark
  // turns from a button into the plain word by itself.
  const makeDefault = () => {
    useAiConfigStore.getState().updateConfig(key, model);
    const texts = { model: getModelName(model), capability: t(`settingsPanels.model.capabilities.${capability}`) };
    notify("success", t("settingsPanels.model.setDefaultToast", texts));
  };
  // Unseen until the row is hovered or the button has the keyboard focus. It is made transparent
  // rather than removed, so the Tab key still reaches it and the row doesn't shift.
  return (
    <button
      type="button"
      onClick={makeDefault}
      className={cn(
        "shrink-0 rounded text-muted-foreground text-xs opacity-0 hover:text-foreground focus-visible:opacity-100 group-hover:opacity-100",
        FOCUS_RING,
      )}
    >
      {t("settingsPanels.model.setAsDefault")}
    </button>
  );
}
