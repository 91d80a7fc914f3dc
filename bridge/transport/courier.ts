import { ALL_SENT, ASK_FOR_ALL, type Frame } from "./messages.ts";
import { carryLoad, createPorters, type Load } from "./porters.ts";

/** After so many frames the host hears how far the page is, and forgets what it kept for a broken connection. */
const FRAMES_PER_RECEIPT = 10;
const RETRY_MS = 200;

/**
 * Carries frames between page and host in a thread of its own, so that a film on its way never holds up the page. Their
 * parcels go beside the socket, as plain bodies of HTTP: a text on the socket names those of the frame after it.
 */
addEventListener("message", ({ data, ports: [page] }: MessageEvent<string | Load>) => {
  if (typeof data === "object") void carryLoad(data);
  else if (page) carry(data, page);
});

function carry(address: string, page: MessagePort): void {
  const parcelAddress = (name: string) => `${address.replace("ws:", "http:")}/${name}`;
  const sendOut = createPorters();
  let open: WebSocket | null = null;
  let visibility = "";
  /** Frames of the host since the page was loaded, over all connections. */
  let received = 0;
  const waiting: Frame[] = [];
  /** False after a loss, until the page has heard of it: the calls that it sent before then have failed there. */
  let informed = true;

  function send(socket: WebSocket, { frame, parcels }: Frame) {
    const sendParcel = (bytes: ArrayBuffer) => {
      const name = crypto.randomUUID();
      sendOut({ address: parcelAddress(name), bytes }, () => socket.close());
      return name;
    };
    if (parcels.length > 0) socket.send(JSON.stringify(parcels.map(sendParcel)));
    socket.send(frame);
  }

  async function deliver(frame: ArrayBuffer, names: string[]) {
    const parcels = await Promise.all(names.map((name) => fetchBytes(parcelAddress(name))));
    page.postMessage({ frame, parcels }, [frame, ...parcels]);
  }

  function connect(isFirst: boolean) {
    // The protocol's name says from where on the host has to send its pushes again.
    const socket = new WebSocket(address, isFirst ? [] : [`${received}`]);
    let announced: string[] = [];
    socket.binaryType = "arraybuffer";
    socket.onopen = () => {
      open = socket;
      if (visibility) socket.send(visibility);
      for (const frame of waiting.splice(0)) send(socket, frame);
    };
    socket.onmessage = ({ data }: MessageEvent<ArrayBuffer | string>) => {
      if (data === ASK_FOR_ALL) return socket.send(ALL_SENT);
      if (typeof data === "string") {
        announced = JSON.parse(data);
        return;
      }
      received += 1;
      if (received % FRAMES_PER_RECEIPT === 0) socket.send(`${received}`);
      deliver(data, announced.splice(0)).catch(() => socket.close());
    };
    socket.onclose = () => {
      const wasOpen = open === socket;
      if (wasOpen) {
        open = null;
        informed = false;
        page.postMessage(null);
      }
      setTimeout(connect, wasOpen ? 0 : RETRY_MS, isFirst && !wasOpen);
    };
  }

  page.onmessage = ({ data }: MessageEvent<Frame | null>) => {
    if (!data) informed = true;
    else if (!informed) return;
    else if (open) send(open, data);
    else waiting.push(data);
  };
  addEventListener("message", ({ data }: MessageEvent<string>) => {
    visibility = data;
    open?.send(data);
  });
  connect(true);
}

/** `fetch` takes twice as long for large answers. */
function fetchBytes(address: string): Promise<ArrayBuffer> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    request.open("GET", address);
    request.responseType = "arraybuffer";
    request.onload = () => (request.status === 200 ? resolve(request.response) : reject(request.status));
    request.onerror = reject;
    request.send();
  });
}
