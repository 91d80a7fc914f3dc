/*
 * Feeds the two readers sample answers of the system tools, and isException lists of hosts,
 * without running a command. Both readers must come to the same shape: addresses reduced to
 * origins, plus a list of exceptions, or undefined when no usable proxy is left.
 */
import { expect, test } from "vitest";
import { isException, readMacProxy, readWindowsProxy } from "./system-proxy.ts";

/**
 * Lines end in CRLF, so a reader that kept the carriage return would fail on each value.
 */
const registry = (enabled: number, server: string, override = "") =>
  `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    CertificateRevocation    REG_DWORD    0x1
    ProxyEnable    REG_DWORD    0x${enabled}
    ProxyServer    REG_SZ    ${server}
    ProxyOverride    REG_SZ    ${override}
    User Agent    REG_SZ    Mozilla/4.0

HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings\\Zones
`.replaceAll("\n", "\r\n");

test("the settings of Windows", () => {
  const one = "http://127.0.0.1:7890";
  expect(readWindowsProxy(registry(1, "127.0.0.1:7890", "localhost;192.168.*; <local>"))).toEqual({
    http: one,
    https: one,
    exceptions: ["localhost", "192.168.*", "<local>"],
  });
  expect(readWindowsProxy(registry(1, "http=proxy:80;https=127.0.0.1:7890;socks=127.0.0.1:7891"))).toEqual({
    http: "http://proxy",
    https: one,
    exceptions: [],
  });
  // Switched off, only a socks server, no server, and no answer at all.
  for (const none of [registry(0, "127.0.0.1:7890"), registry(1, "socks=127.0.0.1:7891"), registry(1, ""), ""]) {
    expect(readWindowsProxy(none)).toBeUndefined();
  }
});

test("the settings of macOS", () => {
  const text = (enabled: number) => `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  ExcludeSimpleHostnames : 1
  FTPPassive : 1
  HTTPEnable : 0
  HTTPSEnable : ${enabled}
  HTTPSPort : 7890
  HTTPSProxy : 127.0.0.1
  SOCKSEnable : 0
}
`;
  // HTTPEnable is 0, so there is no http entry. ExcludeSimpleHostnames adds "<local>" behind the
  // listed hosts.
  expect(readMacProxy(text(1))).toEqual({
    https: "http://127.0.0.1:7890",
    exceptions: ["*.local", "169.254/16", "<local>"],
  });
  expect(readMacProxy(text(0))).toBeUndefined();
  expect(readMacProxy("<dictionary> {\n}\n")).toBeUndefined();
});

test("hosts that the settings leave out", () => {
  const exceptions = ["192.168.*", "*.lan", "169.254/16", "10.0.0.0/8", "<local>", "1.2.3.4/99"];
  const direct = ["192.168.1.5", "NAS.lan", "169.254.3.4", "10.200.0.1", "nas"];
  // "192a168.1.test" would slip through if the dots of "192.168.*" weren't escaped, and "[::1]"
  // has no dot but isn't a simple name either.
  const proxied = ["192.169.1.5", "lan.test", "169.255.0.1", "1.2.3.4", "11.0.0.1", "[::1]", "192a168.1.test"];
  // Comparing the filtered list with an empty one makes a failure show the hosts that went wrong.
  expect(direct.filter((host) => !isException(host, exceptions))).toEqual([]);
  expect(proxied.filter((host) => isException(host, exceptions))).toEqual([]);
});
