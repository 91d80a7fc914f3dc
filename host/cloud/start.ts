/*
 * Puts the release news and the account on the door's channels, and pushes their changes to the
 * windows' recipients. The release channels are registered in either case, while the session
 * store, the client and the account exist only when accounts are enabled. Handlers are in place
 * before the account is restored and the releases are started, so a page can ask for a state while
 * both still run. The stop function that is returned undoes all of it.
 */
import { hostname, platform } from "node:os";
import { join } from "node:path";
import { ACCOUNT, APP_RELEASE } from "#lib/desktop/account.ts";
import { noArguments, pushTo } from "../channels.ts";
import type { HostContext } from "../context.ts";
import { isAllowedExternalUrl } from "../window-rules.ts";
import { createAccount } from "./account.ts";
import { type CloudClient, createCloudClient } from "./client.ts";
import { createReleases } from "./releases.ts";
import { createSessionStore } from "./session-store.ts";

/** The user's account with the cloud, and news of the program itself. Nothing here is waited for. */
export async function startCloud(host: HostContext): Promise<{
  stop(): Promise<void>;
  /** Missing without a cloud. */
  client?: CloudClient;
}> {
  const { shell, door, windows, cloud } = host;
  const { accountEnabled, cloudOrigin, webOrigin } = cloud;
  if (cloud.diagnostic) console.error(`[cloud] ${cloud.diagnostic}: the program works without it`);
  const releases = createReleases({
    cloudOrigin: accountEnabled ? cloudOrigin : "",
    downloadPage: webOrigin && new URL("/download", webOrigin).href,
    version: shell.version,
    packaged: shell.packaged,
    fetch: shell.fetch,
    openExternal: shell.openExternal,
    onState: pushTo(windows.recipients, APP_RELEASE.onChanged),
  });
  const removers = [
    door.handle(APP_RELEASE.getState, noArguments, releases.getState),
    door.handle(APP_RELEASE.refresh, noArguments, releases.refresh),
    door.handle(APP_RELEASE.openDownload, noArguments, releases.openDownload),
  ];
  // Reads the list when it is called, not when it is made, so the account handlers pushed further
  // down are removed too.
  const removeChannels = () => {
    for (const remove of removers) remove();
    releases.dispose();
  };
  if (!accountEnabled) {
    // The one account channel that answers here; a page that asks for its state gets a plain
    // answer in place of a rejected call.
    removers.push(door.handle(ACCOUNT.getState, noArguments, () => ({ state: "signed-out" })));
    return { stop: async () => removeChannels() };
  }

  const store = createSessionStore(join(shell.userDataDir, "lumavane-auth-session.json"), shell.secrets);
  const client = createCloudClient({ origin: cloudOrigin, fetch: shell.fetch, store });
  const account = createAccount({
    cloud: client,
    links: host.signInLinks,
    async openExternal(url) {
      // Checked before the shell sees the address: the only origin in the set is the web origin,
      // and a refusal reaches the account as a rejected promise.
      if (!isAllowedExternalUrl(url, new Set([webOrigin]), { allowLocalHttp: true })) {
        throw new Error("untrusted_external_url");
      }
      await shell.openExternal(url);
    },
    webOrigin,
    canComeBack: shell.receivesLinks,
    device: { name: hostname(), platform: platform() },
    onState: pushTo(windows.recipients, ACCOUNT.onChanged),
  });
  removers.push(
    door.handle(ACCOUNT.getState, noArguments, account.getState),
    door.handle(ACCOUNT.signIn, noArguments, account.signIn),
    door.handle(ACCOUNT.retrySignIn, noArguments, account.retrySignIn),
    door.handle(ACCOUNT.cancelSignIn, noArguments, account.cancelSignIn),
    door.handle(ACCOUNT.signOut, noArguments, account.signOut),
    door.handle(ACCOUNT.refresh, noArguments, account.refresh),
    door.handle(ACCOUNT.openAccountPage, noArguments, account.openAccountPage),
    door.handle(ACCOUNT.getReferralInfo, noArguments, async () => {
      const referral = await client.getReferral();
      // Encoding keeps the code within one path segment: "a/b" gives /i/a%2Fb, not a deeper path.
      return { ...referral, shareUrl: new URL(`/i/${encodeURIComponent(referral.code)}`, webOrigin).href };
    }),
  );
  // Not awaited, since restoring may hang on a key store that waits for its password, and the
  // start would hang with it.
  void account.restore();
  void releases.start();
  return {
    client,
    async stop() {
      // Channels go first, so no page can call an account that is already disposed of. The client,
      // which the account uses, is closed last.
      removeChannels();
      account.dispose();
      await client.close();
    },
  };
}
