/*
 * Finds a brand's sign for a model by looking for known parts in its lower-cased name, and draws
 * it in the current text colour. The sign serves only as a mask over a filled span, so the colours
 * inside the SVG don't show. A name without a known part gets a plain box from lucide instead.
 * Both are hidden from screen readers, so the name has to stand beside them as text.
 */
import claude from "@lobehub/icons-static-svg/icons/claude.svg";
import cohere from "@lobehub/icons-static-svg/icons/cohere.svg";
import deepseek from "@lobehub/icons-static-svg/icons/deepseek.svg";
import doubao from "@lobehub/icons-static-svg/icons/doubao.svg";
import flux from "@lobehub/icons-static-svg/icons/flux.svg";
import gemini from "@lobehub/icons-static-svg/icons/gemini.svg";
import grok from "@lobehub/icons-static-svg/icons/grok.svg";
import groq from "@lobehub/icons-static-svg/icons/groq.svg";
import hunyuan from "@lobehub/icons-static-svg/icons/hunyuan.svg";
import meta from "@lobehub/icons-static-svg/icons/meta.svg";
import midjourney from "@lobehub/icons-static-svg/icons/midjourney.svg";
import minimax from "@lobehub/icons-static-svg/icons/minimax.svg";
import mistral from "@lobehub/icons-static-svg/icons/mistral.svg";
import moonshot from "@lobehub/icons-static-svg/icons/moonshot.svg";
import ollama from "@lobehub/icons-static-svg/icons/ollama.svg";
import openai from "@lobehub/icons-static-svg/icons/openai.svg";
import perplexity from "@lobehub/icons-static-svg/icons/perplexity.svg";
import qwen from "@lobehub/icons-static-svg/icons/qwen.svg";
import recraft from "@lobehub/icons-static-svg/icons/recraft.svg";
import stability from "@lobehub/icons-static-svg/icons/stability.svg";
import zhipu from "@lobehub/icons-static-svg/icons/zhipu.svg";
import { Box } from "lucide-react";
import { getModelName } from "../../generation/config/model-refs.ts";
import type { ModelRef } from "../../types/ai-config.ts";
import { cn } from "../../ui/controls/cn.ts";

/** The first row with a part of the model's name wins. */
const MODEL_ICON_PATTERNS: readonly (readonly [icon: string, ...parts: string[]])[] = [
  [claude, "claude", "anthropic"],
  [gemini, "gemini", "google"],
  [openai, "gpt", "openai", "dalle", "dall-e"],
  [grok, "grok", "xai"],
  [deepseek, "deepseek"],
  [zhipu, "glm", "zhipu"],
  [qwen, "qwen", "tongyi"],
  [doubao, "doubao", "seedream", "seedance", "jimeng"],
  [moonshot, "moonshot", "kimi"],
  [minimax, "minimax"],
  [flux, "flux"],
  [stability, "stability", "sdxl", "stable-"],
  [mistral, "mistral", "mixtral"],
  [meta, "llama", "meta"],
  [groq, "groq"],
  [perplexity, "perplexity", "sonar"],
  [cohere, "cohere", "command"],
  [hunyuan, "hunyuan"],
  [midjourney, "midjourney", "niji"],
  [recraft, "recraft"],
  [ollama, "ollama"],
];

/** A sign in the colour of the text around it. */
export const BrandIcon = ({ icon, className }: { icon: string; className?: string }) => (
  <span
    aria-hidden
    className={cn("inline-block size-4 shrink-0 bg-current", className)}
    style={{ mask: `url("${icon}") center / contain no-repeat` }}
  />
);

/** The sign of a model's maker. */
export function ModelIcon({ model, className }: { model: ModelRef; className?: string }) {
  // The parts in the table are all lower case, so the name must be too, or "Flux-9" would find
  // nothing.
  const name = getModelName(model).toLowerCase();
  // A part may stand anywhere in the name, so the order of the rows decides when several fit:
  // "deepseek-r1-distill-llama" meets the deepseek row before the one with "llama" and gets that
  // sign. A new row with a short part belongs below those it could take names from.
  const icon = MODEL_ICON_PATTERNS.find(([, ...parts]) => parts.some((part) => name.includes(part)))?.[0];
  if (!icon) return <Box className={cn("size-4 shrink-0", className)} strokeWidth={1.75} aria-hidden />;
  return <BrandIcon icon={icon} className={className} />;
}
