/*
 * Offers a plus button whose menu entry opens the browser's file picker through a hidden input,
 * and hands the chosen files to the owner in one call.
 */
import { Paperclip, Plus } from "lucide-react";
import { useRef } from "react";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../ui/controls/dropdown-menu.tsx";
import { IconButton } from "../../ui/controls/icon-button.tsx";
import { useTranslation } from "../../ui/i18n/runtime.ts";

/**
 * Only a hint to the picker, which users can get around, so the receiver of the files still has to
 * cope with other kinds. Extensions stand beside the types for formats that a system may not know
 * by type.
 */
const ACCEPTED = "image/*,video/*,audio/*,text/*,application/pdf,.ppt,.pptx,.xls,.xlsx,.md,.glb,.gltf";

export function AttachmentButton({ onAddFiles, disabled }: { onAddFiles: (files: File[]) => void; disabled: boolean }) {
  const { t } = useTranslation();
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <DropdownMenu modal={false}>
        <DropdownMenuTrigger asChild>
          <IconButton icon={Plus} size="lg" label={t("agent.composer.addAttachment")} disabled={disabled} />
        </DropdownMenuTrigger>
        <DropdownMenuContent side="top" className="w-64">
          <DropdownMenuItem onSelect={() => input.current?.click()}>
            <Paperclip aria-hidden />
            {t("agent.composer.addAttachment")}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <input
        ref={input}
        type="file"
        multiple
        hidden
        accept={ACCEPTED}
        onChange={({ target }) => {
          // Copied before the input is reset, since the reset empties its list of files.
          const files = [...(target.files ?? [])];
          // The same file can be chosen again.
          target.value = "";
          if (files.length > 0) onAddFiles(files);
        }}
      />
    </>
  );
}
