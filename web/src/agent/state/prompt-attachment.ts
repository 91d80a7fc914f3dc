import { isPicture } from "../../canvas/images/not-shown.ts";
import { attachmentKindOf } from "../../lib/agent/attachment-kinds.ts";
import { composed } from "../../lib/composed.ts";
import { randomId } from "../../lib/ids.ts";
import type { PromptAttachment } from "./panel-store.ts";

/** A file that the user adds to a prompt; nothing when the agent has no use for it. */
export function toPromptAttachment(file: File): PromptAttachment | undefined {
  const kind = attachmentKindOf(file.name, file.type) ?? (isPicture(file) ? "image" : undefined);
  return (
    kind && { id: randomId(), name: composed(file.name), kind, mimeType: file.type || "application/octet-stream", file }
  );
}
