/*
 * Lets the user choose which models a channel has. The state lives in one useModelSelection call
 * inside the dialog's content, and its result is handed whole to the search controls, the notices,
 * the list head and the list, so a change made in one shows in the others. Nothing reaches the
 * caller until the choice is confirmed: then the names and catalogue entries go out first and the
 * dialog is closed after. Cancelling only closes.
 */
import { Plus, Search } from "lucide-react";
import { useState } from "react";
import { type CatalogEntry, FAL_CATALOG_CATEGORIES } from "../../../generation/sources/model-catalog.ts";
import type { Channel } from "../../../types/ai-config.ts";
import { Button } from "../../../ui/controls/button.tsx";
import { cn } from "../../../ui/controls/cn.ts";
import { Dialog, DialogContent, DialogTitle } from "../../../ui/controls/dialog.tsx";
import { InlineNotice } from "../../../ui/controls/inline-notice.tsx";
import { Input } from "../../../ui/controls/input.tsx";
import { DIALOG_WIDTHS } from "../../../ui/controls/layers.ts";
import { LoadingSpinner } from "../../../ui/controls/loading-spinner.tsx";
import { SegmentedChoice } from "../../../ui/controls/segmented-choice.tsx";
import { OptionSelect } from "../../../ui/controls/select.tsx";
import { type MessageKey, useTranslation } from "../../../ui/i18n/runtime.ts";
import { FalModelDetails } from "./fal-model-details.tsx";
import { SelectableModel } from "./selectable-model.tsx";
import { type ModelSelection, type SelectionTab, useModelSelection } from "./use-model-selection.ts";

interface Props {
  open: boolean;
  channel: Channel;
  /**
   * Ticked at the start. They also fill the second tab, where a name stays listed after its tick
   * is taken away, so that it can be ticked again.
   */
  selectedNames: readonly string[];
  /**
   * The names are the whole new choice, not just additions: a former name that was unticked is
   * missing from them. Entries can be fewer than names, since a name typed by hand may have none.
   */
  onConfirm: (names: string[], entries: CatalogEntry[]) => void;
  onClose: () => void;
}

/**
 * Only a change to closed is passed on; opening is left to the caller through the open prop.
 */
export const ModelSelectDialog = ({ open, onClose, ...props }: Props) => (
  <Dialog open={open} onOpenChange={(next) => !next && onClose()}>
    <DialogContent
      aria-describedby={undefined}
      className="flex max-h-[calc(100%-2rem)] flex-col gap-0 overflow-hidden p-0 sm:max-w-none"
      // A press beside the dialog must not throw the choice away.
      onPointerDownOutside={(event) => event.preventDefault()}
      style={{ width: `min(${DIALOG_WIDTHS.lg}px, calc(100vw - 2rem))` }}
    >
      <Selection {...props} onClose={onClose} />
    </DialogContent>
  </Dialog>
);

/**
 * Draws the dialog's inside and owns the choice. The parts below must get this selection as a
 * prop: a hook call of their own would give them ticks and searches apart from these.
 */
function Selection({ channel, selectedNames, onConfirm, onClose }: Omit<Props, "open">) {
  const { t } = useTranslation();
  const selection = useModelSelection(channel, selectedNames);
  // The details panel is keyed by the profile's id, so going from one model to another mounts it
  // anew and carries no panel state over. Setting the detail to an empty name closes it.
  const { ticked, total, detailProfile, setDetail, takeReview } = selection;
  // Works with no ticks too: the caller then gets an empty list, which clears the channel's
  // choice.
  const confirm = () => {
    const { names, entries } = selection.result();
    onConfirm(names, entries);
    onClose();
  };
  return (
    <>
      <header className="flex items-baseline gap-3 px-5 pt-2.5 pb-3">
        <DialogTitle className="pr-0">{t("config.modelSelect.title")}</DialogTitle>
        <span className="text-muted-foreground text-xs tabular-nums">
          {t("config.modelSelect.selected", { selected: ticked.size, total })}
        </span>
      </header>
      <div className="flex flex-col gap-3 px-5 pb-3">
        <Controls selection={selection} />
        <Notices selection={selection} channel={channel} />
        <ListHead selection={selection} existing={selectedNames.length} />
      </div>
      <div className="flex h-[62vh] min-h-0 shrink flex-col border-border border-y">
        <ModelList selection={selection} channel={channel} />
        {detailProfile && (
          <div className="max-h-[60%] shrink-0 overflow-y-auto border-border border-t p-3">
            <FalModelDetails
              key={detailProfile.id}
              profile={detailProfile}
              onReviewed={takeReview}
              onClose={() => setDetail("")}
            />
          </div>
        )}
      </div>
      <footer className="flex justify-end gap-2 px-5 py-3">
        <Button variant="outline" onClick={onClose}>
          {t("common.cancel")}
        </Button>
        <Button onClick={confirm}>{t("config.modelSelect.confirm")}</Button>
      </footer>
    </>
  );
}

