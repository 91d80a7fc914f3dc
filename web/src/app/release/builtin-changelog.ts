import type { ChangelogRelease } from "./changelog.ts";

const RELEASES: ChangelogRelease[] = [
  {
    version: "Unreleased",
    date: "",
    items: [
      { type: "新增", content: "在无限画布上生成图片、视频、语音、音乐和文本。" },
      { type: "新增", content: "按项目整理画布，随时从侧栏回到任意一张。" },
      { type: "新增", content: "支持深色和浅色主题，界面可切换为简体中文或英文。" },
    ],
  },
];

/** The releases that the page knows without asking anyone, newest first. */
export const getBuiltinChangelog = (): ChangelogRelease[] => RELEASES;
