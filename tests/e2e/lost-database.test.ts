import { readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { FirstMinutes } from "../support/first-minutes.ts";
import { Program } from "../support/program.ts";

/** The browser finds out at its next start, and then deletes the whole database. */
async function damageDatabase(home: string): Promise<void> {
  const folder = join(
    home,
    ".config/lumavane/browser/Default/IndexedDB/http_app.lumavane.localhost_0.indexeddb.leveldb",
  );
  const log = (await readdir(folder)).find((name) => name.endsWith(".log"));
  if (!log) throw new Error("The database has no log");
  const bytes = await readFile(join(folder, log));
  bytes[20] = (bytes[20] ?? 0) ^ 1;
  await writeFile(join(folder, log), bytes);
}

test("one damaged byte in the browser's database costs no project, not even of the last seconds", async () => {
  const program = await Program.start();
  try {
    const user = new FirstMinutes(await program.page());
    await user.speakEnglish();
    for (const title of ["First film", "Second film"]) {
      await user.page.getByRole("link", { name: "All projects" }).click();
      await user.button("New project").first().click();
      await user.page.getByRole("dialog").getByRole("textbox").first().fill(title);
      await user.button("Create").click();
      await user.button("Add node").waitFor();
    }
    await user.page.evaluate(() => {
      addEventListener(
        "beforeunload",
        () => void window.lumavane?.textCopies.keep("large", new Uint8Array(30_000_000)),
      );
    });
    await user.page.close({ runBeforeUnload: true });
    expect(await program.ended()).toBe(0);
    expect((await stat(join(program.home, ".config/lumavane/copies/large.json"))).size).toBe(30_000_000);

    await damageDatabase(program.home);
    const page = await program.restart();
    const notice = page.locator("[data-sonner-toast]", { hasText: "restored from a backup" });
    await notice.first().waitFor();
    expect(await notice.count()).toBe(1);
    await page.getByRole("link", { name: "All projects" }).click();
    for (const title of ["First film", "Second film"]) await page.getByRole("link", { name: title }).waitFor();
  } finally {
    await program.dispose();
  }
});
