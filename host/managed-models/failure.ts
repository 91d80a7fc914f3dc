import type { ManagedModelErrorCode } from "#lib/desktop/managed-models.ts";

/** Why a request to the gateway gave no answer. The message is the code. */
export class ManagedFailure extends Error {
  constructor(code: ManagedModelErrorCode) {
    super(code);
    this.name = "ManagedFailure";
  }
}
