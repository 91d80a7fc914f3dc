/*
 * Lets an agent add to the user's library and search it. A text is stored as Markdown; a picture
 * or film is given by its address, which is imported from disk, decoded from a data address or
 * downloaded. Whichever way it comes, its type is settled and compared with the wanted kind before
 * the store is written to, so a refused file leaves no record. Listing first drops the kinds an
 * agent can't add, then filters by keyword and cuts out one page.
 */
import { classifyProjectAsset, extForMimeType } from "#lib/assets/names.ts";
import type { LibraryAssetRecord, ProjectAssetKind } from "#lib/assets/records.ts";
import { searchable } from "#lib/composed.ts";
import { importableFile } from "../../assets/files.ts";
import type { LibraryAssetStore } from "../../assets/library-store.ts";
import { withoutSilenceLimit } from "../../network.ts";
import { fetchFollowing, isWebAddress } from "../../redirects.ts";
import { refuseOwnData } from "../files/own-data.ts";
import { typeOf, typeOfFile } from "./media-type.ts";

const DOWNLOAD_TIMEOUT_MS = 600_000;
const MAX_MEDIA_BYTES = 500 * 2 ** 20;
const MAX_TEXT_BYTES = 2 ** 20;
/** A node shows its file at an address that only the page can open. */
const FILES_OF_NODES = "画布节点的文件请传绝对路径：工作区目录 + 节点 assetRef 的 relativePath";
const TOO_LARGE = "素材超过 500MB 大小上限";

export interface Page {
  keyword?: string | undefined;
  page?: number | undefined;
  pageSize?: number | undefined;
}
/** One page of what matches, and how much matches. */
export function pageOf<Item>(
  items: readonly Item[],
  textOf: (item: Item) => string,
  { keyword = "", page = 1, pageSize }: Page,
): { items: Item[]; total: number } {
  // An empty keyword matches everything, as each string includes the empty one.
  const wanted = searchable(keyword.trim());
  const found = items.filter((item) => searchable(textOf(item)).includes(wanted));
  // Missing or 0 gives 20, a negative size gives 1, and 500 is cut to 100.
  const size = Math.min(100, Math.max(1, pageSize || 20));
  // Pages count from 1: page 3 of size 20 starts at item 40. A page past the end is empty, but its
  // total stays right.
  const start = (Math.max(1, page) - 1) * size;
  return { items: found.slice(start, start + size), total: found.length };
}

export type AgentAssetKind = "text" | "image" | "video";
export interface NewLibraryAsset {
  kind: AgentAssetKind;
  title: string;
  content?: string;
  imageUrl?: string;
  videoUrl?: string;
  tags?: string[];
  source?: string;
  note?: string;
}

/** The user's library as the agent sees it: texts, pictures and films. */
export function createAgentLibrary(store: LibraryAssetStore, send: typeof fetch, ownData: string) {
  async function add(asset: NewLibraryAsset, signal?: AbortSignal): Promise<LibraryAssetRecord> {
    const { kind, title, content = "", tags, source, note } = asset;
    // An empty source becomes "Agent" too. Tags and note are left out when not given, while an
    // empty list of tags is passed on.
    const described = { title, source: source || "Agent", ...(tags && { tags }), ...(note && { note }) };
    if (kind === "text") {
      if (!content.trim()) throw new Error("content 为空");
      const bytes = new TextEncoder().encode(content);
      // The limit is on encoded bytes, not characters: a Chinese character mostly takes three.
      if (bytes.length > MAX_TEXT_BYTES) throw new Error("文本素材超过 1MB 上限");
      const added = await store.write({
        ...described,
        name: `${title || "note"}.md`,
        mimeType: "text/markdown",
        bytes,
      });
      return added.record;
    }
    const field = kind === "image" ? "imageUrl" : "videoUrl";
    const address = asset[field];
    if (!address) throw new Error(`${field} 为空`);
    if (isLocalPath(address)) {
      // Must come before the file is opened to find its type, so that own data isn't read at all.
      await refuseOwnData(address, ownData);
      const mimeType = await typeOfFile(await importableFile(address));
      // Has to come before importPath, which would already have put the file into the library.
      refuseOtherKind(kind, address, mimeType);
      return (await store.importPath({ ...described, sourcePath: address, mimeType })).record;
    }
    const medium = /^data:/.test(address) ? readDataAddress(address) : await download(send, address, signal);
    const { bytes, extension } = medium;
    const mimeType = typeOf(bytes, medium.mimeType);
    // The ending from the address goes before the one derived from the type; a data address has
    // none to offer.
    const name = `${title || "asset"}.${extension || extForMimeType(mimeType)}`;
    refuseOtherKind(kind, name, mimeType);
    const added = await store.write({ ...described, name, mimeType: mimeType || "application/octet-stream", bytes });
    return added.record;
  }

  return {
    add,
    async list({ kind = "all", ...page }: Page & { kind?: AgentAssetKind | "all" | undefined }) {
      const { assets } = await store.list();
      // Filtered before paging, so that hidden kinds neither shorten a page nor count in the
      // total.
      const shown = assets.filter((asset) => isShown(asset) && (kind === "all" || asset.kind === kind));
      const { items, total } = pageOf(shown, searchText, page);
      return { assets: items.map(summaryOf), total };
    },
  };
}
export type AgentLibrary = ReturnType<typeof createAgentLibrary>;

