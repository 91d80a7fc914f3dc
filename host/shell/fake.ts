/*
 * Plays the desktop shell in memory. What the host does outwardly, such as pushes, questions and
 * opened addresses, lands in plain arrays, while extra methods play the page, the user and the
 * system. createFakeShell makes one channel registry and one lifecycle and hands both to its
 * windows, so a page's invoke reaches the handlers on shell.channels, and a closing window reports
 * to the lifecycle that also runs the quit. Messages between page and host are copied, so neither
 * side can see later changes to the other's objects.
 */
import { decode, encode, type Parcel } from "../../bridge/transport/wire.ts";
import { createChannelRegistry, type DeliveringRegistry } from "./channel-registry.ts";
import { createEvent, isCancelled } from "./event.ts";
import { createLifecycle, type Lifecycle } from "./lifecycle.ts";
import type {
  MessageBoxOptions,
  Shell,
  ShellPage,
  ShellPort,
  ShellWindow,
  WantedWindow,
  WindowOptions,
} from "./types.ts";

/** A request with a port of its own, seen from the page's side. */
export interface FakePortRequest {
  channel: string;
  message: unknown;
  answer(message: unknown): void;
  close(): void;
  /** The host has closed its end. */
  isClosed(): boolean;
}

export interface FakePage extends ShellPage {
  /** Everything that the host pushed, oldest first. */
  pushes: { channel: string; args: unknown[] }[];
  portRequests: FakePortRequest[];
  /** What the page's bridge does: values are copied on both ways, as the real transport copies them. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /**
   * Unlike invoke, it gives no answer back.
   */
  send(channel: string, ...args: unknown[]): void;
  /** The page wants to leave for another document; false when the host refused. */
  navigate(url: string): boolean;
  /** Moves within the document: an address that differs only in its fragment or history state. */
  navigateInPlace(url: string): void;
  reload(): void;
  crash(): void;
}

export interface FakeWindow extends ShellWindow {
  page: FakePage;
  options: WindowOptions;
  /** How often the host brought it to the front. */
  focused: number;
  minimize(): void;
  hang(): void;
  /** Gone without a question, as when the browser ends by itself. */
  lose(): void;
  /** The page asks for a new window. */
  open(url: string, how?: Partial<WantedWindow>): void;
}

export interface FakeShellOptions {
  packaged?: boolean;
  version?: string;
  argv?: string[];
  userDataDir?: string;
  /** Another instance holds the lock. */
  taken?: boolean;
  /** Without a key store nothing can be encrypted. */
  keyStore?: boolean;
  fetch?: typeof fetch;
}

export interface FakeShell extends Shell {
  createWindow(options: WindowOptions): FakeWindow;
  windows: FakeWindow[];
  schemes: string[];
  external: string[];
  /** Whether each was open. */
  databasesAside: boolean[];
  errorBoxes: { title: string; text: string }[];
  questions: { parent: ShellWindow | null; options: MessageBoxOptions }[];
  /** Set it to answer the next questions; unset, a question can't be shown. */
  answer?: (options: MessageBoxOptions) => number | Promise<number>;
  /** What the next choice of a folder gives. */
  folder: string | null;
  /**
   * Asks the rule set last; before the first one, everything is refused.
   */
  allows(permission: string): boolean;
  secondInstance(argv: string[]): void;
  openUrl(url: string): void;
  activate(): void;
  /** Settles when the program has ended. */
  exited: Promise<void>;
  hasExited(): boolean;
}

/**
 * Counts across all shells of one test run of this module, so two pages don't share an id even
 * when their shells differ.
 */
let lastPageId = 0;

/**
 * The result has two methods more than a FakePage: show and destroy belong to the window that owns
 * the page. Listeners get the page's events in the same call that causes them, without a turn of
 * the event loop between.
 */
