import type { Page } from "playwright";
import type { Point } from "../../web/src/types/canvas.ts";

/** What a person does in the first minutes with the program, in English. */
export class FirstMinutes {
  readonly page: Page;

  constructor(page: Page) {
    this.page = page;
  }

  button(name: string) {
    return this.page.getByRole("button", { name, exact: true });
  }

  async speakEnglish(): Promise<void> {
    await this.page.evaluate(() => localStorage.setItem("lumavane:locale", "en-US"));
    await this.page.reload();
  }

  /** Adds a provider with the models that its service lists. Its editor stays open. */
  async enterKey(key: string): Promise<void> {
    await this.button("Settings").click();
    await this.page.getByRole("menuitem", { name: "Models & API" }).click();
    await this.button("Add provider").click();
    await this.page.getByRole("menuitem", { name: "Custom provider" }).click();
    await this.page.getByLabel("API Key").fill(key);
    await this.button("Select models").click();
    await this.button("Fetch model list").click();
    await this.button("Select all in this list").click();
    await this.button("Confirm").click();
  }

  async saveKey(): Promise<void> {
    await this.button("Save").click();
    await this.button("Close").click();
  }

  /** From any page. */
  async createCanvas(): Promise<void> {
    await this.page.getByRole("link", { name: "Start Creating" }).click();
    await this.button("Start with Canvas").click();
    await this.putAgentAway();
  }

  /** Leaves the canvas the whole window; the agent's panel is there again after each start. */
  async putAgentAway(): Promise<void> {
    await this.button("Add node").waitFor();
    const openPanel = this.page.getByRole("button", { name: "Close Agent", pressed: true });
    if (await openPanel.isVisible()) await openPanel.click();
    await this.page.waitForFunction(() => document.querySelector("[data-slot=agent-dock]")?.clientWidth === 0);
  }

  /** A press on a button that is still moving can miss it. */
  async openSidebar(): Promise<void> {
    await this.page.getByRole("navigation").hover();
    await this.page.waitForFunction(() => {
      const bar = document.querySelector("[data-slot=app-sidebar]");
      return bar?.getAttribute("data-collapsed") === "false" && bar.getBoundingClientRect().width === 240;
    });
  }

  /** A new node can be written into at once. */
  async describePicture(at: Point, prompt: string): Promise<void> {
    await this.page.mouse.dblclick(at.x, at.y);
    await this.page.getByRole("menuitem", { name: "Image", exact: true }).click();
    await this.describe("Describe the image you want to generate", prompt);
  }

  /** Pulls a line from the picture to a free place, and chooses what to make there. */
  async pullFromPicture(at: Point, choice: string): Promise<void> {
    const picture = this.page.locator("[data-node-type=image]");
    // The view follows a picture that has just come. A press that misses its dot meanwhile drags it out of the window.
    for (let before = "", now = "moving"; before !== now; await this.page.waitForTimeout(700)) {
      before = now;
      now = JSON.stringify(await picture.boundingBox());
    }
    const entry = this.page.getByRole("menuitem", { name: choice });
    // Whoever misses the dot, which goes with the pointer, tries again.
    for (let isOpen = false; !isOpen; ) {
      await picture.locator("[data-handle=source]").hover();
      await this.page.mouse.down();
      await this.page.mouse.move(at.x, at.y, { steps: 10 });
      await this.page.mouse.up();
      isOpen = await entry.waitFor({ timeout: 3000 }).then(
        () => true,
        () => false,
      );
      if (!isOpen) await picture.hover();
    }
    await entry.click();
  }

  async describeFilm(at: Point, prompt: string): Promise<void> {
    await this.pullFromPicture(at, "Generate video");
    await this.describe("Describe the video you want to generate", prompt);
  }

  private async describe(box: string, prompt: string): Promise<void> {
    await this.page.locator(`[role=textbox][aria-label="${box}"]:focus`).waitFor();
    await this.page.keyboard.type(prompt);
  }
}
