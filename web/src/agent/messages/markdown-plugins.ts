import { cjk } from "@streamdown/cjk";
import type { MermaidConfig } from "mermaid";
import type { CodeHighlighterPlugin, DiagramPlugin, PluginConfig } from "streamdown/core";

/** The diagram engine is loaded with the first diagram that is drawn. */
const mermaid: DiagramPlugin = {
  name: "mermaid",
  type: "diagram",
  language: "mermaid",
  getMermaid: (config) => ({
    initialize() {},
    async render(id, source) {
      const { default: engine } = await import("mermaid");
      engine.initialize({
        ...config,
        theme: document.documentElement.classList.contains("dark") ? "dark" : "neutral",
        startOnLoad: false,
        suppressErrorRendering: true,
        // The source comes from a model: nothing in it may run or become markup.
        securityLevel: "strict",
      } as MermaidConfig);
      return engine.render(id, source);
    },
  }),
};

let highlighter: CodeHighlighterPlugin | undefined;
/** The highlighter and its grammars are loaded with the first code block. */
const code: CodeHighlighterPlugin = {
  name: "shiki",
  type: "code-highlighter",
  supportsLanguage: () => true,
  getSupportedLanguages: () => [],
  getThemes: () => ["github-light", "github-dark"],
  highlight(options, callback) {
    if (highlighter) return highlighter.highlight(options, callback);
    import("@streamdown/code")
      .then((module) => {
        highlighter = module.code;
        const ready = highlighter.highlight(options, callback);
        if (ready) callback?.(ready);
      })
      .catch((error: unknown) => console.error("[markdown]", error));
    return null;
  },
};

export const markdownPlugins: PluginConfig = { cjk, code, mermaid };
