import { cjk } from "@streamdown/cjk";
import type { MermaidConfig } from "mermaid";
import {
  type CodeHighlighterPlugin,
  type DiagramPlugin,
  defaultRemarkPlugins,
  type HighlightOptions,
  type PluginConfig,
  type StreamdownProps,
} from "streamdown/core";

/** A diagram may name pictures on the web: as in the text around it, nothing outside is asked for by itself. */
const OUTSIDE_PICTURE = /<image\b[^>]*>/gi;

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
      const { svg } = await engine.render(id, source);
      return { svg: svg.replace(OUTSIDE_PICTURE, "") };
    },
  }),
};

const highlighters = new Map<string, Promise<CodeHighlighterPlugin>>();
const ready = new Map<string, CodeHighlighterPlugin>();

/**
 * The highlighter is loaded with the first code block. A line that takes it half a second keeps what colours it has by
 * then, and the first lines in a language are that slow on some machines: they are tried once for nothing.
 */
async function loadHighlighter(options: HighlightOptions): Promise<CodeHighlighterPlugin> {
  const { code: highlighter } = await import("@streamdown/code");
  await new Promise((resolve) => {
    (highlighter as CodeHighlighterPlugin).highlight(
      { ...options, code: ` ${options.code}`, isIncomplete: true },
      resolve,
    );
  });
  return highlighter;
}

const code: CodeHighlighterPlugin = {
  name: "shiki",
  type: "code-highlighter",
  supportsLanguage: () => true,
  getSupportedLanguages: () => [],
  getThemes: () => ["github-light", "github-dark"],
  highlight(options, callback) {
    const { language } = options;
    const known = ready.get(language);
    if (known) return known.highlight(options, callback);
    const loading = highlighters.get(language) ?? loadHighlighter(options);
    highlighters.set(language, loading);
    loading
      .then((highlighter) => {
        ready.set(language, highlighter);
        const result = highlighter.highlight(options, callback);
        if (result) callback?.(result);
      })
      .catch((error: unknown) => console.error("[markdown]", error));
    return null;
  },
};

export const markdownPlugins: PluginConfig = { cjk, code, mermaid };

interface MarkdownNode {
  type: string;
  value?: string;
  children?: MarkdownNode[];
}

/** Models end a line within a table's cell with this tag. Any other HTML is shown as it was written. */
const LINE_END = /^<br\s*\/?>$/i;
function breakLines({ children = [] }: MarkdownNode): void {
  for (const [index, child] of children.entries()) {
    if (child.type === "html" && LINE_END.test(child.value ?? "")) children[index] = { type: "break" };
    else breakLines(child);
  }
}

export const remarkPlugins: StreamdownProps["remarkPlugins"] = [
  ...Object.values(defaultRemarkPlugins),
  () => breakLines,
];
