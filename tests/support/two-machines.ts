/*
 * Drives two installations of the program through their pages against one WebDAV server, so that
 * tests can see what a sync carries from one to the other. startTwoMachines starts the server and
 * both machines, enters the server's address in each, and returns a round that syncs them in turn.
 * The steps of a Machine click, type and change the route, while projects and holds read what is
 * stored instead of what the screen shows. Whoever starts the pair must dispose of it at the end.
 */
import type { Locator, Page } from "playwright";
import type { Project } from "../../web/src/types/canvas.ts";
import { FirstMinutes } from "./first-minutes.ts";
import { Program, type ProgramOptions } from "./program.ts";
import { storedProjects } from "./stored.ts";
import { startWebdavServer, WEBDAV_USER, type WebdavServer } from "./webdav-server.ts";

/** One of the machines of a user who speaks English. */
export class Machine {
  readonly program: Program;
  /**
   * A restart gives a new page and so a new object here; a page or locator taken before it belongs
   * to the old one.
   */
  user: FirstMinutes;

  private constructor(program: Program, page: Page) {
    this.program = program;
    this.user = new FirstMinutes(page);
  }

  static async start(options?: ProgramOptions): Promise<Machine> {
    const program = await Program.start(options);
    const machine = new Machine(program, await program.page());
    await machine.user.speakEnglish();
    return machine;
  }

  get page(): Page {
    return this.user.page;
  }

  /** Also after a kill. */
  async restart(): Promise<void> {
    this.user = new FirstMinutes(await this.program.restart());
  }

  /** Lets the page's clock go wrong until the next start. */
  async setClockBack(milliseconds: number): Promise<void> {
    // The script runs at each page load before the page's own scripts, so no code there sees the
    // real clock first.
    await this.page.addInitScript((back) => {
      // Kept before Date is replaced; looked up later, it would be the shifted version, which
      // would then call itself.
      const now = Date.now;
      globalThis.Date = class extends Date {
        constructor(...given: [number]) {
          // Only a date without arguments is shifted: with 60,000 given, new Date() lies a minute
          // back, but new Date(0) is still the start of 1970.
          super(...(given.length > 0 ? given : ([now() - back] as [number])));
        }
        static override now = () => now() - back;
      } as DateConstructor;
    }, milliseconds);
    // The page that is open now was loaded before the script was added and keeps the right clock
    // until it loads again.
    await this.page.reload();
  }

  /** To a route, like "/projects". */
  async goTo(route: string): Promise<void> {
    // Changing only the hash moves to the route without loading the page again.
    await this.page.evaluate((hash) => {
      location.hash = hash;
    }, route);
  }

  async openCanvas(title: string): Promise<void> {
    // The title is looked up in the stored projects to get both ids for the route; when several
    // canvases have the same title, the first one is opened.
    const places = (await this.projects()).flatMap(({ id, canvases }) =>
      canvases.filter((canvas) => canvas.title === title).map((canvas) => `/canvas/${id}/${canvas.id}`),
    );
    if (!places[0]) throw new Error(`There is no canvas "${title}"`);
    await this.goTo(places[0]);
    await this.user.putAgentAway();
  }

  async createProject(title: string): Promise<void> {
    await this.goTo("/projects");
    await this.user.button("New project").last().click();
    await this.page.getByPlaceholder("Project name").fill(title);
    await this.page.keyboard.press("Enter");
    await this.user.putAgentAway();
  }

  /** A text node on the open canvas. */
  async write(text: string): Promise<void> {
    await this.user.button("Add node").click();
    await this.page.getByRole("menuitem", { name: "Text", exact: true }).click();
    await this.page.getByText("Double-click to edit text").dblclick();
    await this.page.keyboard.type(text);
    await this.page.keyboard.press("Escape");
  }

  /** What a button asks a file for. */
  async upload(button: Locator, name: string, mimeType: string, buffer: Buffer): Promise<void> {
    // The wait begins before the click, or the chooser could open before anything listens for it.
    const [chooser] = await Promise.all([this.page.waitForEvent("filechooser"), button.click()]);
    await chooser.setFiles({ name, mimeType, buffer });
  }

  async openSync(): Promise<void> {
    await this.user.button("Settings").click();
    await this.page.getByRole("menuitem", { name: "Models & API" }).click();
    await this.user.button("WebDAV").click();
  }

  async enterServer(url: string, { username, password } = WEBDAV_USER): Promise<void> {
    await this.openSync();
    await this.page.getByLabel("WebDAV URL").fill(url);
    await this.page.getByLabel("Username").fill(username);
    await this.page.getByLabel("Password / app password").fill(password);
    await this.user.button("Close").click();
  }

  /** Syncs from the settings, and answers what stands there at the end; they stay open. */
  async trySync(): Promise<string> {
    await this.openSync();
    const syncNow = this.user.button("Sync now");
    await syncNow.click();
    // This matches only while the button is enabled, so reading the text waits until the sync has
    // given the button back; without a time limit, since a sync may take long.
    const end = syncNow.and(this.page.locator(":enabled")).locator("xpath=following-sibling::span");
    return end.innerText({ timeout: 0 });
  }

  async sync(): Promise<void> {
    const end = await this.trySync();
    // The text beside the button is the only sign of success, so any other text is thrown as the
    // reason.
    if (end !== "Sync complete") throw new Error(`The sync failed: ${end}`);
    await this.user.button("Close").click();
  }

  /** As they are kept: what was changed since the last sync may come some seconds later. */
  projects = (): Promise<Project[]> => storedProjects(this.page);

  /** A line for each canvas: its project, its title, and what its nodes say or are called. */
  async holds(): Promise<string[]> {
    return (await this.projects())
      .flatMap((project) =>
        project.canvases.map(({ title, nodes }) => {
          // A text node gives its content, or its title when it is empty; others give their title.
          // Sorting makes two machines comparable whatever the order: "Film / Scene: Hello, Image
          // 1".
          const named = nodes.map((node) => (node.type === "text" && node.metadata.content) || node.title);
          return `${project.title} / ${title}: ${named.sort().join(", ")}`;
        }),
      )
      .sort();
  }
}

export interface TwoMachines {
  a: Machine;
  b: Machine;
  server: WebdavServer;
  /** A sync on A, on B, and on A again. */
  round(): Promise<void>;
  dispose(): Promise<void>;
}

/** Two installations that know the same server. */
export async function startTwoMachines(options?: ProgramOptions): Promise<TwoMachines> {
  const server = await startWebdavServer();
  // Waits for both even if one fails: otherwise the other would go on running with nobody left to
  // dispose of it.
  const starts = await Promise.allSettled([Machine.start(options), Machine.start(options)]);
  const machines = starts.flatMap((start) => (start.status === "fulfilled" ? [start.value] : []));
  // Also used when the start fails, so it takes whichever machines did start; the server goes
  // last, when no program can still be talking to it.
  const dispose = async () => {
    await Promise.all(machines.map(({ program }) => program.dispose()));
    await server.stop();
  };
  const [a, b] = machines;
  try {
    for (const start of starts) if (start.status === "rejected") throw start.reason;
    if (!a || !b) throw new Error("The machines don't start");
    await Promise.all([a.enterServer(server.url), b.enterServer(server.url)]);
  } catch (error) {
    await dispose();
    throw error;
  }
  const round = async () => {
    // A sends, B takes that and sends its own, and the second turn of A fetches what B added.
    for (const machine of [a, b, a]) await machine.sync();
  };
  return { a, b, server, round, dispose };
}
