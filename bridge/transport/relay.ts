import { HANDSHAKE } from "./messages.ts";

/**
 * Runs beside the page in a world of its own: it alone knows the host's address with this window's secret, and gives it
 * to the courier that carries the page's frames. The shell puts both values around this script.
 */
declare const HOST_ADDRESS: string;
declare const COURIER: string;

const { port1: port, port2: pagePort } = new MessageChannel();
const courier = new Worker(URL.createObjectURL(new Blob([COURIER], { type: "text/javascript" })));
courier.postMessage(HOST_ADDRESS, [port]);
// The host can't ask whether the window is minimised.
document.addEventListener("visibilitychange", () => courier.postMessage(document.visibilityState));

window.postMessage(HANDSHAKE, location.origin, [pagePort]);
