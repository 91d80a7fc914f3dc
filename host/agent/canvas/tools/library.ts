/*
 * Two tools give the agent the user's asset library: one lists it by kind, keyword and page, the
 * other adds an item. Both hand their arguments to `library` and turn a thrown failure into a
 * sentence, so the agent reads why it failed instead of the call breaking off.
 */
import { messageOf } from "../../../channels.ts";
import type { AgentAssetKind, NewLibraryAsset } from "../library.ts";
import { type CanvasTools, defineTool, fields, listOf, number, oneOf, text } from "./tool.ts";

/**
 * `satisfies` checks the entries against the library's kinds yet keeps the literal types. "all" is
 * added for the list filter alone, as a new asset needs one definite kind.
 */
const KINDS = ["text", "image", "video"] as const satisfies readonly AgentAssetKind[];

export const createLibraryTools = ({ library }: CanvasTools) => ({
  list: defineTool<{ kind?: AgentAssetKind | "all"; keyword?: string; page?: number; pageSize?: number }>({
    name: "assets_list",
    label: "列出素材",
    description:
      "列出用户「我的素材」，支持 kind（text/image/video）过滤、keyword 搜索和 page/pageSize 分页。仅返回元信息（不返回图片/视频原始数据）。",
    promptSnippet: "列出「我的素材」（本地素材库）中的资产（支持 kind/keyword/分页）。",
    parameters: fields({
      kind: oneOf(["all", ...KINDS]),
      keyword: text(),
      page: number(undefined, { default: 1, minimum: 1 }),
      pageSize: number(undefined, { default: 20, maximum: 100 }),
    }),
    // The page is pulled out because the answer repeats it; the other filters go on untouched.
    async run({ page = 1, ...filter }) {
      try {
        const { assets, total } = await library.list({ ...filter, page });
        return JSON.stringify({ assets, total, page });
      } catch (failure) {
        return `列出素材失败：${messageOf(failure)}`;
      }
    },
  }),

  add: defineTool<NewLibraryAsset>({
    name: "assets_add",
    label: "添加素材",
    description:
      "向「我的素材」新增素材（桌面端持久化到本地素材库目录）。kind=text 时用 content 传文本内容；kind=image 时用 imageUrl 传本地文件绝对路径、http(s) 地址或 dataURL；kind=video 时用 videoUrl，规则相同。可附带 title、tags、source、note。",
    promptSnippet: "向「我的素材」新增 text/image/video 素材。",
    parameters: fields(
      {
        kind: oneOf(KINDS),
        title: text(),
        content: text("kind=text 时必填"),
        imageUrl: text("kind=image 时必填"),
        videoUrl: text("kind=video 时必填"),
        tags: listOf(text()),
        source: text(),
        note: text(),
      },
      ["kind", "title"],
    ),
    changes: true,
    async run(asset, signal) {
      try {
        const { assetId, kind } = await library.add(asset, signal);
        // The kind that comes back can differ from the one asked for. With "other" the asset has
        // been added all the same, so the answer keeps its id and appends the warning.
        const unseen =
          kind === "other" ? `。无法识别它的类型，「我的素材」不显示它；请确认那是 ${asset.kind} 文件本身` : "";
        return `已添加素材 ${asset.title}（id: ${assetId}）${unseen}`;
      } catch (failure) {
        return `添加素材失败：${messageOf(failure)}`;
      }
    },
  }),
});
