import { type ProjectStore, useProjectStore } from "../../project/store/project-store.ts";
import { type ScriptEntityStore, useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import type { Arrival, SyncDomain } from "../contract.ts";
import { mergeEntities, mergeProjects, stampProjects } from "../merge.ts";
import { arrivingProjects, collectMedia, departingProjects } from "../travel.ts";
import { ensureWorkspaces, withWorkspace } from "../workspaces.ts";

const titleOfOther = (title: string) => translate("config.webdav.otherVersion", { title });

const read = (arrival: Arrival | null) =>
  arrivingProjects(Array.isArray(arrival?.data.projects) ? arrival.data.projects : []);

interface Stores {
  projects: { getState(): Pick<ProjectStore, "projects" | "mergeProjects" | "flush"> };
  entities: { getState(): Pick<ScriptEntityStore, "entities" | "mergeEntities" | "entitiesByProject"> };
}
const pageStores: Stores = { projects: useProjectStore, entities: useScriptEntityStore };

/** The projects with their canvases, and the characters, scenes and props of their scripts. */
export const canvasDomain = (stores = pageStores): SyncDomain => ({
  key: "canvas",

  async take(arrival, media, say) {
    const { projects, entities } = read(arrival);
    const store = stores.projects.getState();
    const all = collectMedia([store.projects, projects, entities]);
    const { here, there } = await media.know(all, arrival.files);
    const merged = (local: typeof projects) =>
      mergeProjects({ projects: local, files: here }, { projects, files: there }, titleOfOther);

    say("下载缺失媒体");
    const expected = merged(stores.projects.getState().projects);
    await ensureWorkspaces(expected);
    await media.bring(collectMedia([expected, entities]), arrival.files, say);
    say("写入本地合并结果");
    store.mergeProjects((local) => merged(local).map(withWorkspace));
    stores.entities.getState().mergeEntities((local) => mergeEntities(local, entities));
  },

  async leave(arrival, media) {
    const store = stores.projects.getState();
    const named = collectMedia([store.projects, stores.entities.getState().entities]);
    const { here } = await media.know(named, arrival?.files ?? []);
    store.mergeProjects((projects) => stampProjects({ projects, files: here }));
    const { projects } = stores.projects.getState();
    const { entitiesByProject } = stores.entities.getState();
    const departure = { entitiesOf: entitiesByProject, unread: read(arrival).unread };
    const departing = departingProjects(projects, departure);
    await store.flush();
    return { data: { projects: departing }, media: collectMedia(departing), count: projects.length };
  },
});
