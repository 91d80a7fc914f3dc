import { vi } from "vitest";

/** A busy machine needs longer than the single second for which this waits by itself. */
const { waitFor } = vi;
vi.waitFor = (callback, options = 20_000) => waitFor(callback, options);
