/*
 * Gathers the Chinese texts of all areas into one tree and derives the type of a dictionary from
 * it. Each area keeps its texts in a module of its own, which is imported here and placed under
 * its own name. The tree holds data only, so the order of the entries has no effect.
 */
import { agent } from "./agent.ts";
import { aiSources } from "./ai-sources.ts";
import { apiErrors } from "./api-errors.ts";
import { assets } from "./assets.ts";
import { autodl } from "./autodl.ts";
import { autodlGeneration } from "./autodl-generation.ts";
import { canvas } from "./canvas.ts";
import { common } from "./common.ts";
import { composer } from "./composer.ts";
import { config } from "./config.ts";
import { directImport } from "./direct-import.ts";
import { fal } from "./fal.ts";
import { falGenerationErrors } from "./fal-generation-errors.ts";
import { generation } from "./generation.ts";
import { home } from "./home.ts";
import { imageReferences } from "./image-references.ts";
import { imageWorkbench } from "./image-workbench.ts";
import { locale } from "./locale.ts";
import { meta } from "./meta.ts";
import { modelPlugin } from "./model-plugin.ts";
import { navigation } from "./navigation.ts";
import { notFound } from "./not-found.ts";
import { pageError } from "./page-error.ts";
import { projects } from "./projects.ts";
import { settings } from "./settings.ts";
import { settingsPanels } from "./settings-panels.ts";
import { sidebar } from "./sidebar.ts";
import { skills } from "./skills.ts";
import { theme } from "./theme.ts";
import { topNav } from "./top-nav.ts";
import { uncategorized } from "./uncategorized.ts";
import { version } from "./version.ts";
import { videoWorkbench } from "./video-workbench.ts";
import { workbench } from "./workbench.ts";

/**
 * The property names are the first part of message keys: "pageError.notLoaded" is the text
 * notLoaded in pageError. Renaming an entry here therefore breaks the callers that use its keys.
 */
export const zhCN = {
  falGenerationErrors,
  fal,
  autodlGeneration,
  autodl,
  aiSources,
  meta,
  theme,
  common,
  settings,
  settingsPanels,
  generation,
  imageReferences,
  modelPlugin,
  apiErrors,
  assets,
  notFound,
  workbench,
  imageWorkbench,
  videoWorkbench,
  canvas,
  navigation,
  sidebar,
  composer,
  projects,
  uncategorized,
  skills,
  topNav,
  home,
  version,
  config,
  agent,
  locale,
  directImport,
  pageError,
};
/**
 * Taken from the value, so a key added to or removed from the Chinese texts changes the type as
 * well.
 */
export type Dictionary = typeof zhCN;
