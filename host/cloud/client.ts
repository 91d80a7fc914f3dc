import type { AccountSection, AccountSnapshot, ReferralInfo } from "#lib/desktop/account.ts";
import type { ManagedModelDescriptor } from "#lib/desktop/managed-models.ts";
import { createEvent } from "../shell/event.ts";
import { DESKTOP_REDIRECT_URI } from "../sign-in-links.ts";
import {
  ACCOUNT_SECTIONS,
  type CloudSession,
  readDate,
  readObject,
  readProfile,
  readReferral,
  readSession,
  readSignInStart,
  readText,
} from "./answers.ts";
import { readCatalogue } from "./catalogue.ts";
import { CloudFailure, withPatience } from "./failure.ts";
import { type CloudRequest, createCloudRequests } from "./requests.ts";
import type { GatewayCredential, SessionStore } from "./session-store.ts";

/** Whoever waits for a request of the account gives up then. */
const PATIENCE_MS = 15_000;
const FAREWELL_MS = 5_000;
const QUIT_MS = 3_000;
/** An access token that ends within this time is renewed first. */
const RENEW_FIRST_MS = 30_000;
/** One that ends within this time is renewed beside the request. */
const RENEW_BESIDE_MS = 120_000;

const ASSET_PATH = /^\/v1\/assets\/(?:upload|[A-Za-z0-9-]+\/(content|complete))$/;

export interface CloudClientOptions {
  origin: string;
  fetch: typeof fetch;
  store: SessionStore;
  now?: () => number;
}

