/** The desktop shell as the host sees it. Host code and its tests get one handed in. */
export interface Shell {
  /** Development runs are not packaged. */
  packaged: boolean;
  version: string;
  /** May hold a sign-in callback link. */
  argv: string[];
  userDataDir: string;
  ready(): Promise<void>;

  /** Synchronous, before ready; false: another one runs. */
  takeInstanceLock(): boolean;
  onSecondInstance(listener: (argv: string[]) => void): void;
  onOpenUrl(listener: (url: string, preventDefault: () => void) => void): void;
  /** Packaged runs only. */
  registerScheme(scheme: string): void;
  /** Whether the system can bring links of such a scheme to the program. Sign-ins come back so. */
  receivesLinks: boolean;

  /** beforeQuit, then each window's close, then willQuit, then exit. */
  quit(): void;
  /** Also for a quit that the system asks for. */
  onBeforeQuit(listener: (cancel: () => void) => void): void;
  onAllWindowsClosed(listener: () => void): void;
  /** The program ends when everything that these began has settled. */
  onWillQuit(listener: () => void | Promise<void>): void;
  onActivate(listener: () => void): void;
  windowCount(): number;

  setPermissionRule(allow: (name: string) => boolean): void;
  createWindow(options: WindowOptions): ShellWindow;
  channels: ChannelRegistry;
  /** The index of the chosen button; rejects when the question can't be shown. */
  messageBox(parent: ShellWindow | null, options: MessageBoxOptions): Promise<number>;
  /** Works with no window open. Settles when it was read, or at once when it can't be shown; never rejects. */
  errorBox(title: string, text: string): Promise<void>;
  pickFolder(parent: ShellWindow | null, words: FolderWords): Promise<string | null>;
  openExternal(url: string): Promise<void>;
  /** Keeps the pages' database as it is now, and tells where. They begin an empty one, unless it is open. */
  setDatabaseAside(isOpen: boolean): Promise<string>;
  secrets: SecretBox;
  /** Follows the system's proxy settings. */
  fetch: typeof fetch;
}

/** The first call may wait for the user, who is asked to unlock the system's key store. */
export interface SecretBox {
  available(): Promise<boolean>;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(data: Uint8Array): Promise<string>;
}

export interface WindowOptions {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  backgroundColor: string;
  /** The system draws no title bar; the page draws its own drag strip. */
  hiddenTitleBar?: boolean;
  /** The page has them before any of its code runs. */
  keptSettings?: string;
}

export interface FolderWords {
  title: string;
  cancel: string;
  choose: string;
}

export interface MessageBoxOptions {
  type: "question" | "warning" | "error" | "info";
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultId?: number;
  cancelId?: number;
}

export interface ShellWindow {
  page: ShellPage;
  load(url: string): void;
  /** The user's close and our own close(): both can be cancelled. */
  onClose(listener: (cancel: () => void) => void): void;
  onClosed(listener: () => void): void;
  /** A new window is always denied; the listener only hears what was to open. */
  onNewWindow(listener: (wanted: WantedWindow) => void): void;
  isDestroyed(): boolean;
  isMinimized(): boolean;
  /** The page has been asked, and hasn't answered for long. */
  isHanging(): boolean;
  restore(): void;
  focus(): void;
  close(): void;
}

/** A window that the page asked for. */
export interface WantedWindow {
  url: string;
  /** The name that the page gave it, or nothing. */
  name: string;
  /** Whether the user had just pressed something. */
  userGesture: boolean;
}

/** The sender of every request. */
export interface ShellPage {
  /** Unique in the process, the same after a reload. */
  id: number;
  url(): string;
  isDestroyed(): boolean;
  /** The page can read what these origins answer, though they let in no pages, until it is loaded anew. */
  letIn(origins: readonly string[]): Promise<void>;
  push(channel: string, ...args: unknown[]): void;
  /** Sends a request that carries a port of its own; gives the host's end of it. */
  pushWithPort(channel: string, message: unknown): ShellPort;
  onWillNavigate(listener: (url: string, cancel: () => void) => void): void;
  onNavigationStart(listener: (inPlace: boolean, mainFrame: boolean) => void): void;
  onProcessGone(listener: () => void): void;
  onDestroyed(listener: () => void): () => void;
}

/** The host's end of a port request: the page answers on it once, then it closes. */
export interface ShellPort {
  onMessage(listener: (message: unknown) => void): void;
  onClose(listener: () => void): void;
  close(): void;
}

export interface ChannelEvent {
  sender: ShellPage;
}

export interface ChannelRegistry {
  handle(channel: string, handler: (event: ChannelEvent, ...args: unknown[]) => unknown): void;
  removeHandler(channel: string): void;
  /** One-way messages. */
  on(channel: string, listener: (event: ChannelEvent, ...args: unknown[]) => void): void;
  removeListener(channel: string): void;
}