function createPage(channels: DeliveringRegistry): FakePage & { destroy(): void; show(url: string): void } {
  const willNavigate = createEvent<[url: string, cancel: () => void]>();
  const navigationStart = createEvent<[inPlace: boolean, mainFrame: boolean]>();
  const processGone = createEvent<[]>();
  const destroyed = createEvent<[]>();
  let url = "";
  let isDestroyed = false;
  const page = {
    id: ++lastPageId,
    pushes: [] as FakePage["pushes"],
    portRequests: [] as FakePortRequest[],
    url: () => url,
    isDestroyed: () => isDestroyed,
    letIn: async () => {},
    push(channel: string, ...args: unknown[]) {
      // Copied at the time of the push, so a test sees the values as they were then. Pushes to a
      // destroyed page vanish without an error.
      if (!isDestroyed) page.pushes.push({ channel, args: structuredClone(args) });
    },
    pushWithPort(channel: string, message: unknown): ShellPort {
      const { port, request } = createPort(channel, structuredClone(message));
      // The port of a destroyed page closes by itself, but only after the caller has received it
      // and could add its onClose listener. Closed at once, the event would reach nobody.
      if (isDestroyed) queueMicrotask(request.close);
      else page.portRequests.push(request);
      return port;
    },
    onWillNavigate: (listener: (url: string, cancel: () => void) => void) => void willNavigate.on(listener),
    onNavigationStart: (listener: (inPlace: boolean, mainFrame: boolean) => void) => void navigationStart.on(listener),
    onProcessGone: (listener: () => void) => void processGone.on(listener),
    // Hands back the function that removes the listener, which the other events here discard.
    onDestroyed: (listener: () => void) => destroyed.on(listener),
    // Being async, it turns a failed copy or a throwing call into a rejection, as the page would
    // meet it.
    invoke: async (channel: string, ...args: unknown[]) =>
      carried(await channels.call(page, channel, structuredClone(args))),
    send: (channel: string, ...args: unknown[]) => channels.deliver(page, channel, structuredClone(args)),
    navigate(next: string) {
      // All listeners are asked even after one has cancelled. A refusal leaves the address as it
      // was and starts no navigation.
      if (isCancelled((cancel) => willNavigate.emit(next, cancel))) return false;
      page.show(next);
      return true;
    },
    navigateInPlace(next: string) {
      // The address changes before the event, so a listener that calls url() reads the new one.
      // The same holds in show.
      url = next;
      navigationStart.emit(true, true);
    },
    // Starts a new document at the same address and, like load, doesn't ask the onWillNavigate
    // listeners.
    reload: () => page.show(url),
    // Only the event is sent: the page is not destroyed and can be reloaded.
    crash: () => void processGone.emit(),
    show(next: string) {
      url = next;
      navigationStart.emit(false, true);
    },
    destroy() {
      // A second call does nothing, so the destroyed event comes once at most.
      if (isDestroyed) return;
      isDestroyed = true;
      destroyed.emit();
    },
  };
  return page;
}

/** An answer as it arrives in the page, where the files of the host are blobs. */
async function carried(answer: unknown): Promise<unknown> {
  // encode fills this list with what travels beside the frame. decode needs the copies in the same
  // order, which Promise.all keeps.
  const parcels: Parcel[] = [];
  const frame = encode(answer, parcels);
  const copy = async (parcel: Parcel) =>
    parcel instanceof Blob ? new Blob([await parcel.arrayBuffer()]) : new Uint8Array(parcel).buffer;
  return decode(frame, await Promise.all(parcels.map(copy)));
}

/**
 * Both ends share one open flag, so whichever closes first closes the other too. The host's
 * onClose listeners hear it once, also when the host itself was the one to close.
 */
function createPort(channel: string, message: unknown): { port: ShellPort; request: FakePortRequest } {
  const messages = createEvent<[unknown]>();
  const closed = createEvent<[]>();
  let open = true;
  const close = () => {
    if (!open) return;
    open = false;
    closed.emit();
  };
  return {
    port: {
      onMessage: (listener) => void messages.on(listener),
      onClose: (listener) => void closed.on(listener),
      close,
    },
    request: {
      channel,
      message,
      // The value is copied only while the port is open; later answers are dropped.
      answer: (value) => void (open && messages.emit(structuredClone(value))),
      close,
      isClosed: () => !open,
    },
  };
}

/**
 * The window keeps no destroyed flag of its own but uses the page's, so the two end together. It
 * counts as open from its creation, before anything is loaded.
 */
function createFakeWindow(options: WindowOptions, channels: DeliveringRegistry, lifecycle: Lifecycle): FakeWindow {
  const page = createPage(channels);
  const closing = createEvent<[cancel: () => void]>();
  const closed = createEvent<[]>();
  const newWindow = createEvent<[wanted: WantedWindow]>();
  let minimized = false;
  let hanging = false;
  const window: FakeWindow = {
    page,
    options,
    focused: 0,
    load: page.show,
    onClose: (listener) => void closing.on(listener),
    onClosed: (listener) => void closed.on(listener),
    onNewWindow: (listener) => void newWindow.on(listener),
    isDestroyed: page.isDestroyed,
    isMinimized: () => minimized,
    restore() {
      minimized = false;
    },
    minimize() {
      minimized = true;
    },
    isHanging: () => hanging,
    hang() {
      hanging = true;
    },
    focus() {
      // Only counts: a minimized window stays so until restore is called.
      window.focused += 1;
    },
    close() {
      if (page.isDestroyed()) return;
      // A refusal goes to the lifecycle in place of a closing, because a running quit depends on
      // this answer.
      if (isCancelled((cancel) => closing.emit(cancel))) return lifecycle.closeRefused();
      window.lose();
    },
    lose() {
      // The page goes first, so onClosed listeners already find the window destroyed. The
      // lifecycle hears of it last, after those listeners have run.
      page.destroy();
      closed.emit();
      lifecycle.windowClosed(window);
    },
    // The values in how come last and win: { userGesture: false } plays a window that no click
    // asked for.
    open: (url, how) => void newWindow.emit({ url, name: "", userGesture: true, ...how }),
  };
  lifecycle.windows.add(window);
  return window;
}

