/*
 * Opens the channels through which pages list models, send requests, abort them and read long
 * films, and gives the agent its access to the same client. Without an account or a gateway the
 * channels still exist, but refuse. Otherwise what a page has under way is kept in an Owner under
 * the page's id, so that one page can neither abort another's request nor read its film. Leaving
 * the page or stopping ends its requests and discards its films.
 */
import { join } from "node:path";
import { isText } from "#lib/agent/plain.ts";
import { MANAGED_MODELS, type ManagedModelRequest, type ManagedModelResponse } from "#lib/desktop/managed-models.ts";
import type { SignedInModels } from "../agent/models/resolve.ts";
import { noArguments } from "../channels.ts";
import type { CloudClient } from "../cloud/client.ts";
import type { HostContext } from "../context.ts";
import { withoutSilenceLimit } from "../network.ts";
import { createManagedAgentModels } from "./agent-model.ts";
import { createManagedClient } from "./client.ts";
import { ManagedFailure } from "./failure.ts";
import { createMediaFiles } from "./media-files.ts";

/** What a page has asked for and not yet got. */
interface Owner {
  /**
   * By request id, from the moment of sending until the answer or failure.
   */
  requests: Map<string, AbortController>;
  /**
   * Ids of films that the page hasn't read to their end.
   */
  files: Set<string>;
}

/** The models of the user's plan, for pages and for the agent. */
export async function startManagedModels(
  { shell, door, windows, cloud }: HostContext,
  account: CloudClient | undefined,
): Promise<{
  stop(): Promise<void>;
  /** What the agent's start takes as `managed`. Missing without a gateway. */
  managedAccess?: NonNullable<SignedInModels["managed"]>;
}> {
  const { gatewayOrigin } = cloud;
  if (!account || !gatewayOrigin) {
    const refuse = () => {
      throw new ManagedFailure("managed_gateway_not_configured");
    };
    const { listModels, fetch, abort, readFile } = MANAGED_MODELS;
    // `refuse` stands both as the check of the arguments and as the handler, so a call fails with
    // the same reason whatever it brings.
    const removers = [listModels, fetch, abort, readFile].map((channel) => door.handle(channel, refuse, refuse));
    return {
      async stop() {
        for (const remove of removers) remove();
      },
    };
  }

  const files = createMediaFiles(join(shell.userDataDir, "managed-media"));
  const client = createManagedClient({ gatewayOrigin, cloud: account, files, fetch: withoutSilenceLimit(shell.fetch) });
  const owners = new Map<number, Owner>();

  // Creates the entry at a page's first request. Aborting and reading look into `owners` directly,
  // so they leave no entry behind for a page that has asked for nothing.
  const ownerOf = (page: number): Owner => {
    const owner = owners.get(page) ?? { requests: new Map(), files: new Set() };
    owners.set(page, owner);
    return owner;
  };

  // A page without an entry is fine: both loops then have nothing to do. Deleting the films is
  // started here but not awaited.
  function forgetPage(page: number): void {
    const owner = owners.get(page);
    owners.delete(page);
    for (const request of owner?.requests.values() ?? []) request.abort();
    for (const id of owner?.files ?? []) void files.discard(id);
  }

  async function request(page: number, wanted: ManagedModelRequest): Promise<ManagedModelResponse> {
    const owner = ownerOf(page);
    // Ids need to be unique within a page while they run; two pages may use the same one. No await
    // lies between this test and the entry below, so two calls can't both pass.
    if (owner.requests.has(wanted.id)) throw new ManagedFailure("duplicate_managed_request_id");
    const controller = new AbortController();
    owner.requests.set(wanted.id, controller);
    try {
      const answer = await client.request(wanted, controller.signal);
      if (answer.body.kind === "temporary-file") owner.files.add(answer.body.id);
      return answer;
    } finally {
      owner.requests.delete(wanted.id);
    }
  }

  // The page asks with growing offsets until it gets an empty piece. A film of 40 MiB gives 16, 16
  // and 8 MiB at offsets 0, 16 and 32 MiB; at 40 MiB the piece is empty, `files` has removed the
  // film, and the page's claim to it goes too.
  async function readFile(page: number, id: string, offset: number): Promise<Uint8Array> {
    const owned = owners.get(page)?.files;
    if (!owned?.has(id)) throw new ManagedFailure("managed_file_unavailable");
    const piece = await files.read(id, offset);
    if (piece.length === 0) owned.delete(id);
    return piece;
  }

  const removers = [
    door.handle(MANAGED_MODELS.listModels, noArguments, client.listModels),
    door.handle(MANAGED_MODELS.fetch, checkWanted, ([wanted], sender) => request(sender.id, wanted)),
    door.handle(MANAGED_MODELS.abort, checkId, ([id], sender) => owners.get(sender.id)?.requests.get(id)?.abort()),
    door.handle(MANAGED_MODELS.readFile, checkPiece, ([id, offset], sender) => readFile(sender.id, id, offset)),
    windows.onPageLeft(forgetPage),
    account.onAccountChanged(() => void client.reset()),
  ];
  return {
    managedAccess: createManagedAgentModels(client, gatewayOrigin),
    // Handlers go first, so that no new request comes in while the pages are cleared. The page ids
    // are copied, since forgetPage deletes from the map being walked.
    async stop() {
      for (const remove of removers) remove();
      for (const page of [...owners.keys()]) forgetPage(page);
      await client.reset();
    },
  };
}

function refuseRequest(): never {
  throw new ManagedFailure("managed_invalid_request");
}

/** Only its id: the rest is the client's to check. */
const checkWanted = ([wanted]: unknown[]): [ManagedModelRequest] =>
  isText((wanted as ManagedModelRequest | undefined)?.id) ? [wanted as ManagedModelRequest] : refuseRequest();
const checkId = ([id]: unknown[]): [string] => (isText(id) ? [id] : refuseRequest());
/**
 * Negative numbers, fractions and NaN are refused before they can become a position in a file.
 */
const checkPiece = ([id, offset]: unknown[]): [string, number] =>
  isText(id) && Number.isSafeInteger(offset) && (offset as number) >= 0 ? [id, offset as number] : refuseRequest();