const isShown = ({ kind }: LibraryAssetRecord) => kind === "text" || kind === "image" || kind === "video";
/**
 * The fields are joined by spaces, so a keyword of two words can match across them: title "Sea"
 * with note "view" is found by "sea view".
 */
const searchText = ({ title, note, source, tags }: LibraryAssetRecord) =>
  [title, note, source, ...tags].filter(Boolean).join(" ");
const summaryOf = ({ assetId, kind, title, tags, source, note, createdAt, updatedAt }: LibraryAssetRecord) => ({
  id: assetId,
  kind,
  title,
  tags,
  ...(source && { source }),
  ...(note && { note }),
  createdAt,
  updatedAt,
});

/** A path of this machine; a single letter before the colon is a drive. */
const isLocalPath = (address: string) => /^(\/|[a-z]:[\\/])/i.test(address);

/**
 * Kinds without advice here, such as audio, get the general sentence about what the library keeps.
 */
const WHAT_TO_DO: Partial<Record<ProjectAssetKind, string>> = {
  image: "请改用 kind=image，把地址传给 imageUrl",
  video: "请改用 kind=video，把地址传给 videoUrl",
  text: "请改传图片或视频文件本身的地址，不要传网页；要保存文字，用 kind=text 和 content",
};

/** What is of an unknown kind may be what is wanted. */
function refuseOtherKind(wanted: "image" | "video", name: string, mimeType: string): void {
  // Types such as application/problem+json count as text whatever the name says, so an error reply
  // isn't saved as a.jpg. image/svg+xml isn't caught, because the pattern wants application/ in
  // front. It also wants the type to end there, so parameters must be gone by now.
  const kind = /^application\/.*(json|xml)$/i.test(mimeType) ? "text" : classifyProjectAsset(name, mimeType);
  if (kind === wanted || kind === "other") return;
  const advice = WHAT_TO_DO[kind] ?? "素材库只保存 text、image 和 video";
  throw new Error(`内容是 ${kind}，不是 ${wanted}，未保存。${advice}`);
}

interface Medium {
  bytes: Uint8Array;
  mimeType: string;
  extension?: string;
}

function readDataAddress(address: string): Medium {
  // Nothing but ;base64 may follow the type, so an address with a charset doesn't match and leaves
  // whole undefined. The s flag lets the data contain line breaks.
  const [whole, mimeType = "", base64, data = ""] = /^data:([^;,]*)(;base64)?,(.*)$/s.exec(address) ?? [];
  try {
    // This text is never seen: the catch below gives the same message for it as for a broken
    // percent sequence.
    if (!whole) throw new Error("unreadable");
    const bytes = base64 ? Buffer.from(data, "base64") : new TextEncoder().encode(decodeURIComponent(data));
    return { bytes, mimeType };
  } catch {
    throw new Error("无法解析 dataURL");
  }
}

async function download(send: typeof fetch, address: string, signal?: AbortSignal): Promise<Medium> {
  const url = URL.parse(address);
  if (!isWebAddress(url)) throw new Error(`下载失败：只支持 http(s) 地址。${FILES_OF_NODES}`);
  // Whichever comes first ends the download: ten minutes in total or the caller's own signal.
  const ends = [AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS), ...(signal ? [signal] : [])];
  const ended = AbortSignal.any(ends);
  const response = await fetchFollowing(withoutSilenceLimit(send), url, {
    method: "GET",
    headers: new Headers(),
    signal: ended,
  });
  const bytes = await readBody(response);
  const [mimeType = ""] = (response.headers.get("content-type") ?? "").split(";");
  // Up to five letters or digits after the last dot: "/photo.JPEG" gives "jpeg", "/photo" gives
  // nothing and leaves the ending to the type.
  const [, extension] = /\.([a-z0-9]{1,5})$/i.exec(url.pathname) ?? [];
  return { bytes, mimeType, ...(extension && { extension: extension.toLowerCase() }) };
}

/** Ends at the limit: the rest would fill the memory. */
async function readBody(response: Response): Promise<Uint8Array> {
  // Cancels the unread body so that it doesn't keep arriving. A failure to cancel is swallowed, or
  // it would replace the real reason.
  const refuse = async (text: string): Promise<never> => {
    await response.body?.cancel().catch(() => {});
    throw new Error(text);
  };
  if (!response.ok) return refuse(`下载失败：HTTP ${response.status}`);
  // A missing header counts as 0 and an unreadable one as NaN, and neither is over the limit. That
  // is why the bytes are counted below as well.
  if (Number(response.headers.get("content-length")) > MAX_MEDIA_BYTES) return refuse(TOO_LARGE);
  const parts: Uint8Array[] = [];
  let length = 0;
  for await (const part of response.body ?? []) {
    length += part.length;
    // Throwing out of a for await loop cancels the stream by itself, so refuse isn't needed here.
    // The check comes before the part is kept.
    if (length > MAX_MEDIA_BYTES) throw new Error(TOO_LARGE);
    parts.push(part);
  }
  return Buffer.concat(parts, length);
}
