import type { Frame } from "./messages.ts";

/**
 * Carries frames between page and host in a thread of its own, so that a film on its way never holds up the page. Their
 * parcels go beside the socket, as plain bodies of HTTP: a text on the socket names those of the frame after it.
 */
addEventListener("message", ({ data, ports: [page] }: MessageEvent<string>) => page && carry(data, page), {
  once: true,
});

function carry(address: string, page: MessagePort): void {
  const socket = new WebSocket(address);
  socket.binaryType = "arraybuffer";
  const parcelAddress = (name: string) => `${address.replace("ws:", "http:")}/${name}`;
  let announced: string[] = [];

  function sendParcel(body: Blob): string {
    const name = crypto.randomUUID();
    fetch(parcelAddress(name), { method: "POST", body }).catch(() => socket.close());
    return name;
  }

  function send({ frame, parcels }: Frame<Blob>) {
    if (parcels.length > 0) socket.send(JSON.stringify(parcels.map(sendParcel)));
    socket.send(frame);
  }

  async function deliver(frame: ArrayBuffer, names: string[]) {
    const parcels = await Promise.all(names.map((name) => fetchBytes(parcelAddress(name))));
    page.postMessage({ frame, parcels }, [frame, ...parcels]);
  }

  socket.onopen = () => {
    // What the page sent before waits in its port until now.
    page.onmessage = ({ data }: MessageEvent<Frame<Blob>>) => send(data);
    addEventListener("message", ({ data }: MessageEvent<string>) => socket.send(data));
  };
  socket.onmessage = ({ data }: MessageEvent<ArrayBuffer | string>) => {
    if (typeof data === "string") announced = JSON.parse(data);
    else deliver(data, announced.splice(0)).catch(() => socket.close());
  };
  socket.onclose = () => page.postMessage(null);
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
