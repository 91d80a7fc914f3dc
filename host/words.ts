/*
 * Holds the texts of the host's own questions in Chinese and English and picks one set by the
 * stored settings. The caller takes the folder texts as they stand, or calls close with a number
 * to get texts that name it.
 */
import type { FolderWords } from "./shell/types.ts";

export interface CloseWords {
  title: string;
  message: string;
  cancel: string;
  quit: string;
}
interface HostWords {
  close(count: number): CloseWords;
  folder: FolderWords;
}

const CHINESE: HostWords = {
  close: (count) => ({
    title: "生成任务仍在进行",
    message: `当前有 ${count} 个生成任务仍在进行。退出会停止本地任务跟踪，远端任务可能继续运行；重新打开 lumavane 后会自动恢复查询。由页面直接等待的图片和声音会丢失，可能已经计费。`,
    cancel: "取消",
    quit: "仍然退出",
  }),
  folder: { title: "选择文件夹", cancel: "取消", choose: "选择此文件夹" },
};
const ENGLISH: HostWords = {
  close: (count) => ({
    title: "Still generating",
    message: `${count} generation${count === 1 ? " is" : "s are"} still running. After you quit, the services may go on, and lumavane asks for the results when it opens again. Images and audio that the page itself waits for are lost, and may have been charged.`,
    cancel: "Cancel",
    quit: "Quit anyway",
  }),
  folder: { title: "Choose a folder", cancel: "Cancel", choose: "Choose this folder" },
};

/** What the host itself asks, in the language that the user has chosen: the page's settings hold each text with its number. */
export function wordsFor(settings = "{}"): HostWords {
  try {
    // Only the exact text "en-US" gives English; a missing entry or any other locale gives
    // Chinese.
    return JSON.parse(settings)["lumavane:locale"]?.text === "en-US" ? ENGLISH : CHINESE;
  } catch {
    // Text that is no JSON lands here, and so does "null", because reading a key of null throws.
    return CHINESE;
  }
}