/** The desktop shell in memory, for tests of everything that stands on it. */
export function createFakeShell(options: FakeShellOptions = {}): FakeShell {
  const channels = createChannelRegistry();
  const secondInstance = createEvent<[argv: string[]]>();
  const openUrl = createEvent<[url: string, preventDefault: () => void]>();
  const activate = createEvent<[]>();
  // The promise serves tests that wait for the end, the flag below those that check at once
  // whether it has come.
  const exit = Promise.withResolvers<void>();
  let exited = false;
  let allow = (_name: string) => false;
  // Where the real shell would end the process, this one only notes that it is over, so the test
  // can go on.
  const lifecycle = createLifecycle(() => {
    exited = true;
    exit.resolve();
  });
  const keyStore = options.keyStore ?? true;
  const shell: FakeShell = {
    packaged: options.packaged ?? true,
    version: options.version ?? "1.0.0",
    argv: options.argv ?? [],
    userDataDir: options.userDataDir ?? "/nowhere/lumavane",
    ready: async () => {},
    takeInstanceLock: () => !options.taken,
    onSecondInstance: (listener) => void secondInstance.on(listener),
    onOpenUrl: (listener) => void openUrl.on(listener),
    registerScheme: (scheme) => void shell.schemes.push(scheme),
    receivesLinks: true,
    quit: lifecycle.quit,
    onBeforeQuit: (listener) => void lifecycle.beforeQuit.on(listener),
    onAllWindowsClosed: (listener) => void lifecycle.allWindowsClosed.on(listener),
    onWillQuit: (listener) => void lifecycle.willQuit.on(listener),
    onActivate: (listener) => void activate.on(listener),
    windowCount: () => lifecycle.windows.size,
    setPermissionRule(rule) {
      allow = rule;
    },
    createWindow(windowOptions) {
      const window = createFakeWindow(windowOptions, channels, lifecycle);
      // The list keeps closed windows too, so a test can still look at them; windowCount asks the
      // lifecycle instead.
      shell.windows.push(window);
      return window;
    },
    channels,
    async messageBox(parent, question) {
      // Noted before the check for an answer, so a question that can't be shown is recorded as
      // well.
      shell.questions.push({ parent, options: question });
      if (!shell.answer) throw new Error("The question can't be shown");
      return shell.answer(question);
    },
    errorBox: async (title, text) => void shell.errorBoxes.push({ title, text }),
    pickFolder: async () => shell.folder,
    // push returns the new length, so the first call gives "/aside/1" and the second "/aside/2".
    setDatabaseAside: async (isOpen) => `/aside/${shell.databasesAside.push(isOpen)}`,
    openExternal: async (url) => void shell.external.push(url),
    secrets: {
      available: async () => keyStore,
      async encrypt(text) {
        if (!keyStore) throw new Error("No key store");
        // The same XOR undoes itself, which is all that decrypt does: "a" is 0x61, becomes 0x3b
        // and turns back into 0x61. The result differs from the plain text, so a test notices when
        // one is stored for the other.
        return new TextEncoder().encode(text).map((byte) => byte ^ 0x5a);
      },
      decrypt: async (data) => new TextDecoder().decode(data.map((byte) => byte ^ 0x5a)),
    },
    fetch: options.fetch ?? fetch,

    windows: [],
    schemes: [],
    external: [],
    databasesAside: [],
    errorBoxes: [],
    questions: [],
    folder: null,
    allows: (name) => allow(name),
    secondInstance: (argv) => void secondInstance.emit(argv),
    // The listener may call preventDefault, but it has no effect here.
    openUrl: (url) => void openUrl.emit(url, () => {}),
    activate: () => void activate.emit(),
    exited: exit.promise,
    hasExited: () => exited,
  };
  return shell;
}
