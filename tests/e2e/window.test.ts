/*
 * Drives one running program through its page and checks what its window allows, from origin and
 * theme to navigation, permissions and scripts. The tests share the program that beforeAll starts,
 * so stored settings, init scripts and added frames of one test are still there for the next.
 * Functions given to page.evaluate run inside the page and can't see variables of the test, so
 * values go in as arguments and come back as plain data.
 */
import { mkdir, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Frame } from "playwright";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { Program, pressLast } from "../support/program.ts";

describe("the program's window", () => {
  let program: Program;
  beforeAll(async () => {
    program = await Program.start();
  });
  afterAll(() => program.dispose());

  test("shows the page on its own origin, in Chinese, dark, with a blank title", async () => {
    const page = await program.page();
    // A name under localhost counts as trustworthy to the browser even over plain http, which is
    // how secure can be true below.
    expect(page.url()).toBe("http://app.lumavane.localhost/");
    const look = () =>
      page.evaluate(() => ({
        secure: isSecureContext,
        language: document.documentElement.lang,
        theme: document.documentElement.className,
        title: document.title,
        bridge: Object.isFrozen(window.lumavane),
      }));
    // The expected title is one zero-width space, so it looks blank but isn't an empty string.
    await expect.poll(look).toEqual({ secure: true, language: "zh-CN", theme: "dark", title: "\u200b", bridge: true });
  });

  test("is light or dark before the page's own code runs", async () => {
    const page = await program.page();
    // An init script takes effect from the next navigation on, so the note is first taken at the
    // reload in firstLook.
    await page.addInitScript(() => {
      // The first change of state comes after the document, and before its modules.
      const note = () => sessionStorage.setItem("test:first", document.documentElement.className || "light");
      document.addEventListener("readystatechange", note, { once: true });
    });
    const firstLook = async (stored: string) => {
      await page.evaluate((text) => localStorage.setItem("lumavane:theme_store", text), stored);
      await page.reload();
      return page.evaluate(() => sessionStorage.getItem("test:first"));
    };
    // A known theme is used, while an unknown spelling and a text that isn't JSON both end in
    // dark. An empty class name is noted as light.
    expect(await firstLook('{"state":{"theme":"light"},"version":0}')).toBe("light");
    expect(await firstLook('{"state":{"theme":"Light"},"version":0}')).toBe("dark");
    expect(await firstLook("{")).toBe("dark");
  });

  test("gives the bridge to the page alone, not to frames in it", async () => {
    const page = await program.page();
    const inFrame = await page.evaluate(async () => {
      const frame = document.createElement("iframe");
      const html = "<script>parent.postMessage(typeof window.lumavane, '*')</script>";
      frame.src = URL.createObjectURL(new Blob([html], { type: "text/html" }));
      // Listening starts before the frame is added, so its message can't be missed.
      const answer = new Promise((resolve) => addEventListener("message", ({ data }) => resolve(data), { once: true }));
      document.body.append(frame);
      const empty = document.body.appendChild(document.createElement("iframe"));
      const inEmpty = typeof (empty.contentWindow as Window & typeof globalThis).lumavane;
      return [
        await Promise.race([answer, new Promise((resolve) => setTimeout(resolve, 1000, "script refused"))]),
        inEmpty,
      ];
    });
    // Two answers pass: undefined from a script that ran, or the text of the one-second timer when
    // none ran. The type object would mean that the frame has the bridge.
    expect(inFrame[0]).not.toBe("object");
    expect(inFrame[1]).toBe("undefined");
  });

  test("stays on the page and opens no other window", async () => {
    const page = await program.page();
    const windows = page.context().pages().length;
    await page.evaluate(() => {
      (globalThis as { stays?: boolean }).stays = true;
      window.open("https://example.invalid/");
    });
    // One address is on another origin and one on the page's own, since leaving for another
    // document of the same origin must fail too.
    for (const address of ["https://example.invalid/", "http://app.lumavane.localhost/favicon.svg"]) {
      await page.evaluate((href) => {
        location.href = href;
      }, address);
      // Without this wait the poll could pass at once on the old address, before the navigation
      // had begun.
      await page.waitForTimeout(200);
      await expect.poll(() => page.url()).toBe("http://app.lumavane.localhost/");
    }
    expect(page.context().pages()).toHaveLength(windows);
    expect(await page.evaluate(() => typeof window.lumavane)).toBe("object");
  });

  test("has nothing before its first screen, and starts no other program", async () => {
    const page = await program.page();
    for (const leave of [() => history.back(), () => location.assign("mailto:a@b.test")]) {
      await page.evaluate(leave);
      await page.waitForTimeout(300);
      // A bridge of type object shows that the program's page is still there after the attempt to
      // leave it.
      expect(await page.evaluate(() => typeof window.lumavane)).toBe("object");
    }
    const allowed = await page.evaluate(() =>
      (document as Document & { featurePolicy: { allowedFeatures(): string[] } }).featurePolicy.allowedFeatures(),
    );
    const choosers = ["display-capture", "hid", "publickey-credentials-get", "serial", "usb"];
    expect(choosers.filter((name) => allowed.includes(name))).toEqual([]);
    // Guards against an empty list, with which the check above would pass without proving
    // anything.
    expect(allowed).toContain("fullscreen");
  });

  test("keeps from the browser what would end the page's requests, also where a frame has the keyboard", async () => {
    const page = await program.page();
    await page.evaluate(() => {
      const frame = document.createElement("iframe");
      frame.name = "written";
      frame.src = "/plugins/frame.html";
      // Without allow-same-origin the frame gets an opaque origin, so the message to it needs the
      // target *. Its events don't bubble to the page around it, so the refusal has to work inside
      // the frame itself.
      frame.setAttribute("sandbox", "allow-scripts");
      frame.addEventListener("load", () => frame.contentWindow?.postMessage("<p>written</p>", "*"), { once: true });
      document.body.append(frame);
    });
    const refused = (frame: Frame | null) =>
      frame?.evaluate(() => {
        const given = { bubbles: true, cancelable: true };
        const key = (keyCode: number, ctrlKey = false) =>
          new KeyboardEvent("keydown", { ...given, keyCode, ctrlKey } as KeyboardEventInit);
        const menu = () => new MouseEvent("contextmenu", given);
        const field = (type: string) =>
          document.body.appendChild(Object.assign(document.createElement("input"), { type }));
        const [s, f5] = [83, 116];
        const events = { save: key(s, true), reload: key(f5), letter: key(s), menu: menu() };
        // Yields the name of a refused event and false for one let through. Ctrl+S, F5 and the
        // menu are refused but a plain S isn't, which gives save, reload, false, menu. A text
        // field keeps its menu, so of the two fields the checkbox alone adds its name.
        const isRefused = ([name, event]: [string, Event]) => !document.body.dispatchEvent(event) && name;
        return [
          ...Object.entries(events).map(isRefused),
          ...["text", "checkbox"].filter((type) => !field(type).dispatchEvent(menu())),
        ];
      });
    // Functions instead of frames, so each poll looks the frame up anew; while it is missing,
    // refused gives undefined and the poll goes on.
    for (const frame of [() => page.mainFrame(), () => page.frame("written")]) {
      await expect.poll(() => refused(frame())).toEqual(["save", "reload", false, "menu", "checkbox"]);
    }
  });

  test("lets the user choose a folder, and no name of one stands in a command line", async () => {
    const folder = join(program.home, "Geheim & <b>", "内层");
    await mkdir(folder, { recursive: true });
    const page = await program.page();
    // Not awaited here: the choice is made in the dialog below, and waiting for it first would
    // block the test.
    const chosen = page.evaluate(() => window.lumavane?.skills.pickFolder());
    const dialog = await program.dialog("选择文件夹");
    await dialog.getByRole("button", { name: "Geheim & <b>" }).click();
    await dialog.getByRole("button", { name: "内层" }).click();
    // Numeric names in /proc are the running processes on Linux. They are read while the dialog is
    // open, when a helper started with the folder's name would show it.
    const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
    // A process may end between the listing and the reading; it then counts as an empty command
    // line.
    const commands = await Promise.all(pids.map((pid) => readFile(`/proc/${pid}/cmdline`, "utf8").catch(() => "")));
    expect(commands.filter((command) => command.includes("Geheim"))).toEqual([]);
    await pressLast(dialog.getByRole("button", { name: "选择此文件夹" }));
    expect(await chosen).toBe(folder);
  });

  test("refuses what a page could ask the browser for, except what the program needs", async () => {
    const page = await program.page();
    const states = await page.evaluate(async () => {
      const refused = ["camera", "microphone", "notifications", "geolocation", "clipboard-read", "accelerometer"];
      const names = [...refused, "persistent-storage"];
      const query = async (name: string) => (await navigator.permissions.query({ name } as PermissionDescriptor)).state;
      return Object.fromEntries(await Promise.all(names.map(async (name) => [name, await query(name)])));
    });
    expect(states).toEqual({
      camera: "denied",
      microphone: "denied",
      notifications: "denied",
      geolocation: "denied",
      "clipboard-read": "denied",
      accelerometer: "denied",
      "persistent-storage": "granted",
    });
    // Fullscreen needs a recent user gesture, and writing to the clipboard needs a focused page; a
    // real click gives both.
    await page.locator("body").click({ position: { x: 700, y: 20 } });
    const works = await page.evaluate(async () => {
      await navigator.clipboard.writeText("copied");
      await document.documentElement.requestFullscreen();
      const full = document.fullscreenElement !== null;
      await document.exitFullscreen();
      return [full, await navigator.storage.persist()];
    });
    expect(works).toEqual([true, true]);
  });

  test("runs no script that isn't the program's own", async () => {
    const page = await program.page();
    const ran = await page.evaluate(async () => {
      const own = (text: string) => URL.createObjectURL(new Blob([text], { type: "text/javascript" }));
      const run = (script: Partial<HTMLScriptElement>) =>
        new Promise((resolve) => {
          const element = Object.assign(document.createElement("script"), script);
          element.onload = element.onerror = resolve;
          document.body.append(element);
          // An inline script runs while it is appended, or is refused, and fires no load event, so
          // waiting for one could hang.
          if (script.textContent) resolve(null);
        });
      await run({ textContent: "globalThis.inline = true" });
      // Plug-ins and users' model scripts are modules of this kind.
      await run({
        type: "module",
        src: own("globalThis.plugin = true; new Function('globalThis.evaluated = true')()"),
      });
      const worker = new Worker(own("postMessage('worker')"));
      const answer = await new Promise((resolve) => {
        worker.onmessage = ({ data }) => resolve(data);
        worker.onerror = () => resolve(null);
      });
      const global = globalThis as { inline?: boolean; plugin?: boolean; evaluated?: boolean };
      return { inline: global.inline, evaluated: global.evaluated, plugin: global.plugin, answer };
    });
    // The module sets plugin before it tries new Function, so plugin true with evaluated undefined
    // shows that the module ran and that building code from text was refused.
    expect(ran).toEqual({ inline: undefined, evaluated: undefined, plugin: true, answer: "worker" });
  });

  test("comes back from an address that asks no server", async () => {
    const page = await program.page();
    await page.evaluate(() => {
      location.href = "about:blank";
    });
    // The page may be back before the blank address is seen, so a failure here isn't an error.
    await page.waitForURL("about:blank").catch(() => {});
    // An evaluation can be cut off by the navigation; the empty text makes the poll try again.
    await expect.poll(() => page.evaluate(() => typeof window.lumavane).catch(() => "")).toBe("object");
  });
});
