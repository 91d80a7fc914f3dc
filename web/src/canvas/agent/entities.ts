/*
 * Looks up and changes the script entities of a project for canvas operations, and binds them to
 * the shots of a script node. Changes to entities go straight into the store, while a bound shot
 * comes back as a new list of nodes that the caller has to put on the canvas. Refusals are
 * returned as outcomes, not thrown. The lookups take the store as it is at that moment, so
 * areEntitiesRead has to be awaited first.
 */
import { ENTITY_WORDS, readEntityFields } from "../../lib/script/entities.ts";
import { entityRefSourceOf } from "../../lib/script/entity-refs.ts";
import { scriptOf, withScript } from "../../project/model/script-node.ts";
import { type CanvasOp, isFields, textsIn } from "../../project/ops/canvas-op.ts";
import { useScriptEntityStore } from "../../project/store/script-entity-store.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import type { RichTextRun, ScriptRecord, ScriptShot } from "../../types/script.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import { applied, idText, invalid, missingNode, type OpOutcome, skipped } from "./outcome.ts";

// The characters, scenes and props of a project, as operations change and use them.

const READING_MS = 3000;
export const UNREAD = "脚本实体表尚未读取，请稍后重试";

/** Whether it is known which entities there are: before, none may be written, and no name means anything. */
export async function areEntitiesRead(): Promise<boolean> {
  const isRead = () => useScriptEntityStore.getState().hydrated;
  if (isRead()) return true;
  // The promise below runs its function at once, so this is already the real unsubscribe by the
  // time it is called.
  let stop = () => {};
  const read = new Promise<void>((resolve) => {
    stop = useScriptEntityStore.subscribe(({ hydrated }) => hydrated && resolve());
  });
  // A store that is never read would otherwise hold up the waiting list of operations for good;
  // after 3000 ms the answer is simply no.
  await Promise.race([read, new Promise((resolve) => setTimeout(resolve, READING_MS))]);
  stop();
  // The race doesn't tell which side won, so the store is asked again.
  return isRead();
}

export const UNREAD_WORDS =
  "该资产已有你没读过的描述，为避免覆盖未作修改，也未加入脚本；请用同一个 name 重新调用，描述只传还空着的字段，用户要求改动时才改写已有的";

/** An agent writes over no words but those that it has read. A plug-in acts for the user. */
export function upsertEntity(projectId: string, { entity, read }: CanvasOp, isAgent: boolean): OpOutcome {
  const { refs, ...fields } = readEntityFields(entity);
  const { entities, entitiesByProject, upsertEntity: upsert } = useScriptEntityStore.getState();
  // Searched among the entities of all projects, so that an id belonging to another project is
  // refused below instead of being written.
  const found = entities.find(({ id }) => id === fields.id);
  const name = fields.name?.trim() || found?.name;
  if (!name) return invalid("script_entity_upsert.entity 缺少 name");
  if (found && !entitiesByProject(projectId).includes(found)) return skipped(`实体不属于当前项目：${found.id}`);
  const known = isFields(read) ? read : {};
  // A field is unread if it holds more than blanks, the operation brings a different text, and
  // `read` doesn't repeat the stored text exactly. With "tall" stored, sending "short" is refused
  // unless `read` has "tall" for that field; leaving the field out or sending "tall" again passes.
  const isUnread = (key: (typeof ENTITY_WORDS)[number]) =>
    found?.[key]?.trim() && ![undefined, found[key]].includes(fields[key]) && known[key] !== found[key];
  if (isAgent && ENTITY_WORDS.some(isUnread)) return skipped(UNREAD_WORDS);
  upsert({ ...fields, ...(refs && { refs }), name, group: fields.group ?? found?.group ?? "item", projectId });
  return applied();
}

export function assignEntityRef(
  projectId: string,
  nodes: readonly CanvasNode[],
  { entityId, refId, nodeId }: CanvasOp,
): OpOutcome {
  // The nodes have to be those after the list was laid out, so that a node added by the same list
  // can be found here.
  const { entitiesByProject, assignRefSource } = useScriptEntityStore.getState();
  const entity = entitiesByProject(projectId).find(({ id }) => id === entityId);
  if (!entity) return skipped(`实体不存在：${idText(entityId)}`);
  const slot = entity.refs.find(({ id }) => id === refId);
  if (!slot) return skipped(`实体参考槽位不存在：${idText(refId)}`);
  const node = nodes.find(({ id }) => id === nodeId);
  if (!node) return missingNode(nodeId);
  assignRefSource(entity.id, slot.id, entityRefSourceOf(node));
  return applied();
}

function withRefs(shot: ScriptShot, entityRefs: string[]): ScriptShot {
  // Replaces the earlier references instead of adding to them: only text runs stay, and the new
  // references follow at the end, in the same order as in entityRefs.
  const texts = shot.descriptionRich.filter(({ t }) => t === "text");
  const refs = entityRefs.map((entityId): RichTextRun => ({ t: "ref", entityId }));
  return { ...shot, descriptionRich: [...texts, ...refs], entityRefs };
}

/** The entities that an operation names or brings the ids of, and what means none. */
function findRefs(projectId: string, names: unknown, entityIds: unknown) {
  const known = useScriptEntityStore.getState().entitiesByProject(projectId);
  // Those of the project itself come before others that moved in with a canvas.
  const entities = known.toSorted((a, b) => Number(b.projectId === projectId) - Number(a.projectId === projectId));
  // A list of ids, even an empty one, sets the names aside.
  const field = Array.isArray(entityIds) ? "id" : "name";
  const wanted = [...new Set(textsIn(field === "id" ? entityIds : names))];
  const found = wanted.map((text) => ({ text, id: entities.find((entity) => entity[field] === text)?.id }));
  return {
    ids: [...new Set(found.flatMap(({ id }) => id ?? []))],
    missing: found.flatMap(({ id, text }) => (id ? [] : text)),
  };
}

/** Binds entities to a shot. Names that mean none are told to the user, and leave the shot as it was. */
export function resolveShotRefs(
  projectId: string,
  nodes: CanvasNode[],
  { nodeId, shotId, names: wanted, entityIds }: CanvasOp,
): { nodes: CanvasNode[]; outcome: OpOutcome } {
  const refuse = (outcome: OpOutcome) => ({ nodes, outcome });
  const node = nodes.find(({ id }) => id === nodeId);
  const script = scriptOf(node);
  if (!node) return refuse(missingNode(nodeId));
  if (!script) return refuse(skipped(`不是脚本节点：${node.id}`));
  const shots = script.output.shots;
  const shot = shots.find((one) => one.shotId === shotId);
  if (!shot) return refuse(skipped(`镜头不存在：${idText(shotId)}`));

  const { ids, missing } = findRefs(projectId, wanted, entityIds);
  const names = missing.join("、");
  if (names) notify("warning", translate("canvas.agent.entityRefsUnresolved", { names }));
  // One known entity is enough to go on: of "Mia" and "Leo" with only "Mia" known, the user is
  // warned about "Leo" and the shot is bound to "Mia" alone. Where nothing was asked for, the
  // operation counts as applied and changes nothing.
  if (ids.length === 0) return refuse(names ? skipped(`实体不存在：${names}`) : applied());
  const changed = shots.map((one) => (one === shot ? withRefs(shot, ids) : one));
  const update = (now: ScriptRecord) => ({ ...now, output: { ...now.output, shots: changed } });
  return { nodes: withScript(nodes, node.id, update), outcome: applied({ nodeIds: [node.id] }) };
}
