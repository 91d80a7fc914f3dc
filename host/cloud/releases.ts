/*
 * Fetches a release policy, reduces it to fields that can be relied on in form, and judges the
 * running version against it. The checker keeps the last good state: a failed check is logged or
 * dropped and leaves it alone, while a successful one replaces it and reports it. Calling start
 * checks once and then repeats on a timer until dispose.
 */
import { fieldsOf, isText } from "#lib/agent/plain.ts";
import { INITIAL_RELEASE_STATE, type ReleasePolicy, type ReleaseState } from "#lib/desktop/account.ts";
import { messageOf } from "../channels.ts";
import { isSafeDownloadUrl } from "../window-rules.ts";

/**
 * Stricter than compareVersions: a policy's version may have no leading v and no suffix.
 */
const VERSION = /^\d+\.\d+\.\d+$/;
const REQUEST_MS = 10_000;
const INTERVAL_MS = 6 * 3_600_000;

/** Which of two versions is the higher one; 0 also when one of them can't be read. */
export function compareVersions(a: string, b: string): number {
  const [one, other] = [a, b].map((text) => /^v?(\d+)\.(\d+)\.(\d+)/.exec(text.trim())?.slice(1).map(Number));
  if (!one || !other) return 0;
  const differences = one.map((number, index) => number - (other[index] ?? 0));
  // The first part that differs decides: 1.10.0 against 1.9.9 gives 0, 1, -9, and so 1.
  return Math.sign(differences.find((difference) => difference !== 0) ?? 0);
}

/**
 * Gives null only when the value has no fields at all. A malformed version becomes empty, and an
 * address that isn't https becomes the download page, so one bad field doesn't spoil the others.
 */
export function readReleasePolicy(value: unknown, downloadPage: string): ReleasePolicy | null {
  const fields = fieldsOf(value);
  if (!fields) return null;
  const text = (field: unknown) => (isText(field) ? field : "");
  const version = (field: unknown) => (VERSION.test(text(field).trim()) ? text(field).trim() : "");
  const address = text(fields.downloadUrl).trim();
  return {
    minVersion: version(fields.minVersion),
    latestVersion: version(fields.latestVersion),
    downloadUrl: /^https:\/\/\S+$/.test(address) ? address : downloadPage,
    notes: text(fields.notes),
    updatedAt: isText(fields.updatedAt) ? fields.updatedAt : null,
  };
}

/** How a version stands to the policy. A development run is never forced. */
export function judgeRelease(version: string, policy: ReleasePolicy | null, mayForce: boolean): ReleaseState["status"] {
  if (!policy || !(policy.minVersion || policy.latestVersion)) return "idle";
  const { latestVersion } = policy;
  let { minVersion } = policy;
  // With minimum 2.0.0 and latest 1.9.0, even the latest version would be forced to update, with
  // nothing newer to go to.
  if (minVersion && latestVersion && compareVersions(minVersion, latestVersion) > 0) {
    console.warn("[app-release] min_version exceeds latest_version; ignoring min_version");
    minVersion = "";
  }
  // The minimum comes first: 1.4.0 is below both 1.5.0 and 1.6.0, and asking about the latest
  // first would never force anyone.
  if (minVersion && compareVersions(version, minVersion) < 0) return mayForce ? "force_update" : "soft_update";
  return latestVersion && compareVersions(version, latestVersion) < 0 ? "soft_update" : "up_to_date";
}

export interface ReleaseOptions {
  /** Empty without a cloud: then nothing is ever asked. */
  cloudOrigin: string;
  /** Where a policy without an address of its own leads. */
  downloadPage: string;
  version: string;
  packaged: boolean;
  fetch: typeof fetch;
  openExternal(url: string): Promise<void>;
  /**
   * Called after each successful check, even when only checkedAt has changed.
   */
  onState(state: ReleaseState): void;
}

/** Asks the cloud now and then whether there is a newer version. */
export function createReleases(options: ReleaseOptions) {
  const { cloudOrigin, downloadPage, version, packaged } = options;
  let state = INITIAL_RELEASE_STATE;
  let checking: Promise<void> | null = null;
  let timer: NodeJS.Timeout | undefined;
  let isDisposed = false;

  async function check(): Promise<void> {
    try {
      const response = await options.fetch(`${cloudOrigin}/v1/app/release-policy`, {
        headers: { accept: "application/json" },
        signal: AbortSignal.timeout(REQUEST_MS),
      });
      if (!response.ok) return void (await response.body?.cancel());
      const policy = readReleasePolicy(await response.json(), downloadPage);
      // The program may have been disposed of while the answer was on its way; nobody is told
      // after that.
      if (isDisposed) return;
      state = { status: judgeRelease(version, policy, packaged), policy, checkedAt: new Date().toISOString() };
      options.onState(state);
    } catch (failure) {
      console.error("[app-release] policy check failed:", messageOf(failure));
    }
  }

  async function refresh(): Promise<ReleaseState> {
    if (!cloudOrigin || isDisposed) return state;
    // Callers that come during a check wait for the same one. Clearing it at the end, failed or
    // not, lets the next call ask again.
    checking ??= check().finally(() => {
      checking = null;
    });
    await checking;
    return state;
  }

  return {
    getState: () => state,
    refresh,
    async openDownload(): Promise<void> {
      const address = state.policy?.downloadUrl || downloadPage;
      // Our own page is a setting, not an answer, and may lie on this machine.
      if (!address || (address !== downloadPage && !isSafeDownloadUrl(address)))
        throw new Error("untrusted_download_url");
      await options.openExternal(address);
    },
    async start(): Promise<void> {
      await refresh();
      // Asked again after the wait: a dispose during the first check has already cleared the
      // timer, and one set now would run on. Because of unref the timer doesn't keep the process
      // alive.
      if (!isDisposed && cloudOrigin) timer = setInterval(refresh, INTERVAL_MS).unref();
    },
    dispose(): void {
      isDisposed = true;
      clearInterval(timer);
    },
  };
}
