import type { BrowserCommand } from "vitest/node";
import "@vitest/browser-playwright";

declare module "vitest/browser" {
  interface BrowserCommands {
    movePointerOut: () => Promise<void>;
  }
}

/** What appears under a pointer is told so, also where an earlier test has left it. */
export const movePointerOut: BrowserCommand<[]> = ({ page }) => page.mouse.move(-1, -1);
