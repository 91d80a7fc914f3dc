import { fileURLToPath } from "node:url";
import { Program } from "../tests/support/program.ts";
import { buildProgram, isBuilt } from "./program-build.ts";

/** Takes the README's picture: a new project in the real program. */
const FILE = fileURLToPath(new URL("../docs/lumavane.png", import.meta.url));

if (!isBuilt()) await buildProgram();
const program = await Program.start();
try {
  const page = await program.page();
  await page.getByRole("button", { name: "新建项目" }).last().click();
  await page.getByRole("button", { name: "创建", exact: true }).click();
  await page.waitForTimeout(3000);
  await page.screenshot({ path: FILE });
} finally {
  await program.dispose();
}
process.exit();
