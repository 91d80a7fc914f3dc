/*
 * Keeps the list of the plan's models in `useManagedCatalog` and a copy of it in the page's
 * database. `loadManagedModels` first restores that copy, once per life, and asks the host only
 * when the snapshot isn't ready or is older than a minute. Callers at the same time share one
 * request. Each step that waits remembers `life` and compares it afterwards, so an answer from
 * before `forgetManagedModels` is dropped.
 */
import type { ManagedModelDescriptor } from "../../lib/desktop/managed-models.ts";
import { pageStore } from "../../lib/storage/page-database.ts";
import { record } from "../shared/json.ts";
import { currentAccountId, useAccountStore } from "../sources/account-store.ts";
import { type ManagedCatalogSnapshot, useManagedCatalog } from "../sources/managed-catalog.ts";
import { managedBridge } from "./client.ts";
import { toManagedError } from "./errors.ts";

const KEY = "lumavane:managed-catalog";
const FRESH_MS = 60_000;

interface CatalogRecord {
  version: 1;
  /** Whose plan it is. */
  subjectId: string;
  fetchedAt: number;
  models: ManagedModelDescriptor[];
}
type Models = readonly ManagedModelDescriptor[];

const stored = pageStore<unknown>("managed_catalog");
const CAPABILITIES = ["text", "image", "video", "audio"];
let restoring: Promise<void> | undefined;
let loading: Promise<Models> | undefined;
/** Replaced when everything is forgotten: what was under way until then changes nothing any more. */
let life = {};

const current = () => useManagedCatalog.getState().snapshot;
const show = (snapshot: ManagedCatalogSnapshot) => useManagedCatalog.setState({ snapshot });
/**
 * The distance counts in both directions: if the clock was set back an hour, the difference is
 * -3,600,000 and would otherwise pass as fresh.
 */
const isFresh = (fetchedAt: number) => Math.abs(Date.now() - fetchedAt) < FRESH_MS;

const isModel = (value: unknown): value is ManagedModelDescriptor => {
  const { id, name, capability, execution } = record(value);
  const isNamed = typeof id === "string" && id.trim() !== "" && typeof name === "string";
  const isKnown = CAPABILITIES.includes(String(capability)) && ["direct", "remote_task"].includes(String(execution));
  return isNamed && isKnown;
};

function readRecord(value: unknown): CatalogRecord | undefined {
  const { version, subjectId, fetchedAt, models } = record(value);
  const isOwned = version === 1 && typeof subjectId === "string" && subjectId.trim() !== "";
  // One model that doesn't fit discards the whole record.
  if (!isOwned || !Array.isArray(models) || !models.every(isModel)) return undefined;
  return typeof fetchedAt === "number" && fetchedAt > 0 ? { version, subjectId, fetchedAt, models } : undefined;
}

async function restore(): Promise<void> {
  const own = life;
  const value = await stored.get(KEY);
  // A snapshot that appeared during the read is newer than the stored one and must not be
  // replaced.
  if (value === undefined || own !== life || current()) return;
  const kept = readRecord(value);
  const owner = currentAccountId();
  // An unreadable record or one of another account is deleted. While no account is known yet, the
  // record is shown.
  if (!kept || (owner && owner !== kept.subjectId)) return stored.remove(KEY);
  const { models, fetchedAt } = kept;
  show({ status: isFresh(fetchedAt) ? "ready" : "stale", models, fetchedAt });
}

async function keep(models: ManagedModelDescriptor[], fetchedAt: number): Promise<void> {
  const own = life;
  await useAccountStore.getState().initialize();
  const { account } = useAccountStore.getState();
  // The record needs an owner, so without a known account nothing is stored.
  if (own !== life || (account.state !== "ready" && account.state !== "stale")) return;
  await stored.set(KEY, { version: 1, subjectId: account.snapshot.account.subjectId, fetchedAt, models });
}

async function load(): Promise<Models> {
  const own = life;
  try {
    const models = await managedBridge().listModels();
    if (own !== life) return [];
    const fetchedAt = Date.now();
    show({ status: "ready", models, fetchedAt });
    // Kept for a start without a network only.
    keep(models, fetchedAt).catch(() => undefined);
    return models;
  } catch (error) {
    const before = current();
    if (own === life) {
      // A failed request leaves earlier models usable but stale; only without any does the catalog
      // show an error. The caller gets the exception either way.
      show(
        before?.models.length ? { ...before, status: "stale" } : { status: "error", models: [], fetchedAt: Date.now() },
      );
    }
    throw toManagedError(error);
  }
}

export async function loadManagedModels(): Promise<Models> {
  const own = life;
  restoring ??= restore().catch(() => undefined);
  await restoring;
  const snapshot = current();
  if (own !== life || (snapshot?.status === "ready" && isFresh(snapshot.fetchedAt))) return snapshot?.models ?? [];
  if (loading) return loading;
  const running = load().finally(() => {
    // After a forget, `loading` may already belong to a newer request, which an older one must not
    // clear.
    if (loading === running) loading = undefined;
  });
  loading = running;
  return running;
}

export function reloadManagedModels(): Promise<Models> {
  const snapshot = current();
  // Time 0 is never fresh, so the next load asks the host, while the models stay visible
  // meanwhile. A request already running is joined, not repeated.
  if (snapshot) show({ ...snapshot, fetchedAt: 0 });
  return loadManagedModels();
}

export async function forgetManagedModels(): Promise<void> {
  // Comes before the first `await`, so that whatever is under way finds itself outdated when it
  // resumes.
  life = {};
  restoring = undefined;
  loading = undefined;
  useManagedCatalog.setState({ snapshot: null });
  await stored.remove(KEY);
}
