import { text } from "../../lib/fields.ts";
import { formatProjectFileUrl } from "../../project/model/project-file-url.ts";
import type { NodeMetadata } from "../../types/canvas.ts";
import type { AssetRef, ProjectFileAssetRef } from "../../types/media.ts";
import type { ScriptSourceRole } from "../../types/remote-task.ts";

/** What is known of a medium at the place that names it. */
export interface OldMediumPlace {
  mimeType?: string;
  name?: string;
  shotId?: string;
  role?: ScriptSourceRole;
}
/** Answers where a medium lies now; nothing leaves its place as it is. */
export type Move = (storageKey: string, place: OldMediumPlace) => ProjectFileAssetRef | undefined;

const KEY = /^(?:image|video|audio|file|glb):/;

interface Holder {
  storageKey?: unknown;
  assetRef?: unknown;
  mimeType?: unknown;
  name?: unknown;
}

/** A record that names a medium by its key in the page's database, as it reads when the medium lies in a file. */
export function withMovedFile<H extends object>(holder: H, move: Move, place: OldMediumPlace = {}): H {
  const { storageKey, assetRef, mimeType, name }: Holder = holder;
  if (typeof storageKey !== "string" || !KEY.test(storageKey)) return holder;
  if ((assetRef as AssetRef | undefined)?.backend === "project-file") return holder;
  const moved = move(storageKey, { mimeType: text(mimeType), name: text(name), ...place });
  if (!moved) return holder;
  const { storageKey: _, ...rest }: Holder = holder;
  return { ...rest, assetRef: moved } as H;
}

/** The same list when nothing in it changed. */
function mapChanged<T>(list: T[], change: (item: T) => T): T[] {
  const changed = list.map(change);
  return changed.some((item, index) => item !== list[index]) ? changed : list;
}

type Script = NonNullable<NodeMetadata["script"]>;
type Shot = Script["output"]["shots"][number];

function withMovedSound(shot: Shot, field: "dialogueAudio" | "sfxAudio", move: Move): Shot {
  const sound = shot[field];
  if (!sound) return shot;
  const moved = withMovedFile(sound, move, { shotId: shot.shotId, role: field === "sfxAudio" ? "sfx" : "dialogue" });
  return moved === sound ? shot : { ...shot, [field]: moved };
}

function withMovedSounds(script: Script, move: Move): Script {
  const before: unknown = script.output?.shots;
  if (!Array.isArray(before)) return script;
  const shots = mapChanged(before as Shot[], (shot) =>
    withMovedSound(withMovedSound(shot, "dialogueAudio", move), "sfxAudio", move),
  );
  return shots === before ? script : { ...script, output: { ...script.output, shots } };
}

/**
 * A node's metadata with its media where `move` says; the same record when nothing moved. Walked with a function that
 * moves nothing, it tells what there is. The views of a 3D model stay in the page's database: they can be drawn anew.
 */
export function withMovedMedia(metadata: NodeMetadata, move: Move): NodeMetadata {
  const changes: NodeMetadata = {};
  const put = (field: keyof NodeMetadata, value: unknown) => {
    if (value !== metadata[field]) changes[field] = value;
  };
  const own = withMovedFile(metadata, move, { name: undefined });
  const { images, model3d, script, references } = metadata;
  if (Array.isArray(images))
    put(
      "images",
      mapChanged(images, (item) => withMovedFile(item, move, { name: undefined })),
    );
  if (model3d && typeof model3d === "object") put("model3d", withMovedFile(model3d, move));
  if (script && typeof script === "object") put("script", withMovedSounds(script, move));
  if (Array.isArray(references)) {
    put(
      "references",
      mapChanged(references, (text) => {
        const moved = typeof text === "string" && KEY.test(text) ? move(text, {}) : undefined;
        return moved ? formatProjectFileUrl(moved) : text;
      }),
    );
  }
  return own === metadata && Object.keys(changes).length === 0 ? metadata : { ...own, ...changes };
}
