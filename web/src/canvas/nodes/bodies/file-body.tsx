import { FileText, TriangleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import { nodeMediaBlob } from "../../../generation/library/library-assets.ts";
import { onCanvasAssetChanged, statSyncedProjectAsset } from "../../../project/media/project-assets.ts";
import type { CanvasNode } from "../../../types/canvas.ts";
import type { AssetRef } from "../../../types/media.ts";
import { useTranslation } from "../../../ui/i18n/runtime.ts";
import type { Medium } from "./canvas-image.tsx";
import { Face, Spinner } from "./face.tsx";

const PDF = "application/pdf";

/**
 * An address of the document's own bytes that opens as a document and as nothing else: a page that only calls
 * itself a PDF must never run inside this one.
 */
function useDocumentUrl({ assetRef, storageKey, content }: Medium) {
  const [url, setUrl] = useState<string | null | undefined>();
  useEffect(() => {
    let made = "";
    let isCurrent = true;
    setUrl(undefined);
    const read = async () => {
      const bytes = await nodeMediaBlob({ assetRef, storageKey, content }).catch(() => undefined);
      if (!isCurrent) return;
      if (bytes) made = URL.createObjectURL(new Blob([bytes], { type: PDF }));
      setUrl(made || null);
    };
    void read();
    return () => {
      isCurrent = false;
      if (made) URL.revokeObjectURL(made);
    };
  }, [assetRef, storageKey, content]);
  return url;
}

function DocumentBody({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const url = useDocumentUrl(node.metadata);
  if (url) {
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
  if (url === null) return <Face icon={TriangleAlert}>{t("canvas.fileNode.unavailable")}</Face>;
  return (
    <Face>
      <Spinner />
      {t("canvas.fileNode.loading")}
    </Face>
  );
}

/** Whether a project's file is gone. The bytes stay unread: other files can be of any size. */
function useIsFileMissing(ref: AssetRef | undefined): boolean {
  const [isMissing, setMissing] = useState(false);
  useEffect(() => {
    if (ref?.backend !== "project-file") return setMissing(false);
    let isCurrent = true;
    const look = async () => {
      const record = await statSyncedProjectAsset(ref);
      if (isCurrent) setMissing(record === null);
    };
    void look();
    const off = onCanvasAssetChanged(ref.projectId, ref.assetId, ({ type }) => setMissing(type === "missing"));
    return () => {
      isCurrent = false;
      off();
    };
  }, [ref]);
  return isMissing;
}

export function FileBody({ node }: { node: CanvasNode }) {
  const { t } = useTranslation();
  const { mimeType = "application/octet-stream", assetRef, storageKey, content } = node.metadata;
  const isMissing = useIsFileMissing(assetRef);
  if (mimeType === PDF && (assetRef || storageKey || content)) return <DocumentBody node={node} />;
  if (isMissing) return <Face icon={TriangleAlert}>{t("canvas.fileNode.unavailable")}</Face>;
  return (
    <Face>
      <FileText className="size-10 shrink-0" strokeWidth={1.25} aria-hidden />
      <p className="w-full truncate font-medium text-(--node-text) text-sm">{node.title}</p>
      <p className="w-full truncate">{mimeType}</p>
    </Face>
  );
}
