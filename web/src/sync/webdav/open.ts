import type { WebdavConfig } from "../../types/ai-config.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import { createWebdavClient, type WebdavClient } from "./client.ts";
import { hostLines } from "./host-lines.ts";
import { pageLines } from "./page-lines.ts";

/** The user's folder on his server, for one sync or one test. */
export const openWebdav = (config: WebdavConfig): WebdavClient =>
  createWebdavClient(config, window.lumavane ? hostLines(window.lumavane) : pageLines(), translate);
