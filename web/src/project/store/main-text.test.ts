/*
 * Checks with a fake worker that a failed write rejects and also settles a pending request for the
 * last text, which would otherwise wait forever.
 */
import { expect, test, vi } from "vitest";
import { workerWriter } from "./main-text.ts";

test("who asks a worker that then fails for its text hears that there is none", async () => {
  const worker = { postMessage: vi.fn(), terminate: vi.fn() } as Partial<Worker> as Worker;
  const text = workerWriter(() => worker);
  const write = text.write([], 1);
  const written = text.lastWritten();
  worker.onmessage?.({ data: { revision: 1, error: "QuotaExceededError" } } as MessageEvent);
  await expect(write).rejects.toThrow("QuotaExceededError");
  expect(await written).toBeUndefined();
});
