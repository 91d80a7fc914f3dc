/*
 * Shows the attachments of a message as a strip, with images as small pictures and everything else
 * as labelled chips. A picture hands its resolved address up to the strip, which shows it large in
 * a single dialog shared by all pictures. While an image has no address it is drawn as a chip too,
 * so its name and kind remain readable.
 */
import {
  AudioLines,
  Box,
  File as FileIcon,
  FileText,
  Image as ImageIcon,
  type LucideIcon,
  Presentation,
  Sheet,
  Video,
} from "lucide-react";
import { useState } from "react";
import { useAssetUrl } from "../../project/media/use-asset-url.ts";
import { Dialog, DialogContent, DialogTitle } from "../../ui/controls/dialog.tsx";
import { FOCUS_RING } from "../../ui/controls/focus.ts";
import { useTranslation } from "../../ui/i18n/runtime.ts";
import type { TranscriptAttachment } from "../transcript/types.ts";

/**
 * Typed by kind, so a new kind of attachment doesn't compile until it has an icon here.
 */
const ICONS: Record<TranscriptAttachment["kind"], LucideIcon> = {
  image: ImageIcon,
  video: Video,
  audio: AudioLines,
  pdf: FileText,
  text: FileText,
  presentation: Presentation,
  spreadsheet: Sheet,
  glb: Box,
  file: FileIcon,
};
const MB = 1024 ** 2;
/**
 * Kilobytes are rounded up, so a single byte reads "1KB". The comparison is strict: exactly 1024
 * ** 2 bytes read "1024KB", while 1,572,864 bytes read "1.5MB".
 */
export const formatAttachmentSize = (bytes: number): string =>
  bytes > MB ? `${(bytes / MB).toFixed(1)}MB` : `${Math.ceil(bytes / 1024)}KB`;

export function AttachmentStrip({ attachments }: { attachments: readonly TranscriptAttachment[] }) {
  const { t } = useTranslation();
  // The address of the picture in the dialog; empty means closed, so one value holds both whether
  // it is open and what it shows.
  const [shown, setShown] = useState("");
  // Comes after the hooks, which must run in the same order on every render even if the list
  // becomes empty.
  if (attachments.length === 0) return null;
  const title = t("agent.message.attachmentPreview");
  return (
    <div className="flex max-w-full flex-wrap justify-end gap-1.5">
      {attachments.map((attachment) =>
        attachment.kind === "image" ? (
          <Thumb key={attachment.id} attachment={attachment} onOpen={setShown} />
        ) : (
          <Chip key={attachment.id} {...attachment} />
        ),
      )}
      <Dialog open={shown !== ""} onOpenChange={() => setShown("")}>
        <DialogContent
          className="w-fit max-w-[calc(100%-2rem)] sm:max-w-[calc(100%-2rem)]"
          aria-describedby={undefined}
        >
          <DialogTitle className="sr-only">{title}</DialogTitle>
          <img
            src={shown}
            alt={title}
            className="max-h-[calc(100vh-5rem)] min-h-0 max-w-full rounded-lg object-contain"
          />
        </DialogContent>
      </Dialog>
    </div>
  );
}

/**
 * A component of its own because each picture needs its own hook call for its address, which can't
 * be made inside the strip's map.
 */
function Thumb({ attachment, onOpen }: { attachment: TranscriptAttachment; onOpen: (url: string) => void }) {
  const { t } = useTranslation();
  const { url } = useAssetUrl(attachment.assetRef);
  // Covers the time before an address is there as well as the case that none comes; the picture
  // takes the chip's place once there is one.
  if (!url) return <Chip {...attachment} />;
  return (
    <button
      type="button"
      title={t("agent.message.viewLarge")}
      onClick={() => onOpen(url)}
      className={`size-10 cursor-zoom-in overflow-hidden rounded-lg border border-border ${FOCUS_RING}`}
    >
      <img src={url} alt={attachment.name} draggable={false} className="size-full object-cover" />
    </button>
  );
}

/**
 * A size of 0 or less is left out rather than shown as "0KB". The full name is in the tooltip, as
 * long ones are cut off.
 */
function Chip({ name, kind, size }: TranscriptAttachment) {
  const { t } = useTranslation();
  // The fallback is for kinds that the type doesn't list but that may still turn up in data at run
  // time.
  const Icon = ICONS[kind] ?? FileIcon;
  // The label completes a translation key, so each result needs an entry there. An image gets here
  // only without an address and is then called a file; "glb" goes by "model3d", and other kinds
  // use their own name.
  const label = kind === "glb" ? "model3d" : kind === "image" ? "file" : kind;
  return (
    <span
      title={name}
      className="flex h-10 min-w-0 max-w-60 items-center gap-2 rounded-lg border border-border bg-card px-2.5 text-left"
    >
      <Icon className="size-4 shrink-0 text-muted-foreground" aria-hidden />
      <span className="min-w-0">
        <span className="block truncate text-xs leading-4">{name}</span>
        <span className="block truncate text-[11px] text-muted-foreground leading-4">
          {t(`agent.message.attachmentKind.${label}`)}
          {size > 0 && ` · ${formatAttachmentSize(size)}`}
        </span>
      </span>
    </span>
  );
}
