/*
 * Draws a node that holds a file, either as a PDF in a frame or as a card with its title and type.
 * FileBody picks the way by the stored type. For a PDF, useDocument reads the bytes, lets
 * lookAtPdf judge them and hands DocumentBody a state with an address; for other files,
 * useIsFileMissing only asks whether the file is there. Both ways use FileCard when the file
 * itself can't be shown.
 */
import { FileText, Lock, TriangleAlert } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { nodeMediaBlob } from "../../../generation/library/library-assets.ts";
import { onCanvasAssetChanged, statSyncedProjectAsset } from "../../../project/media/project-assets.ts";
import { onFileChanged } from "../../../project/media/use-asset-url.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { AssetRef } from "../../../types/media.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import type { Medium } from "./canvas-image.tsx";
import { Face, NodeButton, Spinner } from "./face.tsx";
import { lookAtPdf, type PdfState } from "./pdf.ts";

const PDF = "application/pdf";

/**
 * The address is filled for a sound or locked document alone; in the other states it is empty.
 */
interface OpenedDocument {
  state: PdfState | "loading" | "missing";
  url: string;
}
const LOADING: OpenedDocument = { state: "loading", url: "" };

/**
 * An address of the document's own bytes that opens as a document and as nothing else: a page that only calls
 * itself a PDF must never run inside this one.
 */
function useDocument({ assetRef, storageKey, content }: Medium): OpenedDocument {
  const [opened, setOpened] = useState(LOADING);
  // The number itself means nothing. A file that changes on disk keeps its reference, so counting
  // up is what makes the effect below run again.
  const [changes, setChanges] = useState(0);
  useEffect(() => assetRef && onFileChanged(assetRef, () => setChanges((count) => count + 1)), [assetRef]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a file that changed on disk is read again.
  useEffect(() => {
    let url = "";
    // Cleared by the cleanup, so that a slow read of an earlier document can't replace the state
    // of a later one.
    let isCurrent = true;
    setOpened(LOADING);
    const read = async (): Promise<OpenedDocument> => {
      const bytes = await nodeMediaBlob({ assetRef, storageKey, content });
      if (!bytes) return { state: "missing", url };
      const state = await lookAtPdf(bytes);
      // Checked again after the awaits: an address made once the cleanup has run would never be
      // revoked, and would hold the bytes in memory.
      if (isCurrent && state !== "spoilt") url = URL.createObjectURL(new Blob([bytes], { type: PDF }));
      return { state, url };
    };
    // The catch stands before the state is set, so a read that throws ends as missing instead of
    // loading for good.
    void read()
      .catch((): OpenedDocument => ({ state: "missing", url }))
      .then((found) => isCurrent && setOpened(found));
    return () => {
      isCurrent = false;
      if (url) URL.revokeObjectURL(url);
    };
  }, [assetRef, storageKey, content, changes]);
  return opened;
}

function DocumentBody({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const { state, url } = useDocument(node.metadata);
  // Holds the address that the user agreed to open, not a yes or no. When the file is read anew
  // its address differs, and a locked one waits for a press again.
  const [wanted, setWanted] = useState("");
  if (state === "missing") return <Face icon={TriangleAlert}>{t("canvas.fileNode.unavailable")}</Face>;
  if (state === "loading") {
    return (
      <Face>
        <Spinner />
        {t("canvas.fileNode.loading")}
      </Face>
    );
  }
  if (state === "spoilt") return <FileCard node={node} />;
  if (state === "locked" && wanted !== url) {
    return (
      <FileCard node={node}>
        <NodeButton icon={Lock} onClick={() => setWanted(url)}>
          {t("assets.preview")}
        </NodeButton>
      </FileCard>
    );
  }
  return (
    <div className="flex size-full flex-col">
      {/* The document keeps the presses on it, so this is where its node can be held. */}
      <p className="flex h-8 shrink-0 items-center gap-1.5 px-3 text-(--node-label) text-xs">
        <FileText className="size-3.5 shrink-0" aria-hidden />
        <span className="truncate">{node.title}</span>
      </p>
      <iframe src={url} title={node.title} className="node-document min-h-0 w-full flex-1 border-0 bg-white" />
    </div>
  );
}

const FileCard = ({ node, children }: { node: CanvasNode; children?: ReactNode }) => (
  <Face>
    <FileText className="size-10 shrink-0" strokeWidth={1.25} aria-hidden />
    <p className="w-full truncate font-medium text-(--node-text) text-sm">{node.title}</p>
    <p className="w-full truncate">{node.metadata.mimeType || "application/octet-stream"}</p>
    {children}
  </Face>
);

/** Whether a project's file is gone. The bytes stay unread: other files can be of any size. */
function useIsFileMissing(ref: AssetRef | undefined): boolean {
  const [isMissing, setMissing] = useState(false);
  useEffect(() => {
    // Without a project file there is nothing to look up, and the answer for an earlier reference
    // is taken back.
    if (ref?.backend !== "project-file") return setMissing(false);
    let isCurrent = true;
    const look = async () => {
      const record = await statSyncedProjectAsset(ref);
      if (isCurrent) setMissing(record === null);
    };
    void look();
    // News of a missing file is believed at once; any other news asks again, so a file that comes
    // back loses the notice.
    const off = onCanvasAssetChanged(ref.projectId, ref.assetId, ({ type }) =>
      type === "missing" ? setMissing(true) : void look(),
    );
    return () => {
      isCurrent = false;
      off();
    };
  }, [ref]);
  return isMissing;
}

function OtherBody({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const isMissing = useIsFileMissing(node.metadata.assetRef);
  if (isMissing) return <Face icon={TriangleAlert}>{t("canvas.fileNode.unavailable")}</Face>;
  return <FileCard node={node} />;
}

/**
 * A node typed as a PDF but without a reference, key or content has nothing to read, so it gets
 * the plain card.
 */
export function FileBody({ node }: { node: CanvasNode }) {
  const { mimeType, assetRef, storageKey, content } = node.metadata;
  const isDocument = mimeType === PDF && (assetRef || storageKey || content);
  return isDocument ? <DocumentBody node={node} /> : <OtherBody node={node} />;
}
