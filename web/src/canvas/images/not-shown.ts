import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";

/** Some systems know no type for the formats of telephones, scanners and design programs. */
const OTHER_FORMATS = /\.(?:hei[cf]|tiff?|psd)$/i;
/** A picture for its user, whether the page can show it or not. */
export const isPicture = ({ type, name }: File): boolean => type.startsWith("image/") || OTHER_FORMATS.test(name);

const NAMED = 3;

/** Tells which pictures can't be used, all of them in one sentence. */
export function tellNotShown(names: readonly string[]): void {
  if (names.length === 0) return;
  const list = names.slice(0, NAMED).join(translate("imageReferences.separator"));
  const name = names.length > NAMED ? `${list} …` : list;
  notify("warning", translate("common.imageNotShown", { name }));
}
