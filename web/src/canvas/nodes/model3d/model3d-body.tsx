/*
 * Shows a 3D model in a node, or a button to upload one. ModelBody gets a live view that the user
 * can turn, and hands each resting pose to turnModel. Meanwhile useViews registers a renderer for
 * the node, so that others can ask for pictures of the model, and has its pictures kept after each
 * change of model or camera.
 */
import { Box, CircleAlert, Upload } from "lucide-react";
import { useEffect } from "react";
import {
  getModel3dPrimaryView,
  keepModel3dViews,
  type Model3dRenderer,
  model3dOf,
  recallModel3dPrimaryView,
  registerModel3dRenderer,
  releaseModel3dNode,
} from "../../../project/media/model3d-views.ts";
import type { NodeContext } from "../../../project/model/node-context.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import { chooseFiles } from "../../open/actions/choose-files.ts";
import { importFilesIntoNode } from "../../open/actions/import-into-node.ts";
import { useCanvas } from "../../open/canvas-context.ts";
import { MODEL_FILES } from "../../open/gestures/import-files.ts";
import type { OpenCanvas } from "../../open/open-canvas.ts";
import { Face, NodeButton, Spinner } from "../bodies/face.tsx";
import { useRestingZoom } from "../use-resting-zoom.ts";
import { hasWebgl } from "./has-webgl.ts";
import { turnModel } from "./turn-model.ts";
import { type LiveViewState, useLiveView } from "./use-live-view.ts";

function EmptyModelBody({ nodeId }: { nodeId: string }) {
  const { t } = useTranslation();
  const canvas = useCanvas();
  // A node takes one model, so only the first of the chosen files is imported.
  const upload = async () => importFilesIntoNode(canvas, (await chooseFiles(MODEL_FILES)).slice(0, 1), { nodeId });
  return (
    <Face icon={Box}>
      <NodeButton icon={Upload} onClick={() => void upload()}>
        {t("canvas.model3d.upload")}
      </NodeButton>
    </Face>
  );
}

/** A hand that goes on turning needs no pictures of each stop. */
const REST = 500;

/** Lends the model to those who can't turn it, and keeps its pictures as it stands. */
function useViews({ board }: OpenCanvas, node: CanvasNode, { model, drawViews }: LiveViewState): void {
  const { id } = node;
  const { camera } = model3dOf(node);
  useEffect(() => {
    if (!model || !drawViews) return;
    const render: Model3dRenderer = (pose) => {
      // The node is read when a picture is asked for, not when the renderer is registered: a
      // resized node gives its present size, and a removed one gives no picture.
      const size = board.node(id);
      return size && drawViews(model, pose, size);
    };
    registerModel3dRenderer(id, render, model.digest);
    // Runs on leaving and also before another model is registered, so no renderer stays behind
    // with a model that is no longer shown.
    return () => releaseModel3dNode(id);
  }, [board, id, model, drawViews]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a turned model needs new pictures.
  useEffect(() => {
    if (!model) return;
    // Works on the nodes as they are at the moment of writing, and touches only this one: others
    // may have changed while the pictures were made.
    const settle = (update: (now: CanvasNode) => CanvasNode) =>
      board.settle(({ nodes }) => ({ nodes: nodes.map((now) => (now.id === id ? update(now) : now)) }));
    const keep = async () => {
      // Read anew, since the node can be gone or changed after the wait.
      const now = board.node(id);
      if (!now || !(await keepModel3dViews(now, settle))) return;
      if (!getModel3dPrimaryView(id)) await recallModel3dPrimaryView(now);
    };
    // Each new camera starts the wait again: turns at 0, 300 and 600 ms lead to one run, at 1100
    // ms. Clearing the timer doesn't stop a run that has already begun.
    const timer = setTimeout(() => void keep(), REST);
    return () => clearTimeout(timer);
  }, [board, id, model, camera]);
}

function ModelBody({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const canvas = useCanvas();
  const view = useLiveView(model3dOf(node), {
    zoom: useRestingZoom(),
    onTurn: (pose) => turnModel(canvas.board, node.id, pose),
  });
  useViews(canvas, node, view);
  // The canvas is there from the start, beneath the face for loading or problems, so that
  // canvasRef has its element before the model arrives.
  const { canvasRef, model, problem } = view;
  return (
    <div className="relative size-full" data-canvas-no-zoom>
      <canvas
        ref={canvasRef}
        role="img"
        aria-label={node.title}
        className="block size-full cursor-grab active:cursor-grabbing"
      />
      {!model && (
        <div className="absolute inset-0">
          {problem ? (
            <Face icon={CircleAlert}>{problem}</Face>
          ) : (
            <Face>
              <Spinner />
              {t("canvas.model3d.loading")}
            </Face>
          )}
        </div>
      )}
    </div>
  );
}

export function Model3dBody({ ctx: { node } }: { ctx: NodeContext }) {
  const { t } = useTranslation();
  const { content, storageKey, assetRef } = model3dOf(node);
  // Asked before the content, so an empty node shows this notice too instead of the upload button.
  if (!hasWebgl()) return <Face icon={CircleAlert}>{t("canvas.model3d.webglUnavailable")}</Face>;
  // Any one of the three is enough to count as having a model.
  return content || storageKey || assetRef ? <ModelBody node={node} /> : <EmptyModelBody nodeId={node.id} />;
}
