import { writeFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright";
import { startStandIns } from "../tests/stand-ins/server.ts";
import { CHROMIUM } from "../tests/support/chromium.ts";
import { FirstMinutes } from "../tests/support/first-minutes.ts";
import { Program } from "../tests/support/program.ts";
import { buildProgram, isBuilt } from "./program-build.ts";

/** Takes the README's picture: someone's first minutes in the real program, and what they lead to. */
const FILE = fileURLToPath(new URL("../docs/lumavane.png", import.meta.url));
const PICTURE = "A quiet bay at dawn";
const FILM = "The sun comes up";

/** What matters in a step: the editor at the right edge, or a node with its panel. */
const EDITOR = { x: 720, y: 0, width: 720, height: 760 };
const PICTURE_NODE = { x: 100, y: 88, width: 641, height: 677 };
const FILM_NODE = { ...PICTURE_NODE, x: 729 };

const steps: Buffer[] = [];

async function play(program: Program): Promise<Buffer> {
  const user = new FirstMinutes(await program.page());
  const { page } = user;
  const look = async (clip?: typeof EDITOR) => {
    // Nothing is pointed at, notices go, and everything that moves comes to rest.
    await page.mouse.move(1430, 880);
    await page.waitForTimeout(4500);
    return page.screenshot({ clip });
  };
  await user.speakEnglish();
  await user.enterKey("any text");
  steps.push(await look(EDITOR));
  await user.saveKey();
  await user.createCanvas();
  await user.describePicture({ x: 420, y: 300 }, PICTURE);
  steps.push(await look(PICTURE_NODE));
  await user.button("Generate").click();
  await page.locator("[data-node-type=image] .node-content img").waitFor();
  await user.button("Generate").waitFor();
  steps.push(await look(PICTURE_NODE));
  await user.describeFilm({ x: 1050, y: 300 }, FILM);
  await user.button("Generate").click();
  await page.getByText("elapsed").waitFor();
  steps.push(await page.screenshot({ clip: FILM_NODE }));
  await page.locator("video").waitFor({ timeout: 60_000 });
  return look();
}

/** What it leads to stands large above the strip of its steps. */
async function arrange(result: Buffer): Promise<Buffer> {
  const image = (picture: Buffer) => `<img src="data:image/png;base64,${picture.toString("base64")}">`;
  const browser = await chromium.launch(CHROMIUM);
  try {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
    await page.setContent(`
      <style>
        body { margin: 0; display: grid; grid-template-columns: repeat(${steps.length}, 1fr); gap: 12px; }
        img { width: 100%; display: block; border-radius: 10px; }
        img:first-child { grid-column: 1 / -1; }
      </style>
      ${[result, ...steps].map(image).join("")}`);
    return await page.screenshot({ fullPage: true, omitBackground: true });
  } finally {
    await browser.close();
  }
}

if (!isBuilt()) await buildProgram();
const standIns = await startStandIns();
const program = await Program.start({ env: { SERVICE_openai: standIns.url } });
try {
  await writeFile(FILE, await arrange(await play(program)));
} finally {
  await program.dispose();
  await standIns.close();
}
process.exit();