/**
 * Stands in the select for the empty category, which means no filter. It is turned into "" on
 * change and back for display, so the selection itself never holds this word.
 */
const ALL = "all";

/**
 * Its shape follows the channel: autodl has a built-in list and gets the search field alone; a
 * channel with a catalogue also gets a button that sends the search; all but autodl get the field
 * for typing a name and the fetch button. Both buttons call the same fetchModels.
 */
function Controls({ selection }: { selection: ModelSelection }) {
  const { t } = useTranslation();
  // The unfinished name stays here and enters the selection only through add, unlike the search
  // text, which the list needs at each key press.
  const [typed, setTyped] = useState("");
  const { isAutodl, isFal, hasCatalog, search, setSearch, category, setCategory, fetchModels, fetching } = selection;
  // Enter comes here even while the button is disabled. A blank name is then dropped by addName,
  // and the field is emptied either way.
  const add = () => {
    selection.addName(typed);
    setTyped("");
  };
  const categories = FAL_CATALOG_CATEGORIES.map((value) => ({ value, label: t(`fal.catalog.categories.${value}`) }));
  return (
    <div className="flex flex-wrap gap-2">
      <div className={cn("flex min-w-56 flex-1 gap-2", hasCatalog && "basis-full")}>
        <Input
          type="search"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
          onKeyDown={(event) => {
            // An Enter that ends an input method's composition only accepts the characters and
            // must not send the search. Without a catalogue there is nothing to send, as the list
            // is already filtered while typing.
            if (event.key === "Enter" && !event.nativeEvent.isComposing && hasCatalog) fetchModels();
          }}
          placeholder={t("config.modelSelect.search")}
          aria-label={t("config.modelSelect.search")}
        />
        {isFal && (
          <OptionSelect
            value={category || ALL}
            options={[{ value: ALL, label: t("common.all") }, ...categories]}
            onChange={(next) => setCategory(next === ALL ? "" : next)}
            label={t("fal.catalog.category")}
            className="w-36 shrink-0"
          />
        )}
        {hasCatalog && (
          <Button variant="outline" disabled={fetching} onClick={fetchModels}>
            <Search aria-hidden />
            {t("config.catalog.search")}
          </Button>
        )}
      </div>
      {!isAutodl && (
        <div className="flex min-w-80 flex-2 gap-2">
          <Input
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
            onKeyDown={(event) => {
              // Here too the composing check matters: without it a half-written name would be
              // added when its characters are accepted.
              if (event.key === "Enter" && !event.nativeEvent.isComposing) add();
            }}
            placeholder={t("config.modelSelect.modelName")}
            aria-label={t("config.modelSelect.modelName")}
          />
          <Button variant="outline" disabled={!typed.trim()} onClick={add}>
            <Plus aria-hidden />
            {t("config.modelSelect.add")}
          </Button>
          <Button loading={fetching} onClick={fetchModels}>
            {t("config.modelSelect.fetch")}
          </Button>
        </div>
      )}
    </div>
  );
}

/**
 * Shows one hint for the kind of channel and below it the warnings that hold for the loaded
 * catalogue pages. Autodl is asked first, so its hint wins over the provider's.
 */
