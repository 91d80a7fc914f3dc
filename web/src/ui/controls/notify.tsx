import { CircleAlert, CircleCheck, Info, LoaderCircle, TriangleAlert } from "lucide-react";
import { Toaster, toast } from "sonner";

export type NoticeKind = "success" | "error" | "warning" | "info" | "loading";
export interface NoticeOptions {
  /** Replaces the earlier notice with this key. */
  key?: string;
  /** Seconds; 0 keeps the notice until it is replaced or closed. */
  duration?: number;
}

const ICONS = {
  success: <CircleCheck className="size-4 text-success" aria-hidden />,
  error: <CircleAlert className="size-4 text-danger" aria-hidden />,
  warning: <TriangleAlert className="size-4 text-warning" aria-hidden />,
  info: <Info className="size-4 text-info" aria-hidden />,
  loading: <LoaderCircle className="size-4 animate-spin text-muted-foreground" aria-hidden />,
};
/** Bad news needs longer to be read. */
const SECONDS: Record<NoticeKind, number> = { success: 3, info: 3, loading: 3, warning: 5, error: 6 };

/**
 * What each key shows now. A notice that is going away takes two frames for it, and would take a new one of the same
 * id along: after it, the key gets an id of its own.
 */
const shown = new Map<string, string>();
let notices = 0;

function idOf(key: string): string {
  const current = shown.get(key);
  if (current) return current;
  notices += 1;
  const id = `${key}:${notices}`;
  shown.set(key, id);
  return id;
}

/** Shows a short message above everything else. Can be called from stores. */
export function notify(kind: NoticeKind, text: string, options: NoticeOptions = {}) {
  const seconds = options.duration ?? SECONDS[kind];
  // The same words once more take the place of the first: they would only pile up.
  const { key = text } = options;
  const forget = () => void shown.delete(key);
  const closeButton = seconds === 0 && kind !== "loading";
  toast(text, {
    id: idOf(key),
    onDismiss: forget,
    onAutoClose: forget,
    duration: seconds === 0 ? Number.POSITIVE_INFINITY : seconds * 1000,
    icon: ICONS[kind],
    // It lies over the controls of the page. One with a button takes the pointer also beside a modal dialog, which
    // switches it off for the rest of the body.
    className: `notice-${kind} ${closeButton ? "pointer-events-auto" : "pointer-events-none"}`,
    closeButton,
  });
}

export function dismissNotice(key: string) {
  const id = shown.get(key);
  if (id === undefined) return;
  shown.delete(key);
  toast.dismiss(id);
}

/** Work that takes no longer than this needs no notice. */
const PATIENCE = 400;

/** How many pieces of work have each text. */
const underWay = new Map<string, number>();

/** Tells of work for as long as it takes. Several pieces with the same words have one notice. */
export async function notifyWhile<T>(work: Promise<T>, text: string): Promise<T> {
  const count = (more: number) => {
    const left = (underWay.get(text) ?? 0) + more;
    underWay.set(text, left);
    return left;
  };
  count(1);
  const waiting = setTimeout(() => notify("loading", text, { duration: 0 }), PATIENCE);
  try {
    return await work;
  } finally {
    clearTimeout(waiting);
    if (count(-1) === 0) dismissNotice(text);
  }
}

/** Where notices appear; the root of the page has one. */
export const Notices = () => (
  <Toaster
    position="top-center"
    offset={16}
    gap={8}
    visibleToasts={4}
    // Each is as wide as its text: in a pile the longer ones would look out on both sides.
    expand
    style={{ fontFamily: "inherit" }}
    toastOptions={{
      unstyled: true,
      classNames: {
        toast:
          "group inset-x-0 mx-auto flex w-fit max-w-[min(32rem,calc(100vw-2rem))] items-start gap-2 rounded-xl border border-border bg-popover px-3.5 py-2.5 text-[13px] text-popover-foreground leading-5 shadow-overlay",
        icon: "mt-0.5 shrink-0",
        title: "whitespace-pre-wrap break-words",
        closeButton: "order-last -mr-1 ml-1 rounded-md p-0.5 text-muted-foreground hover:bg-accent",
      },
    }}
  />
);
