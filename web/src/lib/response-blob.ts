/**
 * The body of an answer as a file. With less than some four gigabytes free on the disk the browser keeps no long stream
 * by itself, but what it is given: then the answer is asked for once more.
 */
export async function responseBlob(ask: () => Promise<Response>): Promise<Blob> {
  const response = await ask();
  const type = response.headers.get("Content-Type") ?? "";
  return response.blob().catch(async () => new Blob([await (await ask()).arrayBuffer()], { type }));
}
