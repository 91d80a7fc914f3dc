import { PROVIDERS } from "#lib/desktop/providers.ts";
import type { HostContext } from "./context.ts";

/** As the browser writes an origin. A "*" or "?" in a name would stand for others. */
const ORIGIN = /^https?:\/\/[^/*?\\@]+$/;

function originsOf(value: unknown): string[] {
  if (!Array.isArray(value)) throw new Error("invalid_provider_origins");
  return value.filter((origin) => typeof origin === "string" && ORIGIN.test(origin));
}

/** Many model services and most local ones let in no pages; the user's own ones have to answer his page all the same. */
export async function startProviderAnswers({ door }: HostContext): Promise<{ stop(): void }> {
  const stop = door.handle(
    PROVIDERS.letIn,
    ([origins]) => [originsOf(origins)],
    ([origins], sender) => sender.letIn(origins),
  );
  return { stop };
}
