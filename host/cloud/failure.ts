import type { CloudErrorCode } from "#lib/desktop/account.ts";

/** Why the cloud didn't do what it was asked. The message is the code: pages see nothing else. */
export class CloudFailure extends Error {
  code: CloudErrorCode;
  /** The status of the answer, when there was one. */
  status: number | null;
  /** What the cloud itself called the reason. */
  serverCode: string | null;

  constructor(code: CloudErrorCode, status: number | null = null, serverCode: string | null = null) {
    super(code);
    this.name = "CloudFailure";
    this.code = code;
    this.status = status;
    this.serverCode = serverCode;
  }
}

/** Whoever waits gives up after a while. What was begun hears of it by its signal, and may go on. */
export async function withPatience<T>(ms: number, work: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const limit = new AbortController();
  const over = Promise.withResolvers<never>();
  const timer = setTimeout(() => {
    limit.abort();
    over.reject(new CloudFailure("cloud_request_failed"));
  }, ms);
  try {
    return await Promise.race([work(limit.signal), over.promise]);
  } finally {
    clearTimeout(timer);
  }
}
