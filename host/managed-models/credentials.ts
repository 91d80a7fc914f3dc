import type { ManagedModelDescriptor } from "#lib/desktop/managed-models.ts";
import type { CloudClient } from "../cloud/client.ts";
import { CloudFailure } from "../cloud/failure.ts";
import type { GatewayCredential } from "../cloud/session-store.ts";

/** One that ends within this time isn't used any more. */
const LAST_MOMENTS_MS = 30_000;
/** For the agent one that ends within this time is renewed beside its work. */
const LAST_MINUTES_MS = 300_000;

export type GatewayKeys = Pick<CloudClient, "getStoredGateway" | "issueGateway" | "rotateGateway">;
type Models = readonly ManagedModelDescriptor[];

const log = (line: object) => console.error(JSON.stringify(line));

const idsOf = (models: Models) => models.map(({ id }) => id);
const sorted = (ids: string[]) => JSON.stringify([...ids].sort());

/** The device's key for the gateway: one at a time, and one renewal at a time, for the cloud revokes the one before. */
export function createGatewayCredentials(cloud: GatewayKeys, now: () => number) {
  let held: GatewayCredential | null = null;
  let renewal: Promise<GatewayCredential> | null = null;
  /** How often it was renewed: whoever finds one more than before has waited for that. */
  let renewals = 0;

  const isGood = (credential: GatewayCredential | null, models: Models): credential is GatewayCredential =>
    credential !== null &&
    Date.parse(credential.expiresAt) - now() > LAST_MOMENTS_MS &&
    (models.length === 0 || sorted(credential.modelIds) === sorted(idsOf(models)));

  function renew(models: Models, old: GatewayCredential | null): Promise<GatewayCredential> {
    if (renewal) return renewal;
    // Without models nothing is ordered any more, and what was ordered before is fetched.
    const ids = models.length === 0 && old ? old.modelIds : idsOf(models);
    const mine: Promise<GatewayCredential> = replace(ids, old !== null)
      .then((credential) => {
        renewals += 1;
        // Another account may have come meanwhile.
        if (renewal === mine) held = credential;
        return credential;
      })
      .finally(() => {
        if (renewal === mine) renewal = null;
      });
    renewal = mine;
    return mine;
  }

  async function replace(ids: string[], hasOld: boolean): Promise<GatewayCredential> {
    const refusedAs = (failure: unknown) => (failure instanceof CloudFailure ? failure.serverCode : null);
    if (hasOld) {
      try {
        return await cloud.rotateGateway(ids);
      } catch (failure) {
        if (!["device_token_changed", "device_token_not_found"].includes(refusedAs(failure) ?? "")) throw failure;
      }
    }
    try {
      return await cloud.issueGateway(ids);
    } catch (failure) {
      if (refusedAs(failure) !== "device_token_exists") throw failure;
      return cloud.rotateGateway(ids);
    }
  }

  async function get(models: Models): Promise<GatewayCredential> {
    if (isGood(held, models)) return held;
    if (renewal) return renewal;
    const stored = await cloud.getStoredGateway();
    if (renewal) return renewal;
    // Each who came at the same time has read one of his own.
    if (isGood(held, models)) return held;
    if (!isGood(stored, models)) return renew(models, stored);
    held = stored;
    return stored;
  }

  return {
    get,

    /** After the gateway has refused one. Whoever comes late with the same gets the new one. */
    replace(refused: GatewayCredential, models: Models): Promise<GatewayCredential> {
      if (renewal) return renewal;
      if (held && held.secret !== refused.secret) return get(models);
      held = null;
      return renew(models, refused);
    },

    /** For the agent: it never waits while the present one still holds. */
    async getEarly(models: Models, startedAt: number): Promise<GatewayCredential> {
      const tell = (cache: string) => log({ event: "managed_resolve", cache, ms: now() - startedAt });
      const before = renewals;
      const credential = await get(models);
      const isEnding = Date.parse(credential.expiresAt) - now() < LAST_MINUTES_MS;
      tell(renewals > before ? "blocking" : isEnding ? "renewed" : "hit");
      if (isEnding && !renewal) {
        renew(models, credential).then(
          () => tell("rotated"),
          (failure) => log({ event: "managed_credential_background_renew_failed", error: String(failure) }),
        );
      }
      return credential;
    },

    forget(): void {
      held = null;
      renewal = null;
    },
  };
}
