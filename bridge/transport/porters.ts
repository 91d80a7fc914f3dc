/** A large byte array of the page, or a port that brings a blob, and where the host takes it. */
export interface Load {
  address: string;
  content: ArrayBuffer | MessagePort;
}

interface Arrival {
  address: string;
  hasArrived: boolean;
}

/** What one thread carries before another takes over. */
const FULL_DAY = 30_000_000;
/** Nor does one that waits for more keep what it has carried. */
const IDLE_MS = 1_000;

/**
 * Sends loads to the host as blobs: of plain bytes, everyone who watches the page's requests gets a text, and with a
 * film the page ends. But the browser keeps a blob until the thread that made it collects its memory, and one that only
 * passes things on hardly ever does. So these threads carry some files and end. They run the courier's script.
 */
export function createPorters(): (load: Load, onFailure: () => void) => void {
  let current: { take(load: Load, onFailure: () => void): void } | null = null;

  function hire() {
    const worker = new Worker(location.href);
    const underWay = new Map<string, () => void>();
    let carried = 0;
    let idle: ReturnType<typeof setTimeout> | undefined;
    const end = () => {
      worker.terminate();
      if (current === it) current = null;
    };
    worker.onmessage = ({ data: { address, hasArrived } }: MessageEvent<Arrival>) => {
      if (!hasArrived) underWay.get(address)?.();
      underWay.delete(address);
      if (underWay.size === 0) idle = setTimeout(end, carried >= FULL_DAY ? 0 : IDLE_MS);
    };
    const it = {
      take(load: Load, onFailure: () => void) {
        clearTimeout(idle);
        underWay.set(load.address, onFailure);
        carried += load.content instanceof ArrayBuffer ? load.content.byteLength : FULL_DAY;
        if (carried >= FULL_DAY) current = null;
        worker.postMessage(load, [load.content]);
      },
    };
    return it;
  }

  return (load, onFailure) => {
    current ??= hire();
    current.take(load, onFailure);
  };
}

/** The work of such a thread. */
export async function carryLoad({ address, content }: Load): Promise<void> {
  // Of a file that the user chose, the browser sends nothing unless it is part of a blob.
  const body = new Blob([content instanceof ArrayBuffer ? content : await comingFrom(content)]);
  const hasArrived = await fetch(address, { method: "POST", body }).then(
    ({ ok }) => ok,
    () => false,
  );
  postMessage({ address, hasArrived } satisfies Arrival);
}

const comingFrom = (port: MessagePort) =>
  new Promise<Blob>((resolve) => {
    port.onmessage = ({ data }: MessageEvent<Blob>) => resolve(data);
  });
