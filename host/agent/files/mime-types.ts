/*
 * Works out a MIME type from the kind of a file and, where one kind covers several formats, from
 * the extension of its name.
 */
import type { AgentAttachmentKind } from "#lib/desktop/agent.ts";

const OFFICE = "application/vnd.openxmlformats-officedocument";

/** The type of a file that was found in a folder, where nobody tells one. */
export function mimeTypeOf(kind: AgentAttachmentKind, name: string): string {
  // A name without a dot counts whole as its extension.
  const extension = name.toLowerCase().split(".").at(-1) ?? "";
  switch (kind) {
    case "image":
      // `sea.JPG` gives `image/jpeg`, `sea.PNG` gives `image/png`.
      return `image/${extension === "jpg" ? "jpeg" : extension}`;
    case "video":
    case "audio":
      return `${kind}/${extension}`;
    case "pdf":
      return "application/pdf";
    case "presentation":
      return extension === "ppt" ? "application/vnd.ms-powerpoint" : `${OFFICE}.presentationml.presentation`;
    case "spreadsheet":
      return extension === "xls" ? "application/vnd.ms-excel" : `${OFFICE}.spreadsheetml.sheet`;
    case "glb":
      return extension === "gltf" ? "model/gltf+json" : "model/gltf-binary";
    case "text":
      return "text/plain";
  }
}
