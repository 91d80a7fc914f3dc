import type { ManagedModelDescriptor, ManagedModelRequest, ManagedModelResponse } from "#lib/desktop/managed-models.ts";
import type { CloudClient } from "../cloud/client.ts";
import { CloudFailure } from "../cloud/failure.ts";
import type { GatewayCredential } from "../cloud/session-store.ts";
import { isOutOfCredits, readAnswer } from "./answer.ts";
import { createGatewayCredentials, type GatewayKeys } from "./credentials.ts";
import { ManagedFailure } from "./failure.ts";
import type { MediaFiles } from "./media-files.ts";
import { checkRequest, isAssetTransfer, LIMITS, needsModel, packBody, parseJson, requestedModel } from "./rules.ts";

const CATALOGUE_MS = 600_000;

export interface ManagedClientOptions {
  gatewayOrigin: string;
  cloud: GatewayKeys & Pick<CloudClient, "getModels" | "sendAsset">;
  files: MediaFiles;
  fetch: typeof fetch;
  now?: () => number;
}

/** The cloud's own models: checks what a page wants of them, and adds the key that no page ever sees. */
export function createManagedClient({ gatewayOrigin, cloud, files, fetch, now = Date.now }: ManagedClientOptions) {
  const credentials = createGatewayCredentials(cloud, now);
  const running = new Set<AbortController>();
  /** Those that the gateway has, or may have, and hasn't refused. */
  const withGateway = new WeakSet<AbortSignal>();
  let catalogue: { models: ManagedModelDescriptor[]; at: number } | null = null;
  let loading: Promise<ManagedModelDescriptor[]> | null = null;
  /** Raised with each reset: what waited since before then ends. */
  let generation = 0;

  async function listModels(): Promise<ManagedModelDescriptor[]> {
    const mine = generation;
    const models = await cloud.getModels();
    if (mine !== generation) throw new CloudFailure("signed_out");
    catalogue = { models, at: now() };
    return models;
  }

  /** Asked once for all who come at the same time. */
  function knownModels(): Promise<ManagedModelDescriptor[]> {
    if (catalogue && now() - catalogue.at < CATALOGUE_MS) return Promise.resolve(catalogue.models);
    if (loading) return loading;
    const mine = listModels().finally(() => {
      if (loading === mine) loading = null;
    });
    loading = mine;
    return mine;
  }

  async function textModel(id: string): Promise<ManagedModelDescriptor> {
    const model = (await knownModels()).find((one) => one.id === id && one.capability === "text");
    if (!model) throw new ManagedFailure("managed_invalid_request");
    return model;
  }

  async function sendAsset(request: ManagedModelRequest, signal: AbortSignal): Promise<Response> {
    const { path, headers, body } = request;
    if (body?.kind !== "json" && body?.kind !== "bytes") throw new ManagedFailure("managed_invalid_request");
    const content = body.kind === "json" ? parseJson(body.value) : body.value;
    const given = new Headers(headers).get("content-type");
    const type = given ?? (body.kind === "bytes" ? body.contentType : undefined);
    try {
      return Response.json(await cloud.sendAsset(path, content as object, type, signal));
    } catch (failure) {
      // What the cloud refuses is an answer: the page tells the user why.
      if (signal.aborted || !(failure instanceof CloudFailure) || !failure.status || failure.status < 400)
        throw failure;
      return Response.json({ error: failure.serverCode ?? failure.code }, { status: failure.status });
    }
  }

  async function ask(request: ManagedModelRequest, { secret }: GatewayCredential, signal: AbortSignal) {
    const { headers, body } = packBody(request);
    headers.set("authorization", `Bearer ${secret}`);
    const { method, path } = request;
    withGateway.add(signal);
    const response = await fetch(gatewayOrigin + path, { method, headers, signal, ...(body ? { body } : {}) });
    if (response.status !== 401) return response;
    withGateway.delete(signal);
    await response.body?.cancel();
    return null;
  }

  async function answer(request: ManagedModelRequest, signal: AbortSignal): Promise<Response> {
    if (isAssetTransfer(request)) return sendAsset(request, signal);
    const isOrder = needsModel(request);
    // What was ordered arrives, also when the plan is over or its models can't be read.
    const models = await (isOrder ? knownModels() : knownModels().catch(() => []));
    if (isOrder) {
      const wanted = requestedModel(request.body);
      if (!models.some(({ id }) => id === wanted)) throw new ManagedFailure("managed_invalid_request");
    }
    const credential = await credentials.get(models);
    signal.throwIfAborted();
    const response = await ask(request, credential, signal);
    if (response) return response;
    const next = await credentials.replace(credential, models);
    signal.throwIfAborted();
    const second = await ask(request, next, signal);
    if (!second) throw new ManagedFailure("managed_gateway_unavailable");
    return second;
  }

  return {
    listModels,

    /** Ends when the whole answer is there, at the limit of its class, or when its caller gives up. */
    async request(value: unknown, caller: AbortSignal): Promise<ManagedModelResponse> {
      const request = checkRequest(value);
      const ending = new AbortController();
      const { signal } = ending;
      const ended = Promise.withResolvers<never>();
      signal.addEventListener("abort", () => ended.reject(signal.reason), { once: true });
      const stop = () => ending.abort(new ManagedFailure("managed_request_aborted"));
      const timeUp = () => ending.abort(new ManagedFailure("managed_request_timeout"));
      const timer = setTimeout(timeUp, LIMITS[request.timeoutClass].ms);
      running.add(ending);
      caller.addEventListener("abort", stop, { once: true });
      if (caller.aborted) stop();
      const work = async () => {
        const read = await readAnswer(request, await answer(request, signal), files);
        if (signal.aborted && read.body.kind === "temporary-file") await files.discard(read.body.id);
        return read;
      };
      try {
        return await Promise.race([ended.promise, work()]);
      } catch (failure) {
        if (signal.aborted) throw signal.reason;
        if (failure instanceof ManagedFailure || failure instanceof CloudFailure) throw failure;
        throw new ManagedFailure("managed_gateway_unavailable");
      } finally {
        clearTimeout(timer);
        running.delete(ending);
        caller.removeEventListener("abort", stop);
      }
    },

    /** For the agent, which lives in the host and asks the gateway itself: the key stays here all the same. */
    async sendForAgent(input: Parameters<typeof fetch>[0], init: RequestInit = {}): Promise<Response> {
      const send = ({ secret }: GatewayCredential) => {
        const headers = new Headers(init.headers);
        headers.set("authorization", `Bearer ${secret}`);
        return fetch(input, { ...init, headers });
      };
      let response: Response;
      try {
        const startedAt = now();
        const models = await knownModels();
        const credential = await credentials.getEarly(models, startedAt);
        response = await send(credential);
        if (response.status === 401) {
          await response.body?.cancel();
          response = await send(await credentials.replace(credential, models));
        }
      } catch (failure) {
        const isOver = failure instanceof CloudFailure && ["signed_out", "session_revoked"].includes(failure.code);
        if (!isOver) throw failure;
        // The runtime takes what is thrown for a lost connection, and tries again and again.
        return Response.json({ error: { message: failure.code } }, { status: 401 });
      }
      if (response.status !== 403) return response;
      // The runtime shows what the service says; the page has words for the code.
      const text = await response.text();
      const message = isOutOfCredits(text) ? "managed_quota_exhausted" : undefined;
      return message ? Response.json({ error: { message } }, { status: 403 }) : new Response(text, response);
    },
    modalitiesOfTextModel: async (id: string): Promise<("text" | "image")[]> => [
      ...((await textModel(id)).input_modalities ?? ["text"]),
    ],

    /** Forgets all that belongs to an account, and ends what runs for it. */
    async reset(): Promise<void> {
      generation += 1;
      catalogue = null;
      loading = null;
      credentials.forget();
      for (const one of running) {
        // Nobody must wonder whether an order is paid for that was never taken.
        const isOpen = withGateway.has(one.signal);
        one.abort(isOpen ? new ManagedFailure("managed_request_aborted") : new CloudFailure("signed_out"));
      }
      await files.discardAll();
    },
  };
}

export type ManagedClient = ReturnType<typeof createManagedClient>;