function Notices({ selection, channel }: { selection: ModelSelection; channel: Channel }) {
  const { t } = useTranslation();
  const { isAutodl, catalog } = selection;
  const hint: MessageKey = isAutodl
    ? "autodl.catalogHint"
    : channel.provider === "fal"
      ? "fal.catalog.description"
      : channel.provider === "openrouter"
        ? "config.catalog.description"
        : "config.modelSelect.description";
  // The catalogue is undefined until a first search is sent, and has no data until a page arrives;
  // both count as no pages.
  const pages = catalog?.data?.pages ?? [];
  // The cases don't exclude each other. If one page came from the cache and another from the
  // built-in list, both warnings show, but each only once however many pages share the cause. The
  // keys can therefore serve as React keys.
  const warnings: MessageKey[] = [];
  if (pages.some(({ source }) => source === "builtin")) warnings.push("fal.catalog.builtin");
  if (catalog?.isError) warnings.push("config.catalog.refreshFailed");
  if (pages.some(({ source }) => source === "cache")) warnings.push("config.catalog.cached");
  if (pages.some(({ cacheUnavailable }) => cacheUnavailable)) warnings.push("config.catalog.cacheUnavailable");
  return (
    <>
      <p className="text-muted-foreground text-xs">{t(hint)}</p>
      {warnings.map((key) => (
        <InlineNotice key={key} kind="warning">
          {t(key)}
        </InlineNotice>
      ))}
    </>
  );
}

/**
 * Holds the tabs and the buttons that act on the shown names only. Selecting passes on just the
 * available ones, while clearing takes all, so a ticked model that has become unavailable can
 * still be unticked.
 */
function ListHead({ selection, existing }: { selection: ModelSelection; existing: number }) {
  const { t } = useTranslation();
  const { isAutodl, tab, setTab, news, visible, ticked, tick, isAvailable } = selection;
  // Counts ticks among the shown names, unlike the dialog's header. With 5 names ticked and a
  // search that leaves 3 rows, 2 of them ticked, this gives 2 of 3 while the header still says 5.
  const selected = visible.filter((name) => ticked.has(name)).length;
  // Both counts are of whole lists, before search and category narrow them, so they can exceed the
  // number of rows.
  const tabs: { value: SelectionTab; label: string }[] = [
    {
      value: "new",
      label: t(isAutodl ? "autodl.builtinTab" : "config.modelSelect.fetchedTab", { count: news.length }),
    },
    { value: "existing", label: t("config.modelSelect.existingTab", { count: existing }) },
  ];
  return (
    <div className="flex flex-wrap items-center gap-x-3 gap-y-2">
      <SegmentedChoice options={tabs} value={tab} onChange={setTab} />
      <span className="ml-auto text-muted-foreground text-xs tabular-nums">
        {t("config.modelSelect.visibleSelected", { selected, total: visible.length })}
      </span>
      <div className="flex gap-1">
        <Button
          variant="ghost"
          size="sm"
          disabled={visible.length === 0}
          onClick={() => tick(visible.filter(isAvailable), true)}
        >
          {t("config.modelSelect.selectVisible")}
        </Button>
        <Button variant="ghost" size="sm" disabled={selected === 0} onClick={() => tick(visible, false)}>
          {t("config.modelSelect.clearVisible")}
        </Button>
      </div>
    </div>
  );
}

/**
 * Rows come first; the spinner or the empty text shows only when there are none, so a refetch
 * doesn't hide a list that is already there. The button for more pages stands apart from that
 * choice: it is offered even if the filter leaves no row, as a later page may hold one that fits.
 */
function ModelList({ selection, channel }: { selection: ModelSelection; channel: Channel }) {
  const { t } = useTranslation();
  // tick and setDetail go to the rows as they are. Wrapping them in new functions here would
  // defeat the rows' memo.
  const { tab, visible, fetching, catalog, ticked, tick, setDetail } = selection;
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-5 py-3">
      {visible.length > 0 ? (
        <ul className="grid gap-2 sm:grid-cols-2">
          {visible.map((name) => (
            <SelectableModel
              key={name}
              name={name}
              channel={channel}
              title={selection.entryOf(name)?.displayName}
              metadata={selection.metadataOf(name)}
              checked={ticked.has(name)}
              available={selection.isAvailable(name)}
              onTick={tick}
              onDetail={setDetail}
            />
          ))}
        </ul>
      ) : (
        <p className="flex h-full min-h-24 items-center justify-center gap-2 text-center text-muted-foreground text-sm">
          {fetching ? (
            <LoadingSpinner className="size-5" />
          ) : (
            t(tab === "new" ? "config.modelSelect.fetchedEmpty" : "config.modelSelect.existingEmpty")
          )}
        </p>
      )}
      {tab === "new" && catalog?.hasNextPage && (
        <div className="flex justify-center pt-3">
          <Button variant="outline" loading={catalog.isFetchingNextPage} onClick={() => void catalog.fetchNextPage()}>
            {t("config.catalog.loadMore")}
          </Button>
        </div>
      )}
    </div>
  );
}
