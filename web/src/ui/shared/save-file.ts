import { notify } from "../controls/notify.tsx";
import { translate } from "../i18n/runtime.ts";
import { HAS_DESKTOP_BRIDGE } from "./bridge.ts";

/** Gives a file to the user's downloads. */
export function saveFile(file: Blob, name: string): void {
  const address = URL.createObjectURL(file);
  const link = document.createElement("a");
  link.href = address;
  link.download = name;
  link.click();
  // The download reads the address after the click has returned.
  setTimeout(() => URL.revokeObjectURL(address), 60_000);
  // A browser shows its downloads by itself, the program's window doesn't.
  if (HAS_DESKTOP_BRIDGE) notify("success", translate("common.downloaded"), { key: "download" });
}
