/**
 * Names of the languages, each written in that language itself.
 */
export const locale = {
  zhCN: "简体中文",
  enUS: "English",
};
