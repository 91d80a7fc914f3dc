/*
 * Holds the state behind the model dialog: names typed or fetched, ticks, search, and the
 * catalogue entries known so far. Channels with a catalogue get pages from a query that starts
 * once a search is submitted, and an effect merges them into the known entries; other channels
 * fetch plain names in one request. Both ways feed the list of new names, from which the visible
 * ones are filtered. Ticks are kept by name apart from the lists, so changing tab or search
 * doesn't touch them; result joins them with the entries at the end.
 */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { letInProviders } from "../../../generation/config/let-in-providers.ts";
import { isAutodlChannel } from "../../../generation/config/model-routes.ts";
import { fetchChannelModels } from "../../../generation/entry/list-models.ts";
import { getFalModelAvailability } from "../../../generation/sources/fal-assessments.ts";
import { buildFalCatalogEntry } from "../../../generation/sources/fal-catalog.ts";
import type { FalReviewResult } from "../../../generation/sources/fal-schema-review.ts";
import type { CatalogEntry, CatalogMetadata } from "../../../generation/sources/model-catalog.ts";
import { AUTODL_WORKFLOWS, getAutodlWorkflow } from "../../../lib/models/autodl/workflows.ts";
import { getFalProfile } from "../../../lib/models/fal/profiles.ts";
import type { Channel } from "../../../types/ai-config.ts";
import { notify } from "../../../ui/controls/notify.tsx";
import { translate } from "../../../ui/i18n/runtime.ts";
import { useChannelCatalog } from "./channel-catalog.ts";

export type SelectionTab = "new" | "existing";
type Entries = ReadonlyMap<string, CatalogEntry>;

/** Each attempt to fetch the models replaces what the last one has told. */
const OUTCOME = { key: "provider-models" };

const unique = (names: readonly string[]) => [...new Set(names)];

