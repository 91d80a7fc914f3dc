/**
 * Chinese texts of the question asked before an opened link changes the first channel's address or
 * API key.
 */
export const directImport = {
  title: "导入连接设置？",
  baseUrl: "打开的链接要把第一个渠道的接口地址改为下面这个地址，之后的请求都会发往那里。请确认来源可信后再继续。",
  keyOnly: "打开的链接要为第一个渠道设置新的 API Key。",
  keyIncluded: "链接中还带有新的 API Key。",
  confirm: "导入",
};
