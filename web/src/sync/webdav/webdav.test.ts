/*
 * Checks the parts of WebDAV that need no server: addresses, the login header, and how manifests
 * are written and recognised. The reader tells a cut manifest from a foreign one by its exact
 * layout, so the last two tests belong together: jsonParts must keep the two-space form of
 * JSON.stringify.
 */
import { expect, test } from "vitest";
import { jsonParts } from "../run/write-manifest.ts";
import { authorization, fileAddress, folderAddress } from "./address.ts";
import { manifestOf, readManifestText } from "./manifest.ts";

const config = {
  url: " https://dav.test/root// ",
  username: "",
  password: "",
  directory: " /backup/ ",
  lastSyncedAt: "",
};

test("addresses stay below the user's folder, whatever a path holds", () => {
  expect(fileAddress(config, "canvas/manifest.json")).toBe("https://dav.test/root/backup/canvas/manifest.json");
  expect(fileAddress(config, "/a b/#1?.png")).toBe("https://dav.test/root/backup/a%20b/%231%3F.png");
  expect(fileAddress(config, "../../etc/./x")).toBe("https://dav.test/root/backup/etc/x");
  expect(folderAddress(config, [])).toBe("https://dav.test/root/");
  // Without its scheme the web site would send the password to its own server.
  expect(folderAddress({ ...config, url: "dav.test/root" }, [])).toBe("https://dav.test/root/");
});

test("a name or password of any letters goes out as its bytes, and none as nothing", () => {
  expect(authorization(config)).toEqual({});
  // The empty name leaves only the colon, and the two characters take three UTF-8 bytes each:
  // seven bytes go into Base64.
  expect(authorization({ ...config, password: "密码" })).toEqual({ Authorization: "Basic OuWvhueggQ==" });
});

test("a manifest cut at any place counts as none; what others wrote there stops the domain", () => {
  const files = [{ storageKey: "image:a", path: "canvas/files/a", mimeType: "image/png", bytes: 1 }];
  // In JSON the title's line break is an escape, so a cut right behind it doesn't look like the
  // closing bracket on its own line.
  const manifest = manifestOf("canvas", { projects: [{ title: "}\n}" }] }, files, "2026-01-01T00:00:00.000Z");
  const text = [...jsonParts(manifest)].join("");
  const whole = { exportedAt: "2026-01-01T00:00:00.000Z", data: { projects: [{ title: "}\n}" }] }, files };
  expect(readManifestText(text, "canvas")).toEqual(whole);
  expect(readManifestText(`${text}\n`, "canvas")).toEqual(whole);
  // Takes every length from 0 to one short of the whole, the empty text included.
  const cuts = Array.from(text, (_, length) => readManifestText(text.slice(0, length), "canvas"));
  expect(new Set(cuts)).toEqual(new Set(["none"]));
  expect(readManifestText(`${text.slice(0, 90)}${"\0".repeat(90)}`, "canvas")).toBe("none");

  // The third names no domain, and the last two no longer begin like a manifest.
  const foreign = ["<html>sign in</html>", "[]", '{"app":"lumavane"}', text.replace("{", "{,"), `${text}x`.slice(1)];
  for (const other of foreign) expect(readManifestText(other, "canvas"), other).toBe("foreign");
  expect(readManifestText(text, "assets")).toBe("foreign");
});

test("a manifest that is written in parts has the text of a whole one", () => {
  // Undefined fields vanish, but undefined items of a list become null.
  const nothing = { a: undefined, b: [], c: {}, d: { e: undefined }, f: [undefined, null] };
  const nodes = [{ title: 'a\n"b"', metadata: { deep: [{ er: [1, { x: [] }] }] } }, nothing];
  const value = { data: { projects: [{ canvases: [{ nodes }, nothing] }, 1, "x"] }, nothing };
  expect([...jsonParts(value)].join("")).toBe(JSON.stringify(value, null, 2));
});
