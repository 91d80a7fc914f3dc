/*
 * Holds the parameter schemas for provider options and 3D views, and the check that ties view
 * choices to the references of a request. The check returns either a map from node id to view or
 * an error text for the model.
 */
import { type CanvasTools, fields, filledText, listOf, number, oneOf, record, text } from "./tool.ts";

/**
 * Spread after fields(...) so that the schema forbids keys it does not list, such as a misspelt
 * view.
 */
const onlyThese = { additionalProperties: false };

export const providerOptions = {
  ...fields(
    {
      version: number(),
      models: {
        type: "object",
        additionalProperties: {
          ...fields({ provider: oneOf(["fal"]), profileId: text(), profileVersion: number(), params: record }, [
            "provider",
            "profileId",
            "profileVersion",
            "params",
          ]),
          ...onlyThese,
        },
      },
    },
    ["version", "models"],
  ),
  ...onlyThese,
};

export const MODEL_3D_VIEWS = ["primary", "left", "right", "top", "all"] as const;
export interface Model3dSelection {
  nodeId: string;
  view: (typeof MODEL_3D_VIEWS)[number];
}
export const reference3dSelections = listOf(
  {
    ...fields(
      {
        nodeId: filledText("canvas_get_state 返回的 3D 节点 id"),
        view: oneOf(MODEL_3D_VIEWS, "单个视角；all 表示 primary/left/right/top 四视角"),
      },
      ["nodeId", "view"],
    ),
    ...onlyThese,
  },
  { description: "每个被引用 3D 节点恰好一项；view 禁止数组，也不要使用 item 键" },
);

/** Which view each referenced 3D node gives, by its id. A referenced group brings those inside it. */
export function chooseModel3dViews(
  { nodes }: ReturnType<CanvasTools["snapshot"]>,
  referenceIds: readonly string[],
  selections: readonly Model3dSelection[] = [],
): { views: Record<string, Model3dSelection["view"]> } | { error: string } {
  // A group id matches its 3D members through metadata.groupId. The set merges a node named both
  // directly and through its group: references g1 and a, with a and b in g1, give a and b.
  const referenced = new Set(
    referenceIds.flatMap((id) =>
      nodes.filter((node) => node.type === "3d" && (node.id === id || node.metadata.groupId === id)).map(idOf),
    ),
  );
  const selected = selections.map(({ nodeId }) => nodeId);
  const named = (ids: readonly string[]) => [...new Set(ids)].join("、");
  // Duplicates are refused first, because Object.fromEntries below would silently keep the last
  // view of a repeated id.
  const repeated = selected.filter((id, index) => selected.indexOf(id) !== index);
  if (repeated.length > 0) return { error: `reference3dSelections 存在重复 nodeId：${named(repeated)}` };
  const foreign = selected.filter((id) => !referenced.has(id));
  if (foreign.length > 0) {
    return { error: `reference3dSelections 只能包含 referenceNodeIds 中实际引用的 3D 节点：${named(foreign)}` };
  }
  // Together with the check above, this makes the selected ids and the referenced 3D nodes the
  // same set. With neither, the result is an empty map, not an error.
  const missing = [...referenced].filter((id) => !selected.includes(id));
  if (missing.length > 0) {
    return {
      error: `以下 3D 参考节点缺少视角选择：${named(missing)}；请为每个节点传入一项 { nodeId, view }，多视角使用 view: "all"`,
    };
  }
  return { views: Object.fromEntries(selections.map(({ nodeId, view }) => [nodeId, view])) };
}
const idOf = ({ id }: { id: string }) => id;
