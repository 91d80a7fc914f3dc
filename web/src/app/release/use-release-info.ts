/*
 * Gathers what the page can tell about versions and releases. With a bridge the host decides
 * whether there is a new version, and the changelog file only adds the list. Without one the
 * version file is compared with the running version. Until something is read, the running version
 * and the built-in changelog stand in.
 */
import { useCallback, useEffect, useState } from "react";
import { runtimeSetting } from "../../lib/endpoints.ts";
import { notify } from "../../ui/controls/notify.tsx";
import { translate } from "../../ui/i18n/runtime.ts";
import { APP_VERSION } from "./app-version.ts";
import { getBuiltinChangelog } from "./builtin-changelog.ts";
import { isReleaseNewer, parseChangelog } from "./changelog.ts";
import { releaseBridge, useHasNewVersion, useReleaseStore } from "./release-store.ts";

async function readText(address: string): Promise<string> {
  const answer = await fetch(address);
  // fetch resolves for a 404 as well, and without this the text of an error page would pass for a
  // version.
  if (!answer.ok) throw new Error(`release_file_${answer.status}`);
  return answer.text();
}

/** Versions and release notes, from the host and the published files as far as there are any. */
export function useReleaseInfo() {
  // Read once, so that the callback below keeps its identity between renders.
  const [bridge] = useState(releaseBridge);
  const policy = useReleaseStore(({ state }) => state.policy);
  const offered = useHasNewVersion();
  const [fetchedLatestVersion, setFetchedLatestVersion] = useState(APP_VERSION);
  const [releases, setReleases] = useState(getBuiltinChangelog);
  const [checking, setChecking] = useState(false);
  const versionFile = runtimeSetting("VERSION_FILE_URL");
  const changelogFile = runtimeSetting("CHANGELOG_FILE_URL");

  // Runs with a bridge too, since the fetched version is shown whenever the host's policy names
  // none. A failure leaves the value as it was.
  useEffect(() => {
    if (!versionFile) return;
    readText(versionFile).then(
      (text) => setFetchedLatestVersion(text.trim() || APP_VERSION),
      () => undefined,
    );
  }, [versionFile]);

  const checkLatestRelease = useCallback(
    async (manual = false) => {
      const readChangelog = async () => {
        const text = changelogFile ? await readText(changelogFile) : "";
        // An empty or absent file leaves the shown releases alone.
        if (text.trim()) setReleases(parseChangelog(text));
      };
      const readBoth = async () => {
        // Either failure rejects the pair, and the caller then goes back to the running version
        // and the built-in list.
        const [version] = await Promise.all([versionFile ? readText(versionFile) : "", readChangelog()]);
        setFetchedLatestVersion(version.trim() || APP_VERSION);
        return true;
      };
      setChecking(true);
      let succeeded: boolean;
      if (bridge) {
        succeeded = await useReleaseStore.getState().refresh();
        // Here the host's answer alone decides success, so a changelog that can't be read doesn't
        // turn it into a failure.
        await readChangelog().catch(() => undefined);
      } else {
        succeeded = await readBoth().catch(() => {
          setFetchedLatestVersion(APP_VERSION);
          setReleases(getBuiltinChangelog());
          return false;
        });
      }
      if (manual) {
        notify(succeeded ? "success" : "error", translate(succeeded ? "version.updated" : "version.updateFailed"));
      }
      setChecking(false);
      return succeeded;
    },
    [bridge, versionFile, changelogFile],
  );

  // Empty without a bridge or a named version, which lets the fetched version take its place.
  const latestVersionFromPolicy = (bridge && policy?.latestVersion) || "";
  return {
    latestVersion: latestVersionFromPolicy || fetchedLatestVersion,
    latestVersionFromPolicy,
    notes: (bridge && policy?.notes) || "",
    canDownload: bridge !== null,
    /** Without a cloud and a version file nobody knows which version is the latest. */
    canCheck: Boolean(versionFile || (bridge && runtimeSetting("LUMAVANE_CLOUD_URL"))),
    releases,
    checking,
    hasNewVersion: bridge ? offered : isReleaseNewer(fetchedLatestVersion, APP_VERSION),
    checkLatestRelease,
  };
}
