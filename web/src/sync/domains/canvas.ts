import { inSlices, nextTurn } from "../../lib/slices.ts";
import { type ProjectStore, useProjectStore } from "../../project/store/project-store.ts";
import { type ScriptEntityStore, useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { Project } from "../../types/canvas.ts";
import type { ScriptEntity } from "../../types/script.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import type { Arrival, SyncDomain } from "../contract.ts";
import { copyProjectFile } from "../copy-file.ts";
import { mergeEntities, mergeProjects, prepareMerge, sameList, stampProjects, timeOf } from "../merge.ts";
import { knownSeconds, secondFiles } from "../second-files.ts";
import { type ArrivedProjects, departingProjects } from "../travel.ts";
import { namedMedia, weigh } from "../versions.ts";
import { ensureWorkspaces, withWorkspace } from "../workspaces.ts";

const titleOfOther = (title: string) => translate("config.webdav.otherVersion", { title });

/** The manifest's reader has read them. */
const arrivedIn = ({ data }: Arrival) => data as unknown as ArrivedProjects;

const justAfter = (time: string) => new Date(timeOf(time) + 1).toISOString();

const canvasesOf = (projects: readonly Project[]) => projects.flatMap(({ canvases }) => canvases);

interface Stores {
  projects: { getState(): Pick<ProjectStore, "projects" | "mergeProjects" | "flush"> };
  entities: { getState(): Pick<ScriptEntityStore, "entities" | "mergeEntities" | "entitiesByProject"> };
  copyFile: typeof copyProjectFile;
  /** By their titles: versions that gave way here, and stand beside the others from now on. */
  tellOthers?(titles: string[]): void;
}
export const pageStores: Stores = {
  projects: useProjectStore,
  entities: useScriptEntityStore,
  copyFile: copyProjectFile,
};

/**
 * The projects with their canvases, and the characters, scenes and props of their scripts. Everything is looked at in
 * small steps before a merge, so that the merge itself, which is one step, has hardly anything left to do.
 */
export function canvasDomain(stores = pageStores): SyncDomain {
  const { projects: projectStore, entities: entityStore, copyFile } = stores;
  const projectsNow = () => projectStore.getState().projects;
  const entitiesNow = () => entityStore.getState().entities;

  return {
    key: "canvas",

    async take(arrival, media, say) {
      const { projects, entities } = arrivedIn(arrival);
      /** What a merge has to know. Files can change at any time, by whatever program. */
      const look = async () => {
        const all = await inSlices(namedMedia([...projectsNow(), ...projects], [...entitiesNow(), ...entities]));
        const { here, there } = await media.know(all, arrival.files);
        await inSlices(weigh(projects, there));
        await inSlices(weigh(projectsNow(), here));
        const seconds = secondFiles(arrival.files, here);
        const remote = { projects, files: there, place: seconds.placeNode };
        await inSlices(prepareMerge({ projects: projectsNow(), files: here }, remote));
        const placeEntity = (entity: ScriptEntity): ScriptEntity => {
          const placed = seconds.place(entity);
          // The other machine shall take over the new reference.
          return placed === entity ? entity : { ...placed, updatedAt: justAfter(entity.updatedAt) };
        };
        return {
          all,
          here,
          files: [...arrival.files, ...seconds.entries],
          merge: (local: Project[]) => mergeProjects({ projects: local, files: here }, remote, titleOfOther),
          mergeEntities: (local: ScriptEntity[]) => mergeEntities(local, entities, placeEntity),
        };
      };

      say("恢复远端项目资产");
      const before = await look();
      const expected = before.merge(projectsNow());
      const named = await inSlices(namedMedia(expected, before.mergeEntities(entitiesNow())));
      say("下载缺失媒体");
      const there = new Set(before.files.map(({ storageKey }) => storageKey));
      await ensureWorkspaces(
        expected,
        named.filter(({ key }) => there.has(key)),
      );
      for (const [own, second] of await inSlices(knownSeconds(named, before.all, before.here))) {
        await copyFile(own, second);
      }
      await media.bring(named, before.files, say);

      say("写入本地合并结果");
      const now = await look();
      const known = new Set(canvasesOf([...projectsNow(), ...projects]).map(({ id }) => id));
      projectStore.getState().mergeProjects((local) => sameList(local, now.merge(local).map(withWorkspace)));
      const others = canvasesOf(projectsNow()).filter(({ id }) => !known.has(id));
      if (others.length > 0) stores.tellOthers?.(others.map(({ title }) => title));
      entityStore.getState().mergeEntities(now.mergeEntities);
      // An open canvas has just taken over thousands of nodes: what comes next would add to that.
      await nextTurn();
    },

    async leave(arrival, media) {
      const { mergeProjects: change, flush } = projectStore.getState();
      const { entitiesByProject } = entityStore.getState();
      const all = await inSlices(namedMedia(projectsNow(), entitiesNow()));
      const { here } = await media.know(all, arrival?.files ?? []);
      await inSlices(weigh(projectsNow(), here));
      change((projects) => stampProjects({ projects, files: here }));
      const projects = projectsNow();
      const brought = new Map(projects.map(({ id }) => [id, entitiesByProject(id)]));
      // What goes out must never be ahead of what this machine would know after a crash.
      await flush();
      const unread = arrival ? arrivedIn(arrival).unread : [];
      const entitiesOf = (projectId: string) => brought.get(projectId) ?? [];
      return {
        data: { projects: await inSlices(departingProjects(projects, { entitiesOf, unread })) },
        media: await inSlices(namedMedia(projects, [...brought.values()].flat())),
        count: canvasesOf(projects).length,
      };
    },
  };
}
