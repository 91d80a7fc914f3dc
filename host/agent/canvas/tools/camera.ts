/*
 * Defines the tool that points the main camera of one 3D node. A run checks the node and the
 * distance, fills a complete camera from the arguments over a preset or the stored camera, and
 * emits it as one operation.
 */
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";
import { fieldsOf } from "#lib/agent/plain.ts";
import { type CanvasTools, defineTool, fields, number, oneOf, outcomeText, text } from "./tool.ts";

interface Camera {
  azimuth: number;
  elevation: number;
  distanceRatio: number;
}
/**
 * The presets share the distance 2.6, so choosing one also resets the distance unless
 * distanceRatio is passed with it.
 */
const at = (azimuth: number, elevation: number): Camera => ({ azimuth, elevation, distanceRatio: 2.6 });
const PRESETS = {
  front: at(0, 13),
  back: at(180, 13),
  left: at(-90, 15),
  right: at(90, 15),
  top: at(0, 80),
  isometric: at(45, 25),
};

export const createCameraTool = ({ snapshot, emit }: CanvasTools): ToolDefinition =>
  defineTool<Partial<Camera> & { nodeId: string; preset?: keyof typeof PRESETS }>({
    name: "canvas_set_3d_camera",
    label: "调整 3D 摄像机",
    description:
      "设置指定 3D 节点的主预览摄像机。preset 支持 front/back/left/right/top/isometric，也可用 azimuth/elevation/distanceRatio 精确覆盖。后续把该节点作为 referenceNodeIds 传给生图工具时，会自动提供主视角、左视角、右视角和顶视角四张参考图。",
    promptSnippet: "设置 3D 节点主摄像机；后续生图引用该节点会自动使用四视角参考。",
    parameters: fields(
      {
        nodeId: text(),
        preset: oneOf(Object.keys(PRESETS)),
        azimuth: number(),
        elevation: number(),
        distanceRatio: number(),
      },
      ["nodeId"],
    ),
    changes: true,
    async run({ preset, azimuth, elevation, distanceRatio, ...args }) {
      const nodeId = args.nodeId.trim();
      const node = snapshot().nodes.find(({ id }) => id === nodeId);
      if (!node) return `3D 节点不存在：${nodeId}`;
      if (node.type !== "3d") return `目标节点不是 3D 节点：${nodeId}`;
      if (distanceRatio !== undefined && distanceRatio <= 0) return "distanceRatio 必须大于 0";
      const stored = fieldsOf(fieldsOf(node.metadata.model3d)?.camera) as Camera | undefined;
      // A preset replaces the stored camera outright. Without one, stored fields lie over the
      // front view, so a node with no camera yet still gets three numbers. Stored 90/15/2.6 with
      // just elevation 40 passed gives 90/40/2.6.
      const base = preset ? PRESETS[preset] : { ...PRESETS.front, ...stored };
      // The ?? matters: an azimuth or elevation of 0 is a real angle and must win over the base.
      const camera = {
        azimuth: azimuth ?? base.azimuth,
        elevation: elevation ?? base.elevation,
        distanceRatio: distanceRatio ?? base.distanceRatio,
      };
      const receipts = await emit([{ type: "set_3d_camera", nodeId, camera }]);
      return outcomeText(receipts, `已调整 3D 节点 ${nodeId} 的主摄像机；生图引用将自动使用四视角参考`);
    },
  });
