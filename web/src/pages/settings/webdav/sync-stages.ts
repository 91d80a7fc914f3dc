import type { DomainProgress } from "../../../sync/sync-store.ts";
import { type MessageKey, translate } from "../../../ui/i18n/runtime.ts";

type StageKey = MessageKey & `config.webdav.stages.${string}`;

/** By the names under which a sync tells its stages, with how far a bar is there. Those of media are counted. */
const STAGES: Readonly<Record<string, [label: StageKey, share?: number]>> = {
  等待同步: ["config.webdav.stages.waiting", 0],
  等待本地数据加载: ["config.webdav.stages.localWaiting"],
  读取远端清单: ["config.webdav.stages.remoteManifest", 12],
  读取本地数据: ["config.webdav.stages.localData", 24],
  下载缺失媒体: ["config.webdav.stages.downloadMedia", 36],
  检查缺失媒体: ["config.webdav.stages.checkMissingMedia"],
  下载媒体: ["config.webdav.stages.downloadMediaFile"],
  写入本地合并结果: ["config.webdav.stages.writeMerge", 58],
  上传新增媒体: ["config.webdav.stages.uploadMedia", 66],
  检查本地媒体: ["config.webdav.stages.checkLocalMedia"],
  上传媒体: ["config.webdav.stages.uploadMediaFile"],
  媒体已齐全: ["config.webdav.stages.mediaReady"],
  媒体无需上传: ["config.webdav.stages.mediaSkipped"],
  上传清单: ["config.webdav.stages.uploadManifest", 90],
  完成: ["config.webdav.stages.complete"],
  同步完成: ["config.webdav.stages.syncComplete"],
};
const UNKNOWN_SHARE = 30;

/** Some stages end with a size. */
const SIZED = /^(上传媒体|上传清单) (.+)$/;
const parse = (stage: string) => {
  const [, name = stage, size = ""] = SIZED.exec(stage) ?? [];
  return { known: Object.hasOwn(STAGES, name) ? STAGES[name] : undefined, size };
};

/** Whatever isn't a stage is shown as it is, the text of an error above all. */
export function stageLabel(stage: string): string {
  const { known, size } = parse(stage);
  return known ? translate(known[0], { size }) : stage;
}

/** How far the bar of a domain is, in percent. */
export function shareDone({ stage, current = 0, total, status }: DomainProgress): number {
  if (status === "success") return 100;
  if (total) return Math.min(100, Math.round((current / total) * 100));
  if (status === "exception") return 100;
  return parse(stage).known?.[1] ?? (status === "active" ? UNKNOWN_SHARE : 0);
}
