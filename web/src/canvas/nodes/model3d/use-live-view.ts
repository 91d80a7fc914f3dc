/*
 * Connects a model's record to a live view on a canvas. The record leads to a url, and an effect
 * bound to that url imports the engine, loads the model and starts the view, whose handle is kept
 * in a ref. Later poses and zooms go to the running view through effects of their own instead of
 * loading again, while turns by hand leave through `onTurn`.
 */
import { type RefObject, useEffect, useRef, useState } from "react";
import { messageOf } from "../../../lib/message-of.ts";
import type { Model3dCameraPose } from "../../../lib/model3d-pose.ts";
import type { Model3dRecord } from "../../../project/media/model3d-views.ts";
import { keptRef } from "../../../project/media/project-assets.ts";
import { useAssetUrl } from "../../../project/media/use-asset-url.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import type { LiveView } from "./live-view.ts";

type Engine = typeof import("./live-view.ts");
export type ShownModel = Awaited<ReturnType<Engine["loadModel"]>>;

interface LiveViewOptions {
  /** How large the canvas is shown. */
  zoom?: number;
  onTurn(pose: Model3dCameraPose): void;
}

export interface LiveViewState {
  canvasRef: RefObject<HTMLCanvasElement | null>;
  /** Nothing while it is being loaded. */
  model: ShownModel | undefined;
  drawViews: Engine["drawViews"] | undefined;
  /** Why there is nothing to see. */
  problem: string | undefined;
}

/** Loads a model, and the engine with the first one, and shows it on the canvas of `canvasRef`. */
export function useLiveView(record: Model3dRecord, { zoom = 1, onTurn }: LiveViewOptions): LiveViewState {
  const { t } = useTranslation();
  const canvasRef = useRef<HTMLCanvasElement>(null);
  const view = useRef<LiveView>(undefined);
  const [shown, setShown] = useState<{ model: ShownModel; drawViews: Engine["drawViews"] }>();
  const [failure, setFailure] = useState<string>();
  const file = keptRef(record);
  // A kept file goes before the record's own content, which is handed on only when there is no
  // such file.
  const { url, status } = useAssetUrl(file, file ? "" : record.content);
  const latest = useRef({ camera: record.camera, zoom, onTurn });
  // Written on each render, so that a load that ends late, and each turn after it, use the present
  // pose, zoom and callback without being a reason to load again.
  latest.current = { camera: record.camera, zoom, onTurn };

  useEffect(() => {
    if (!url) return;
    let isOver = false;
    const start = async () => {
      const engine = await import("./live-view.ts");
      const model = await engine.loadModel(url);
      // The url may have changed, or the component gone, while the file was loading. No view holds
      // this model yet, so it is disposed of here.
      if (isOver || !canvasRef.current) return model.dispose();
      const { camera: pose, zoom: scale } = latest.current;
      view.current = engine.showModel(canvasRef.current, model, {
        pose,
        onTurn: (turned) => latest.current.onTurn(turned),
      });
      view.current.zoom(scale);
      setShown({ model, drawViews: engine.drawViews });
    };
    start().catch((error: unknown) => {
      console.error("[model3d]", error);
      // A failure of a load that was given up is logged but not shown, or it would stand over the
      // model of the next url.
      if (!isOver) setFailure(messageOf(error));
    });
    return () => {
      isOver = true;
      view.current?.end();
      view.current = undefined;
      setShown(undefined);
      setFailure(undefined);
    };
  }, [url]);

  // Does nothing until the view is there; a pose that changes before that is picked up from
  // `latest` when the view starts.
  useEffect(() => view.current?.look(record.camera), [record.camera]);
  useEffect(() => view.current?.zoom(zoom), [zoom]);

  const problem = status === "missing" ? t("canvas.fileNode.unavailable") : failure;
  return { canvasRef, model: shown?.model, drawViews: shown?.drawViews, problem };
}