/** The cloud's account service. It alone holds the keys of the session; they live in memory and in the store. */
export function createCloudClient({ origin, fetch, store, now = Date.now }: CloudClientOptions) {
  const send = createCloudRequests(origin, fetch);
  /** Another account, or none. What was known of the one before is forgotten. */
  const accountChanged = createEvent<[]>();
  let session: CloudSession | null = null;
  let lastSnapshot: AccountSnapshot | null = null;
  /** Raised with each change of the account, so that nothing late counts for the next one. */
  let accounts = 0;
  let refreshing: Promise<void> | null = null;
  /** A token that the disk didn't take. The one before it, which stands in the file, is spent. */
  let unwritten: { spent: string; refreshToken: string } | null = null;
  /** What the program must not end in the middle of. */
  const underWay = new Set<Promise<unknown>>();
  let isClosing = false;

  function hold(next: CloudSession | null): void {
    session = next;
    lastSnapshot = null;
    refreshing = null;
    unwritten = null;
    accounts += 1;
    accountChanged.emit();
  }

  function keepGoing<T>(work: Promise<T>): Promise<T> {
    underWay.add(work);
    const end = () => void underWay.delete(work);
    work.then(end, end);
    return work;
  }

  /** Takes a device off the account. */
  const forgetDevice = ({ deviceId, accessToken }: CloudSession) =>
    keepGoing(
      withPatience(FAREWELL_MS, (signal) =>
        send(`/v1/devices/${encodeURIComponent(deviceId)}`, { method: "DELETE", token: accessToken, signal }),
      ).catch(() => {}),
    );

  /** One at a time, and never ended halfway: it spends the stored token, and only the answer holds the next one. */
  function refresh(): Promise<void> {
    if (refreshing) return refreshing;
    const mine = refreshFromStore().finally(() => {
      if (refreshing === mine) refreshing = null;
    });
    refreshing = mine;
    return mine;
  }

  async function refreshFromStore(): Promise<void> {
    const stored = await store.load();
    if (!stored) throw new CloudFailure("signed_out");
    if (isClosing) throw new CloudFailure("cloud_request_failed");
    await keepGoing(spend(stored.refreshToken, stored.deviceId));
  }

  /** Puts a token into the file in the place of a spent one. False when another sign-in stands there, or none. */
  async function keepToken(spent: string, refreshToken: string): Promise<boolean> {
    const mine = accounts;
    try {
      const kept = await store.change((current) =>
        current?.refreshToken === spent ? { ...current, refreshToken } : current,
      );
      unwritten = null;
      return kept?.refreshToken === refreshToken;
    } catch (failure) {
      console.error("[account] the renewed sign-in can't be written:", failure);
      if (mine === accounts) unwritten = { spent, refreshToken };
      return mine === accounts;
    }
  }

  async function spend(written: string, deviceId: string): Promise<void> {
    const spent = unwritten?.spent === written ? unwritten.refreshToken : written;
    let answer: ReturnType<typeof readSession>;
    try {
      answer = readSession(await send("/v1/auth/desktop/refresh", { method: "POST", body: { refresh_token: spent } }));
    } catch (failure) {
      if (!(failure instanceof CloudFailure) || ![400, 401].includes(failure.status ?? 0)) throw failure;
      await store.change((current) => (current?.refreshToken === written ? null : current));
      if (!session || session.deviceId === deviceId) hold(null);
      throw new CloudFailure("session_revoked", 401);
    }
    const { session: next, refreshToken } = answer;
    if (next.deviceId !== deviceId) throw new CloudFailure("invalid_cloud_response");
    if (!(await keepToken(written, refreshToken))) {
      // The user has signed out meanwhile.
      void forgetDevice(next);
      throw new CloudFailure("signed_out");
    }
    session = next;
  }

  async function currentSession(): Promise<CloudSession> {
    const remaining = session ? Date.parse(session.accessTokenExpiresAt) - now() : 0;
    if (remaining <= RENEW_FIRST_MS) await refresh();
    else if (remaining <= RENEW_BESIDE_MS) refresh().catch(() => {});
    if (!session) throw new CloudFailure("signed_out");
    return session;
  }

  /** A request of the signed-in user. A refused token is renewed once. */
  async function askAs(path: string, request: CloudRequest = {}): Promise<unknown> {
    const { accessToken } = await currentSession();
    request.signal?.throwIfAborted();
    try {
      return await send(path, { ...request, token: accessToken });
    } catch (failure) {
      if (!(failure instanceof CloudFailure) || failure.status !== 401) throw failure;
      if (session?.accessToken === accessToken) await refresh();
      if (!session) throw new CloudFailure("session_revoked", 401);
      return send(path, { ...request, token: session.accessToken });
    }
  }

  const ask = (path: string, request?: CloudRequest): Promise<unknown> =>
    withPatience(PATIENCE_MS, (signal) => askAs(path, { ...request, signal }));

  async function readSection<Name extends AccountSection>(
    name: Name,
    subjectId: string,
  ): Promise<AccountSnapshot[Name] | undefined> {
    const { path, read } = ACCOUNT_SECTIONS[name];
    try {
      const answer = readObject(await ask(path));
      return answer.subject_id === subjectId ? (read(answer) as AccountSnapshot[Name]) : undefined;
    } catch {
      return undefined;
    }
  }

  async function getSnapshot(): Promise<AccountSnapshot> {
    const mine = accounts;
    const account = readProfile(await ask("/v1/me"));
    const { subjectId } = account;
    const [subscription, usage, entitlements] = await Promise.all([
      readSection("subscription", subjectId),
      readSection("usage", subjectId),
      readSection("entitlements", subjectId),
    ]);
    if (mine !== accounts) throw new CloudFailure("signed_out");
    const before = lastSnapshot;
    const sections = { subscription, usage, entitlements };
    const staleSections = (Object.keys(sections) as AccountSection[]).filter((name) => !sections[name]);
    if (staleSections.length > 0 && !before) throw new CloudFailure("account_refresh_failed");
    lastSnapshot = {
      account,
      subscription: subscription ?? (before as AccountSnapshot).subscription,
      usage: usage ?? (before as AccountSnapshot).usage,
      entitlements: entitlements ?? (before as AccountSnapshot).entitlements,
      fetchedAt: new Date(now()).toISOString(),
      ...(staleSections.length > 0 ? { staleSections } : {}),
    };
    return lastSnapshot;
  }

  /** Issues the device's key for the gateway, or puts another one in its place. */
  async function renewGateway(modelIds: string[], path: (deviceId: string) => string, withDevice: boolean) {
    const { deviceId } = await withPatience(PATIENCE_MS, currentSession);
    if (modelIds.length === 0) throw new CloudFailure("invalid_cloud_response");
    const answer = readObject(
      await ask(path(deviceId), { method: "POST", body: withDevice ? { device_id: deviceId } : {} }),
    );
    const gateway: GatewayCredential = {
      tokenId: readText(answer.token_id),
      secret: readText(answer.secret),
      expiresAt: readDate(answer.expires_at),
      modelIds: [...modelIds],
    };
    // The next start of the program may read and write the file by now.
    if (isClosing) throw new CloudFailure("cloud_request_failed");
    const kept = await store.change((current) => (current?.deviceId === deviceId ? { ...current, gateway } : current));
    if (kept?.gateway !== gateway) throw new CloudFailure("signed_out");
    return gateway;
  }

  return {
    onAccountChanged: accountChanged.on,
    hasSession: () => session !== null,

    startSignIn: async (start: { codeChallenge: string; state: string; deviceName: string; platform: string }) => {
      const body = {
        code_challenge: start.codeChallenge,
        state: start.state,
        redirect_uri: DESKTOP_REDIRECT_URI,
        device_name: start.deviceName,
        platform: start.platform,
      };
      const answer = await withPatience(PATIENCE_MS, (signal) =>
        send("/v1/auth/desktop/start", { method: "POST", body, signal }),
      );
      return readSignInStart(answer);
    },

    /** `isWanted` is asked when the answer has come: who cancelled meanwhile stays signed out. */
    async exchange(grant: { code: string; codeVerifier: string; state: string }, isWanted: () => boolean) {
      const body = { code: grant.code, code_verifier: grant.codeVerifier, state: grant.state };
      const answer = await withPatience(PATIENCE_MS, (signal) =>
        send("/v1/auth/desktop/exchange", { method: "POST", body, signal }),
      );
      const { session: next, refreshToken } = readSession(answer);
      const stored = { refreshToken, deviceId: next.deviceId };
      const kept = await store
        .change((current) => (isWanted() ? stored : current))
        .catch((failure) => {
          void forgetDevice(next);
          throw failure;
        });
      if (kept !== stored || !isWanted()) {
        void forgetDevice(next);
        throw new CloudFailure("signed_out");
      }
      hold(next);
    },

    /** Signs in with what an earlier start of the program has kept. False when there is nothing, or the cloud refuses it. */
    async restore(): Promise<boolean> {
      // Not within the limit: the user may be looking for the password of his key store.
      if (!session && !(await store.load())) return false;
      try {
        await withPatience(PATIENCE_MS, currentSession);
        return true;
      } catch (failure) {
        if (failure instanceof CloudFailure && ["signed_out", "session_revoked"].includes(failure.code)) return false;
        throw failure;
      }
    },

    getSnapshot,

    async getModels(): Promise<ManagedModelDescriptor[]> {
      const answer = await ask("/v1/models");
      if (!session) throw new CloudFailure("signed_out");
      return readCatalogue(answer, session.subjectId);
    },

    getReferral: async (): Promise<Omit<ReferralInfo, "shareUrl">> => readReferral(await ask("/v1/me/referral")),

    /** Media that a generation refers to. They go with the session; the limit of time is the caller's. */
    async sendAsset(path: string, body: object | Uint8Array, contentType: string | undefined, signal: AbortSignal) {
      const [isAsset, part] = ASSET_PATH.exec(path) ?? [];
      if (!isAsset || (part === "content") !== body instanceof Uint8Array) {
        throw new CloudFailure("cloud_request_failed");
      }
      const answer = await askAs(path, { method: "POST", body, signal, ...(contentType ? { contentType } : {}) });
      return { asset_id: readText(readObject(answer).asset_id) };
    },

    getStoredGateway: async (): Promise<GatewayCredential | null> => (await store.load())?.gateway ?? null,
    issueGateway: (modelIds: string[]) => renewGateway(modelIds, () => "/v1/gateway/devices", true),
    rotateGateway: (modelIds: string[]) =>
      renewGateway(modelIds, (deviceId) => `/v1/gateway/devices/${encodeURIComponent(deviceId)}/rotate`, false),

    /** The file goes first: whatever the cloud says, the next start is signed out. */
    async logout(): Promise<void> {
      const last = session;
      hold(null);
      try {
        await store.clear();
      } finally {
        if (last) void forgetDevice(last);
      }
    },

    /** Before the program ends: what is under way gets a moment, nothing new begins. */
    async close(): Promise<void> {
      isClosing = true;
      if (unwritten) void keepGoing(keepToken(unwritten.spent, unwritten.refreshToken));
      if (underWay.size > 0) await withPatience(QUIT_MS, () => Promise.allSettled(underWay)).catch(() => {});
    },
  };
}

export type CloudClient = ReturnType<typeof createCloudClient>;
