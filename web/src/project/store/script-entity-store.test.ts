/*
 * Runs the entity store against a map that stands in for the disk and can be made to fail. The
 * clock is faked, so a repeated read or write happens only when a test moves time on. Each test
 * makes its own store and decides through the second argument which entities a project's scripts
 * list.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createScriptEntityStore } from "./script-entity-store.ts";
import { ENTITY_STORE_KEY } from "./stored-entities.ts";

const ENVELOPE = (entities: unknown[]) => JSON.stringify({ state: { entities }, version: 0 });
const hero = { id: "hero", projectId: "p", name: "小明", group: "character", refs: [] };

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Texts on a disk that can fail. */
function disk(text?: string) {
  const texts = new Map(text ? [[ENTITY_STORE_KEY, text]] : []);
  const state = { isBroken: false };
  // The switch is looked at on each call, and a failing call never runs its action, so a failed
  // write leaves the old text.
  const act = <T>(action: () => T) => (state.isBroken ? Promise.reject(new Error("disk")) : Promise.resolve(action()));
  const stored = () => JSON.parse(texts.get(ENTITY_STORE_KEY) ?? "{}").state?.entities;
  return {
    state,
    texts,
    names: () => stored()?.map(({ name }: { name: string }) => name),
    store: {
      get: (key: string) => act(() => texts.get(key)),
      set: (key: string, value: string) => act(() => void texts.set(key, value)),
      remove: async () => {},
      keys: async () => [...texts.keys()],
    },
  };
}

test("nothing is written before the list was read, and nothing is lost of either", async () => {
  const { state, store, names } = disk(ENVELOPE([hero]));
  const useStore = createScriptEntityStore(store, () => new Set());
  state.isBroken = true;
  await useStore.persist.rehydrate();
  // Memory now holds only 刀; writing that list before the stored one is read would wipe out 小明.
  useStore.getState().upsertEntity({ projectId: "p", group: "item", name: "刀" });
  state.isBroken = false;
  await vi.advanceTimersByTimeAsync(1000);
  expect([names(), useStore.getState().hydrated]).toEqual([["小明"], false]);
  await vi.advanceTimersByTimeAsync(5000);
  // The later read puts stored entities first and those made meanwhile after them, hence this
  // order.
  expect([names(), useStore.getState().hydrated]).toEqual([["小明", "刀"], true]);

  state.isBroken = true;
  useStore.getState().removeEntity("hero");
  await vi.advanceTimersByTimeAsync(1000);
  state.isBroken = false;
  await vi.advanceTimersByTimeAsync(5000);
  expect(names()).toEqual(["刀"]);
});

test("a list that can't be read is kept aside", async () => {
  const { texts, store } = disk("{ half a li");
  const useStore = createScriptEntityStore(store, () => new Set());
  await useStore.persist.rehydrate();
  expect(useStore.getState()).toMatchObject({ hydrated: true, entities: [] });
  expect([...texts.values()]).toContain("{ half a li");
});

test("a name means one entity in its project, also after its canvas moved there", async () => {
  const moved = new Set<string>();
  // The set is asked for on each call, so filling it later acts like a canvas moving to `q`.
  const useStore = createScriptEntityStore(undefined, (id) => (id === "q" ? moved : new Set()));
  const { upsertEntity, entitiesByProject, addRef } = useStore.getState();
  const id = upsertEntity({ projectId: "p", group: "character", name: "小明", role: "主角" });
  // Undefined fields are dropped and empty refs keep the present ones, so 主角 and both slots
  // survive.
  expect(upsertEntity({ projectId: "p", group: "character", name: "小明", refs: [], role: undefined })).toBe(id);
  expect(upsertEntity({ projectId: "r", group: "character", name: "小明" })).not.toBe(id);
  moved.add(id);
  expect(upsertEntity({ projectId: "q", group: "character", name: "小明", appearance: "短发" })).toBe(id);
  expect(entitiesByProject("q")).toEqual(entitiesByProject("p"));
  expect(entitiesByProject("p")).toMatchObject([
    { id, projectId: "p", role: "主角", appearance: "短发", refs: [{ label: "sheet" }, { label: "portrait" }] },
  ]);
  // A given id is looked up by id alone, so the same name in `p` doesn't stop a second entity.
  expect(upsertEntity({ id: "mine", projectId: "p", group: "scene", name: "小明" })).toBe("mine");
  // A blank label is numbered by the slots already there: two give 参考图2, the scene's one gives
  // 参考图1.
  addRef(id, " ");
  addRef("mine");
  expect(entitiesByProject("p").map(({ refs }) => refs.at(-1)?.label)).toEqual(["参考图2", "参考图1"]);
});

test("a picture that was on its way when the page ended is no longer waited for", async () => {
  const before = { state: "ready", source: "canvas", nodeId: "old" };
  const refs = [{ id: "slot", label: "sheet", state: "queued", source: "library", assetId: "a", before }];
  const useStore = createScriptEntityStore(disk(ENVELOPE([{ ...hero, refs }])).store, () => new Set());
  await useStore.persist.rehydrate();
  // The slot takes back all of `before`; the queued `assetId` goes, and so does `before` itself.
  expect(useStore.getState().entities[0]?.refs).toEqual([{ id: "slot", label: "sheet", ...before }]);
});
