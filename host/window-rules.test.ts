/*
 * Holds the rules for addresses against tables of good and bad examples: what may open in the
 * browser, where the window may go, which origins the environment may name and which sign-in links
 * count. The rules are plain functions of their input; only the callback router at the end keeps
 * state, so there the order of calls matters. In the loops the value is passed to expect as a
 * message, so a failure names the address.
 */
import { expect, test } from "vitest";
import { CONFIRMED_LINK } from "#lib/confirmed-link.ts";
import { exactOrigin, loadLumavaneCloudConfig, withCheckedCloud } from "./cloud-config.ts";
import { DesktopAuthCallbackRouter, parseDesktopAuthCallback } from "./sign-in-links.ts";
import {
  isAllowedExternalUrl,
  isConfirmedLink,
  isSafeDownloadUrl,
  isTrustedRendererNavigation,
} from "./window-rules.ts";

test("only https links on allowed origins leave for the system's browser, and local http where it is allowed", () => {
  const origins = new Set(["https://web.test", "http://127.0.0.1:80", "http://[::1]:3000", "http://web.test"]);
  const opens = (url: string, allowLocalHttp = false) => isAllowedExternalUrl(url, origins, { allowLocalHttp });
  expect(opens("https://web.test/a?b#c")).toBe(true);
  expect(opens("http://[::1]:3000/x", true)).toBe(true);
  // Another port makes another origin, while a login leaves the origin as it is and needs its own
  // check, also when there is only a password. The local address fails here because allowLocalHttp
  // is off by default.
  for (const url of [
    "https://web.test:8443/",
    "https://me@web.test/",
    "https://:pw@web.test/",
    "https://web.test.evil.test/",
    "http://[::1]:3000/x",
    "javascript:alert(1)",
    "web.test",
  ])
    expect(opens(url), url).toBe(false);
  expect(opens("http://web.test/", true)).toBe(false);
  // Downloads know no list of origins: https without a login is enough.
  expect(isSafeDownloadUrl("https://any.test/x")).toBe(true);
  expect(isSafeDownloadUrl("https://me:pw@any.test/x")).toBe(false);
  expect(isSafeDownloadUrl("http://any.test/x")).toBe(false);
});

test("a confirmed link may lead anywhere on the web, but only by a press and without a login in it", () => {
  // The defaults describe a link that passes, so each case below changes just one thing.
  const opens = (url: string, { name = CONFIRMED_LINK, userGesture = true } = {}) =>
    isConfirmedLink({ url, name, userGesture });
  expect(opens("https://any.test/a?b#c")).toBe(true);
  expect(opens("http://192.168.0.2:8080/")).toBe(true);
  expect(opens("https://any.test/", { userGesture: false })).toBe(false);
  expect(opens("https://any.test/", { name: "_blank" })).toBe(false);
  for (const url of ["https://me@any.test/", "file:///etc/passwd", "javascript:alert(1)", "smb://any.test/x", ""]) {
    expect(opens(url), url).toBe(false);
  }
});

test("the window stays on the program's own page", () => {
  const addresses = { devRendererUrl: "http://localhost:3000/", productionEntryUrl: "http://app.lumavane.localhost/" };
  const stays = (url: string, development = false) => isTrustedRendererNavigation(url, { development, ...addresses });
  // In the packaged program the origin and the path must match; query and hash are free, as the
  // page uses them for its own routes.
  expect(stays("http://app.lumavane.localhost/?a=1#/canvas/x")).toBe(true);
  expect(stays("http://app.lumavane.localhost/other.html")).toBe(false);
  expect(stays("http://app.lumavane.localhost:81/")).toBe(false);
  expect(stays("http://localhost:3000/")).toBe(false);
  // In development the origin alone decides, so any path will do.
  expect(stays("http://localhost:3000/any/path", true)).toBe(true);
  expect(stays("https://web.test/", true)).toBe(false);
  // The origin of about:blank is the string "null", which equals neither address.
  expect(stays("about:blank")).toBe(false);
});

