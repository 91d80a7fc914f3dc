/*
 * Reads a manifest off the page's thread and posts it in pieces, with null as the end mark.
 */
import { takeApart } from "./pieces.ts";
import { type ManifestRequest, readArrival } from "./read-arrival.ts";

addEventListener("message", async ({ data: { content, domain } }: MessageEvent<ManifestRequest>) => {
  const arrival = readArrival(await content.text(), domain);
  for (const piece of takeApart(arrival)) postMessage(piece);
  postMessage(null);
});
