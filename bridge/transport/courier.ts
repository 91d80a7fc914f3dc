import { type Answer, deliver, deliverFiles } from "./deliveries.ts";
import type { FrameFromPage, Told } from "./frames.ts";
import { ALL_SENT, type Announcement, ASK_FOR_ALL, isFileName, LOST, nameParcel } from "./messages.ts";
import { carryLoad, createPorters, type Load } from "./porters.ts";

/** After so many frames the host hears how far the page is, and forgets what it kept for a broken connection. */
const FRAMES_PER_RECEIPT = 10;
const RETRY_MS = 200;

/**
 * Carries frames between page and host in a thread of its own, so that a film on its way never holds up the page. Their
 * parcels go beside the socket, as plain bodies of HTTP: a text on the socket names those of the frame after it.
 */
addEventListener("message", ({ data, ports: [page] }: MessageEvent<string | Load | Answer>) => {
  if (typeof data === "string") {
    if (page) carry(data, page);
  } else if ("content" in data) void carryLoad(data);
  else if (page) void deliver(data, page).then(close);
});

function carry(address: string, page: MessagePort): void {
  const base = address.replace("ws:", "http:");
  const sendOut = createPorters();
  let open: WebSocket | null = null;
  let visibility = "";
  /** Frames of the host since the page was loaded, over all connections. */
  let received = 0;
  const waiting: FrameFromPage[] = [];
  /** False after a loss, until the page has heard of it: the calls that it sent before then have failed there. */
  let informed = true;

  function send(socket: WebSocket, { frame, parcels }: FrameFromPage) {
    const sendParcel = (content: ArrayBuffer | MessagePort) => {
      const isFile = content instanceof MessagePort;
      const name = nameParcel(isFile);
      sendOut({ address: `${base}/${name}`, content }, () => (isFile ? socket.send(LOST + name) : socket.close()));
      return name;
    };
    if (parcels.length > 0) socket.send(JSON.stringify(parcels.map(sendParcel)));
    socket.send(frame);
  }

  const tell = (told: Told, memory: Transferable[] = []) => page.postMessage(told, memory);

  function receive(frame: ArrayBuffer, announced: Announcement | null) {
    if (!announced) return tell({ frame, parcels: [] }, [frame]);
    const answer = { frame, ...announced, base };
    if (announced.names.some(isFileName)) deliverFiles(answer, page);
    else void deliver(answer, page);
  }

  function connect(isFirst: boolean) {
    // The protocol's name says from where on the host has to send its pushes again.
    const socket = new WebSocket(address, isFirst ? [] : [`${received}`]);
    let announced: Announcement | null = null;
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
      receive(data, announced);
      announced = null;
    };
    socket.onclose = () => {
      const wasOpen = open === socket;
      if (wasOpen) {
        open = null;
        informed = false;
        tell(null);
      }
      setTimeout(connect, wasOpen ? 0 : RETRY_MS, isFirst && !wasOpen);
    };
  }

  page.onmessage = ({ data }: MessageEvent<FrameFromPage | null>) => {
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