test("an origin is taken only when the address holds nothing else", () => {
  expect(exactOrigin("https://cloud.test:444/")).toBe("https://cloud.test:444");
  expect(exactOrigin("http://[::1]:9/")).toBe("http://[::1]:9");
  // A bare "#" must be refused too, though the hash of the parsed URL is empty then: only the
  // written text shows it.
  for (const value of [
    "https://cloud.test/v1",
    "https://cloud.test/?a",
    "https://cloud.test/#",
    "https://a@cloud.test",
    "",
  ])
    expect(exactOrigin(value), value).toBeNull();
  // Plain http was taken for the loopback address above, but not for a host elsewhere.
  expect(exactOrigin("http://cloud.test")).toBeNull();
});

test("account and gateway are on only with valid addresses, and a wrong one is named", () => {
  // Arguments left out stand for variables that aren't set.
  const load = (cloud?: string, web?: string, gateway?: string) =>
    loadLumavaneCloudConfig({ LUMAVANE_CLOUD_URL: cloud, LUMAVANE_WEB_URL: web, LUMAVANE_GATEWAY_URL: gateway });
  const [cloud, web, gateway] = ["https://cloud.test", "https://web.test", "https://gate.test"];
  // Nothing set is a valid state: the account is off, and no diagnostic is given.
  expect(load()).toMatchObject({ accountEnabled: false, cloudOrigin: "", diagnostic: null });
  expect(load("", web)).toMatchObject({ accountEnabled: false, webOrigin: web, diagnostic: null });
  expect(load("cloud", web)).toMatchObject({ accountEnabled: false, diagnostic: "invalid_cloud_origin" });
  expect(load(cloud, `${web}/x`)).toMatchObject({ accountEnabled: false, diagnostic: "invalid_web_origin" });
  // A gateway of blanks counts as not set, so managedEnabled is false without a diagnostic. The
  // "x" in the next case is named as wrong.
  expect(load(cloud, web, " ")).toMatchObject({ accountEnabled: true, managedEnabled: false, diagnostic: null });
  expect(load(cloud, web, "x")).toMatchObject({ gatewayOrigin: null, diagnostic: "invalid_gateway_origin" });
  expect(load(cloud, web, ` ${gateway} `)).toMatchObject({ managedEnabled: true, gatewayOrigin: gateway });

  const settings = { LUMAVANE_CLOUD_URL: cloud, LUMAVANE_WEB_URL: web, LUMAVANE_GATEWAY_URL: gateway, DOCS_URL: web };
  expect(withCheckedCloud(settings)).toEqual(settings);
  // One wrong address takes the other two out, so that no half-valid set is passed on. The wrong
  // value itself and the unrelated DOCS_URL stay.
  expect(withCheckedCloud({ ...settings, LUMAVANE_WEB_URL: "web" })).toEqual({
    LUMAVANE_WEB_URL: "web",
    DOCS_URL: web,
  });
});

test("only the exact sign-in link counts, and the first one waits for its listener", () => {
  // There is one slash after the scheme, so the link has no host; the same path behind "//host" is
  // refused below.
  const link = "ai.lumavane.desktop:/oauth/callback?code=c&state=s";
  expect(parseDesktopAuthCallback(link)).toEqual({ code: "c", state: "s" });
  // Besides another host, path or scheme, a doubled parameter, a bare "#" and an empty code each
  // spoil the link.
  for (const wrong of [
    "ai.lumavane.desktop://host/oauth/callback?code=c&state=s",
    "ai.lumavane.desktop:/oauth/other?code=c&state=s",
    "https:/oauth/callback?code=c&state=s",
    `${link}&state=t`,
    `${link}#`,
    "ai.lumavane.desktop:/oauth/callback?code=&state=s",
  ])
    expect(parseDesktopAuthCallback(wrong), wrong).toBeNull();

  const router = new DesktopAuthCallbackRouter();
  // No listener is attached yet, so the link found among the arguments is held.
  expect(router.handleArguments(["--flag", link])).toBe(true);
  // Comes while the first link still waits, and must not replace it: "late" never shows up in the
  // result.
  router.handleUrl(link.replace("code=c", "code=late"));
  const got: string[] = [];
  // Attaching hands over the held link at once, which gives "c".
  const detachFirst = router.attach(({ code }) => got.push(code));
  router.attach(({ code }) => got.push(`second ${code}`));
  // The second listener has taken the place of the first by now, so this late detach must not
  // remove it.
  detachFirst();
  router.handleUrl(link);
  expect(got).toEqual(["c", "second c"]);
});
