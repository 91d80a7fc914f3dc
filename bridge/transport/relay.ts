import { HANDSHAKE } from "./messages.ts";

/**
 * Runs beside the page in a world of its own: it alone knows the host's address with this window's secret, and passes
 * frames on as they are. The shell puts the address around this script.
 */
declare const HOST_ADDRESS: string;

const socket = new WebSocket(HOST_ADDRESS);
socket.binaryType = "arraybuffer";
const { port1: port, port2: pagePort } = new MessageChannel();
const early: ArrayBuffer[] = [];

port.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
  if (socket.readyState === WebSocket.CONNECTING) early.push(data);
  else socket.send(data);
};
socket.onopen = () => {
  for (const frame of early.splice(0)) socket.send(frame);
  // Text, so it can't be taken for a frame of the page: a minimised window is hidden.
  document.addEventListener("visibilitychange", () => socket.send(document.visibilityState));
};
socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => port.postMessage(data, [data]);
socket.onclose = () => port.postMessage(null);

window.postMessage(HANDSHAKE, location.origin, [pagePort]);
