/*
 * Picks the icon for a provider in three steps: its own brand image, then a plain cable for those
 * listed as plain, and for the rest the model icon looked up by the provider's id.
 */
import fal from "@lobehub/icons-static-svg/icons/fal.svg";
import openrouter from "@lobehub/icons-static-svg/icons/openrouter.svg";
import { Cable } from "lucide-react";
import { BrandIcon, ModelIcon } from "../../../canvas/models/model-icon.tsx";
import type { ProviderId } from "../../../types/ai-config.ts";
import { cn } from "../../../ui/controls/cn.ts";

const OWN: Partial<Record<ProviderId, string>> = { fal, openrouter };
/**
 * A provider added to the type but to neither list falls through to the model icon.
 */
const PLAIN: readonly ProviderId[] = ["autodl", "hiapi", "custom"];

/** The sign of a service; one that makes its own models shares theirs. */
export function ProviderIcon({ provider, className }: { provider: ProviderId; className?: string }) {
  const icon = OWN[provider];
  if (icon) return <BrandIcon icon={icon} className={className} />;
  if (PLAIN.includes(provider)) {
    return <Cable className={cn("size-4 shrink-0", className)} strokeWidth={1.75} aria-hidden />;
  }
  return <ModelIcon model={provider} className={className} />;
}