/** What is chosen, listed and known while the models of a channel are being chosen. */
export function useModelSelection(channel: Channel, existing: readonly string[]) {
  const isAutodl = isAutodlChannel(channel);
  const isFal = channel.provider === "fal";
  const hasCatalog = isFal || channel.provider === "openrouter";

  /** Apart from what the provider lists, which would take their place. */
  const [typed, setTyped] = useState<readonly string[]>([]);
  // Autodl starts with its built-in workflows, so its list is there without a request.
  const [fetched, setFetched] = useState<readonly string[]>(() =>
    isAutodl ? AUTODL_WORKFLOWS.map(({ id }) => id) : [],
  );
  const listed = useMemo(() => unique([...typed, ...fetched]), [typed, fetched]);
  // Read at the first render only: a later change of the existing names alters neither the ticks
  // nor the tab opened at the start.
  const [ticked, setTicked] = useState<ReadonlySet<string>>(() => new Set(existing));
  const [tab, setTab] = useState<SelectionTab>(existing.length > 0 ? "existing" : "new");
  const [search, setSearch] = useState("");
  // Null means that no search was sent yet and keeps the query off; an empty string is a real
  // search for everything.
  const [submitted, setSubmitted] = useState<string | null>(null);
  const [category, setCategory] = useState("");
  // Grows over all searches, so a model ticked in an earlier search still has its entry when the
  // choice is confirmed.
  const [known, setKnown] = useState<Entries>(new Map());
  const [detail, setDetail] = useState("");
  const [fetching, setFetching] = useState(false);

  const catalogOf = useCallback(
    (name: string) => channel.models.find((model) => model.name === name)?.catalog,
    [channel],
  );
  // What was learned in this dialog goes before what the channel has stored.
  const metadataOf = (name: string): Record<string, unknown> | undefined =>
    known.get(name)?.metadata ?? catalogOf(name);
  const isAvailable = (name: string) =>
    !isFal || getFalModelAvailability(name, metadataOf(name)).availability === "ready";

  const catalog = useChannelCatalog(
    channel,
    { q: submitted ?? "", category: isFal ? category : "text" },
    hasCatalog && submitted !== null,
  );
  const pages = catalog.data?.pages;
  // Before the page is drawn, else the list would show as empty for a moment.
  useLayoutEffect(() => {
    if (!pages) return;
    setKnown((before) => {
      const next = new Map(before);
      for (const entry of pages.flatMap(({ entries }) => entries)) {
        // A listed entry may come without a schema. One known from before, or else one stored with
        // the channel, is then carried over, so that loading a page doesn't lose it; a schema in
        // the new entry wins.
        const falSchema = before.get(entry.id)?.metadata.falSchema ?? catalogOf(entry.id)?.falSchema;
        const metadata = falSchema && !entry.metadata.falSchema ? { ...entry.metadata, falSchema } : entry.metadata;
        next.set(entry.id, { ...entry, metadata: metadata as CatalogMetadata });
      }
      return next;
    });
  }, [pages, catalogOf]);

  const news = useMemo(() => unique([...listed, ...(hasCatalog ? known.keys() : [])]), [listed, known, hasCatalog]);
  // With a catalogue, new names are filtered by the search that was sent, not the text being
  // typed: after sending "flux", typing "flux pro" leaves the list alone until it is sent too.
  // Elsewhere the filter follows each key press.
  const filter = (tab === "new" && hasCatalog ? (submitted ?? "") : search).trim().toLowerCase();
  const visible = (tab === "new" ? news : existing).filter((name) => {
    const entry = known.get(name);
    // Names without an entry pass, since their category isn't known.
    if (tab === "new" && category && entry && entry.category !== category) return false;
    const workflow = isAutodl ? getAutodlWorkflow(name) : undefined;
    const texts = [name, entry?.displayName, workflow && translate(workflow.labelKey)];
    return texts.some((text) => text?.toLowerCase().includes(filter));
  });

  // Builds on the set before, so several calls in a row add up, and keeps its identity for the
  // memoized rows.
  const tick = useCallback(
    (names: readonly string[], on: boolean) =>
      setTicked((before) => {
        const next = new Set(before);
        for (const name of names) {
          if (on) next.add(name);
          else next.delete(name);
        }
        return next;
      }),
    [],
  );

  const running = useRef<AbortController>(undefined);
  useEffect(() => () => running.current?.abort(), []);

  async function fetchNames() {
    if (!channel.baseUrl.trim() || !channel.apiKey.trim()) {
      notify("warning", translate("config.modelSelect.missingConfig"), OUTCOME);
      return;
    }
    const controller = new AbortController();
    running.current = controller;
    setFetching(true);
    try {
      const names = unique(await fetchChannelModels(channel, { signal: controller.signal }));
      // After an abort the answer is dropped without a notice, as the dialog's hook is gone; the
      // catch below does the same for the error.
      if (controller.signal.aborted) return;
      setFetched(names);
      setTab("new");
      notify("success", translate("config.modelSelect.fetched", { count: names.length }), OUTCOME);
    } catch (error) {
      if (controller.signal.aborted) return;
      const text = error instanceof Error ? error.message : "";
      notify("error", text || translate("config.modelSelect.fetchFailed"), OUTCOME);
    } finally {
      setFetching(false);
    }
  }

  /** Asks the provider for its models: for all of them, or for those that fit the search. */
  function fetchModels() {
    letInProviders(channel);
    if (!hasCatalog) return void fetchNames();
    setTab("new");
    const q = search.trim();
    // The same search again changes no state and so would start nothing; it has to be refetched by
    // hand. A first empty search differs from null and goes the other way, which turns the query
    // on.
    if (q === submitted) void catalog.refetch();
    else setSubmitted(q);
  }

  function addName(typed: string) {
    const name = typed.trim();
    if (!name) return;
    // A name already in either list is not added twice; new ones go to the front.
    if (!news.includes(name) && !existing.includes(name)) setTyped((before) => [name, ...before]);
    const builtin = isFal && !known.has(name) ? buildFalCatalogEntry(name) : undefined;
    if (builtin) {
      // Stored catalogue data goes over the built-in data, so what the channel already knew of the
      // model is kept.
      const metadata = { ...builtin.metadata, ...catalogOf(name) };
      setKnown((before) => new Map(before).set(name, { ...builtin, metadata }));
    }
    if (isFal) setDetail(name);
    if (isAvailable(name)) tick([name], true);
    // A search that hides the new name would look as if nothing had happened.
    if (!hasCatalog && !name.toLowerCase().includes(search.trim().toLowerCase())) setSearch("");
    setTab("new");
  }

  // Merges a review into the known entry. Metadata is layered: built-in first, then known or
  // stored, then reviewed. A reviewed provider status of "unknown" is the exception and leaves the
  // earlier status standing. An id without a built-in entry returns the same map, so nothing is
  // drawn anew.
  const takeReview = useCallback(
    (id: string, { metadata: reviewed, availability, diagnostics }: FalReviewResult) =>
      setKnown((before) => {
        const kept = before.get(id);
        const builtin = buildFalCatalogEntry(id);
        if (!builtin) return before;
        const earlier = { ...builtin.metadata, ...(kept?.metadata ?? catalogOf(id)) };
        const providerStatus = reviewed.providerStatus === "unknown" ? earlier.providerStatus : reviewed.providerStatus;
        const metadata = { ...earlier, ...reviewed, providerStatus };
        return new Map(before).set(id, { ...(kept ?? builtin), metadata, availability, diagnostics });
      }),
    [catalogOf],
  );

  /** The chosen names with what the catalogue told of them. */
  function result() {
    // The ticks only filter here; the order comes from the lists, existing names first, and a name
    // found in several keeps its first place.
    const names = unique([...existing, ...listed, ...known.keys()]).filter((name) => ticked.has(name));
    return { names, entries: hasCatalog ? names.flatMap((name) => known.get(name) ?? []) : [] };
  }

  return {
    isAutodl,
    isFal,
    hasCatalog,
    tab,
    setTab,
    search,
    setSearch,
    category,
    setCategory,
    fetchModels,
    fetching: fetching || (hasCatalog && catalog.isFetching),
    addName,
    visible,
    news,
    ticked,
    tick,
    total: unique([...existing, ...news, ...ticked]).length,
    entryOf: (name: string) => known.get(name),
    metadataOf,
    isAvailable,
    detailProfile: isFal ? getFalProfile(detail) : undefined,
    setDetail,
    takeReview,
    catalog: submitted === null ? undefined : catalog,
    result,
  };
}
export type ModelSelection = ReturnType<typeof useModelSelection>;
