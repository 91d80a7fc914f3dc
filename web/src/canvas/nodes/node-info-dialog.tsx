/*
 * Shows the details of one node in a dialog, either as labelled rows or as formatted JSON. The
 * dialog holds only the choice between the two; the node and the closing callback come from its
 * caller. The rows are built from the node after it has passed through knownNode, while the JSON
 * is made from the node as received, so the two views can differ. Image data is shortened in the
 * JSON, and the rows give its byte size instead.
 */
import { type ReactNode, useState } from "react";
import { formatBytes, getDataUrlByteSize } from "../../generation/shared/files.ts";
import { remoteTaskErrorText } from "../../generation/tasks/node-task.ts";
import { knownNode } from "../../project/model/node-fields.ts";
import { getNodeTypeDefinition } from "../../project/model/node-registry.ts";
import type { CanvasNode } from "../../types/canvas.ts";
import { Dialog, DialogContent, DialogTitle } from "../../ui/controls/dialog.tsx";
import { DIALOG_WIDTHS } from "../../ui/controls/layers.ts";
import { SegmentedChoice } from "../../ui/controls/segmented-choice.tsx";
import { type MessageKey, useTranslation } from "../../ui/i18n/runtime.ts";
import type { EditorProps } from "../open/features.ts";

/**
 * Types not listed here, such as audio, take their name from the registry in the rows below.
 */
const TYPES: Readonly<Record<string, MessageKey>> = {
  group: "canvas.node.group",
  config: "canvas.configNode.title",
  image: "assets.kinds.image",
  video: "assets.kinds.video",
  text: "assets.kinds.text",
};

/**
 * Line breaks in the value are kept, and a long unbroken string such as an id wraps anywhere
 * instead of widening the dialog.
 */
const InfoRow = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="grid grid-cols-[7rem_1fr] gap-3 border-border border-b py-2 text-sm last:border-0">
    <dt className="text-muted-foreground">{label}</dt>
    <dd className="whitespace-pre-wrap break-words [overflow-wrap:anywhere]">{children}</dd>
  </div>
);

function Info({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const { id, title, type, width, height, position, metadata } = node;
  // These defaults replace only undefined. Empty content fails the data URL test below, so no size
  // row appears.
  const { status = "idle", images = [], prompt, content = "", errorDetails } = metadata;
  // Undefined for an unlisted type; the row then tries the registered title and finally the raw
  // type string.
  const typeKey = TYPES[type];
  // Some rows are conditional: the image count needs at least two images, and the byte size needs
  // a base64 data URL, because the size is worked out from the string itself and a plain link has
  // none to measure. Sizes and positions are rounded for display only, so a width of 320.4 reads
  // 320.
  return (
    <>
      <dl>
        <InfoRow label="ID">{id}</InfoRow>
        <InfoRow label={t("canvas.nodeToolbar.name")}>{title || t("canvas.node.untitled")}</InfoRow>
        <InfoRow label={t("canvas.nodeToolbar.type")}>
          {typeKey ? t(typeKey) : (getNodeTypeDefinition(type)?.title ?? type)}
        </InfoRow>
        <InfoRow label={t("canvas.nodeToolbar.size")}>
          {Math.round(width)} x {Math.round(height)}
        </InfoRow>
        <InfoRow label={t("canvas.nodeToolbar.position")}>
          {Math.round(position.x)}, {Math.round(position.y)}
        </InfoRow>
        <InfoRow label={t("canvas.nodeToolbar.status")}>{status}</InfoRow>
        {type === "image" && images.length > 1 && (
          <InfoRow label={t("canvas.nodeToolbar.imageGroup")}>
            {t("canvas.configNode.images", { count: images.length })}
          </InfoRow>
        )}
        {prompt && <InfoRow label={t("canvas.configNode.prompt")}>{prompt}</InfoRow>}
        {type === "image" && /^data:image\/[^,]*;base64,/.test(content) && (
          <InfoRow label={t("canvas.nodeToolbar.imageSize")}>{formatBytes(getDataUrlByteSize(content))}</InfoRow>
        )}
      </dl>
      {errorDetails && (
        <p className="mt-3 whitespace-pre-wrap break-words rounded-lg border border-danger/40 bg-danger/5 p-3 text-danger text-sm">
          {remoteTaskErrorText(metadata.remoteTask, errorDetails, t)}
        </p>
      )}
    </>
  );
}

/** The node's record as text, without the pictures that it may hold. */
export const nodeJson = (node: CanvasNode): string =>
  JSON.stringify(
    node,
    (key, value) =>
      key === "content" && typeof value === "string" && value.startsWith("data:image/") ? "[base64 image]" : value,
    2,
  );

/**
 * The JSON is built only while its view is selected. Its replacer works at any depth but touches
 * only string values under the key "content" that start with "data:image/"; everything else is
 * printed whole.
 */
export function NodeInfoDialog({ node, onClose }: EditorProps) {
  const { t } = useTranslation();
  const [view, setView] = useState<"info" | "json">("info");
  // The dialog is open for as long as it is mounted. A request to close only calls onClose, so the
  // caller must stop rendering it to make it disappear.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="p-5" style={{ maxWidth: DIALOG_WIDTHS.md }} aria-describedby={undefined}>
        <div className="flex items-center gap-4">
          <DialogTitle className="pr-0">{t("canvas.nodeToolbar.nodeInfo")}</DialogTitle>
          <SegmentedChoice
            label={t("canvas.nodeToolbar.nodeInfo")}
            options={[
              { value: "info", label: t("canvas.nodeToolbar.info") },
              { value: "json", label: "JSON" },
            ]}
            value={view}
            onChange={setView}
          />
        </div>
        <div
          data-canvas-shortcuts-ignore
          className="h-[56vh] min-h-90 select-text overflow-auto overscroll-contain rounded-xl border border-border bg-card px-4 py-2"
        >
          {view === "info" ? (
            <Info node={knownNode(node)} />
          ) : (
            <pre className="py-1 font-mono text-xs leading-relaxed">{nodeJson(node)}</pre>
          )}
        </div>
      </DialogContent>
    </Dialog>
  );
}
