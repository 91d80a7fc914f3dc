/*
 * Plays the account cloud and the gateway to its models as one function from request to reply. The
 * service tries sign-in, account, gateway and web pages in that order, and a part that doesn't
 * know the path returns undefined to let the next one try. State lives in the closure of
 * playCloud; a test holds its play object and changes later answers by writing to it. Session
 * tokens carry the device id as their second part, so no table of sessions is kept. A sign-in runs
 * from start over the browser page to exchange, and then on through refresh.
 */
import { createHash, randomUUID } from "node:crypto";
import type { ReleasePolicy } from "../../web/src/lib/desktop/account.ts";
import type { ManagedModelDescriptor } from "../../web/src/lib/desktop/managed-models.ts";
import { fieldOf, type StandInReply, type StandInRequest, type StandInService } from "./contract.ts";
import { film, makePicture } from "./media.ts";
import { lookAt, promptOf, startTask } from "./tasks.ts";

const HOUR_MS = 3_600_000;
const LONG_FILM_BYTES = 100 * 2 ** 20;
const length = { min: 5, max: 15, default: 6, integer: true };

/**
 * Each play starts with this same array, so a test should assign a new list to play.models;
 * changing this one in place would reach other plays too.
 */
const MODELS: ManagedModelDescriptor[] = [
  {
    id: "plan-text",
    name: "Plan Text",
    capability: "text",
    execution: "direct",
    input_modalities: ["text", "image"],
  },
  {
    id: "plan-image",
    name: "Plan Image",
    capability: "image",
    execution: "remote_task",
    spec: { aspectRatios: ["1:1", "16:9", "9:16"], resolutions: ["1K", "2K"] },
    input_slots: [0, 1, 2, 3].map((index) => slot(`ref_image_${index}`)),
  },
  {
    id: "plan-film",
    name: "Plan Film",
    capability: "video",
    execution: "remote_task",
    video_specs: [
      { resolution: "768p横", orientation: "landscape", quality: "768p", duration: length },
      { resolution: "768p竖", orientation: "portrait", quality: "768p", duration: length },
    ],
    input_slots: [slot("first_image")],
  },
  {
    id: "plan-clip",
    name: "Plan Clip",
    capability: "video",
    execution: "remote_task",
    video_specs: ["480p", "1080p"].map((quality) => ({
      resolution: `${quality}横`,
      orientation: "landscape",
      quality,
      duration: { min: 2, max: 4, default: 3, integer: true },
    })),
    input_slots: [slot("first_image")],
  },
];

function slot(field: string) {
  return { field, kind: "image", required: false, accept_types: ["image/png", "image/jpeg", "image/webp"] };
}

/** Where the browser leads after signing in on the page at `address`. */
export function linkBack(address: string): string {
  const { searchParams } = new URL(address);
  // Must match the key under which the start of a sign-in files its challenge: request_id=7 and
  // state=x lead to code=grant-7 and state=x.
  const code = `grant-${searchParams.get("request_id")}`;
  return `ai.lumavane.desktop:/oauth/callback?${new URLSearchParams({ code, state: searchParams.get("state") ?? "" })}`;
}

const inHours = (hours: number) => new Date(Date.now() + hours * HOUR_MS).toISOString();
const refusal = (status: number, error: string): StandInReply => ({ status, body: { error } });
const page = (content: string): StandInReply => ({
  headers: { "content-type": "text/html; charset=utf-8" },
  body: `<!doctype html><title>Lumavane</title><body style="font:16px sans-serif;max-width:40em;margin:4em auto">${content}`,
});
/**
 * Ampersands go first; replaced later, the ones that begin the other two entities would be escaped
 * again.
 */
const escaped = (text: string) => text.replaceAll("&", "&amp;").replaceAll('"', "&quot;").replaceAll("<", "&lt;");

/** What a test can say to the played cloud, while it plays. */
export interface CloudPlay {
  models: ManagedModelDescriptor[];
  plan: "free" | "standard" | "pro";
  policy: Partial<ReleasePolicy> | undefined;
  /** Each request gets this in place of an answer. */
  reply: StandInReply | undefined;
  /** The key that the gateway takes now. Another text refuses the one that was issued. */
  gatewaySecret: string;
}

/**
 * The cloud with its web pages, and the gateway to its models. Signed-in devices outlast a new start of it. A film is
 * long when its prompt holds [long], stays undelivered with [blocked] until it is asked for again, and can't be paid
 * with [credits]; all else is as with the other services.
 */
export function playCloud(): { play: CloudPlay; service: StandInService } {
  const play: CloudPlay = { models: MODELS, plan: "pro", policy: undefined, reply: undefined, gatewaySecret: "" };
  const challenges = new Map<string, string>();
  const spent = new Set<string>();
  const tasks = new Map<string, { capability: string; isBlocked: boolean }>();
  let issued = 0;

  function session(device: string): StandInReply {
    issued += 1;
    // The counter tells apart two sessions of one millisecond, and the time tells them from those
    // of an earlier start, whose counter began as low. At time 5000 the first session gets 50001.
    const number = `${Date.now()}${issued}`;
    return {
      body: {
        subject_id: "mia",
        device_id: device,
        access_token: `access.${device}.${number}`,
        access_token_expires_at: inHours(1),
        refresh_token: `refresh.${device}.${number}`,
        refresh_token_expires_at: inHours(1000),
      },
    };
  }

  function signIn({ method, path, query, body }: StandInRequest, origin: string): StandInReply | undefined {
    if (method === "GET" && path === "/auth/desktop") {
      const link = escaped(linkBack(`${origin}/?${new URLSearchParams(query)}`));
      return page(`<h1>Signed in as Mia</h1><p><a href="${link}">Back to Lumavane</a></p>
<p>Where nothing opens, hand the link over by a second start:</p><pre style="white-space:pre-wrap">npm start -- "${link}"</pre>`);
    }
    if (path === "/v1/auth/desktop/start") {
      const id = randomUUID();
      challenges.set(`grant-${id}`, String(fieldOf(body, "code_challenge")));
      const search = new URLSearchParams({ request_id: id, state: String(fieldOf(body, "state")) });
      const authorization_url = `${origin}/auth/desktop?${search}`;
      return { body: { request_id: id, authorization_url, expires_at: inHours(0.25) } };
    }
    if (path === "/v1/auth/desktop/exchange") {
      const code = String(fieldOf(body, "code"));
      const challenge = createHash("sha256")
        .update(String(fieldOf(body, "code_verifier")))
        .digest("base64url");
      // The code_challenge sent at the start has to be the base64url SHA-256 of the verifier sent
      // now, as in PKCE. An unknown code finds undefined, which equals no hash.
      const isRight = challenges.get(code) === challenge;
      // Dropped after a wrong verifier too, so a code allows one try.
      challenges.delete(code);
      return isRight ? session(randomUUID()) : refusal(400, "grant_expired");
    }
    if (path === "/v1/auth/desktop/refresh") {
      const token = String(fieldOf(body, "refresh_token"));
      // A token refresh.D.50001 gives refresh and D. Device ids are made as UUIDs, which hold no
      // dot, so the split is exact.
      const [kind, device] = token.split(".");
      // Refresh tokens rotate: one use spends the token and returns a new pair for the same
      // device, and a second use gets 401. An access token fails on its first part.
      if (kind !== "refresh" || !device || spent.has(token)) return refusal(401, "refresh_token_spent");
      spent.add(token);
      return session(device);
    }
    return undefined;
  }

  function account({ method, path, key }: StandInRequest): StandInReply | undefined {
    // Functions, so that just the matched route is worked out, and not before the key has been
    // checked.
    const answers: Record<string, () => unknown> = {
      "GET /v1/me": () => ({ email: "mia@example.com", display_name: "Mia", avatar_url: null }),
      "GET /v1/subscription": () => ({
        plan_code: play.plan,
        status: "active",
        current_period_ends_at: inHours(500),
        cancel_at_period_end: false,
      }),
      "GET /v1/usage/summary": () => ({
        balance: 1200,
        used_units: 300,
        period_start: inHours(-200),
        period_end: inHours(500),
      }),
      "GET /v1/entitlements": () => ({ entitlements: [] }),
      "GET /v1/models": () => ({ models: play.models }),
      "GET /v1/me/referral": () => ({
        enabled: true,
        code: "mia-1",
        referrer_reward_credits: 100,
        referee_bonus_credits: 50,
        invited_count: 2,
        revoked_count: 0,
        earned_credits_total: 200,
      }),
      "POST /v1/assets/upload": () => ({ asset_id: randomUUID() }),
    };
    const device = key.split(".")[1];
    let answer = answers[`${method} ${path}`];
    const [, asset] = /^\/v1\/assets\/([^/]+)\/(?:content|complete)$/.exec(path) ?? [];
    if (asset) answer = () => ({ asset_id: asset });
    // One secret stands at a time: registering while there is one gives 409, and rotating while
    // there is none gives 404, so a client has to pick the right call.
    if (path === "/v1/gateway/devices" && play.gatewaySecret) return refusal(409, "device_token_exists");
    if (path === `/v1/gateway/devices/${device}/rotate` && !play.gatewaySecret) {
      return refusal(404, "device_token_not_found");
    }
    if (path === "/v1/gateway/devices" || path === `/v1/gateway/devices/${device}/rotate`) {
      // The new secret is made when answer is called, after the key check, so a request refused
      // there leaves the current one valid.
      answer = () => {
        issued += 1;
        play.gatewaySecret = `gateway-${issued}`;
        return { token_id: `token-${issued}`, secret: play.gatewaySecret, expires_at: inHours(24) };
      };
    }
    if (method === "DELETE" && path === `/v1/devices/${device}`) answer = () => ({});
    // Has to come before the key check, since requests for the gateway pass through here with a
    // key that doesn't start with access.
    if (!answer) return undefined;
    if (!key.startsWith("access.")) return refusal(401, "access_token_invalid");
    return { body: { subject_id: "mia", ...(answer() as object) } };
  }

  function mediaTasks(request: StandInRequest): StandInReply | undefined {
    const { method, path, body } = request;
    if (path === "/v1/media/tasks") {
      const prompt = String(fieldOf(body, "prompt"));
      if (prompt.includes("[credits]")) return refusal(403, "insufficient credit");
      const id = startTask(request, prompt);
      const model = play.models.find((one) => one.id === fieldOf(body, "model"));
      // An unknown model counts as an image. The capability is kept with the task, so a later
      // change of play.models doesn't alter what content delivers.
      tasks.set(id, { capability: model?.capability ?? "image", isBlocked: prompt.includes("[blocked]") });
      return { body: { id, state: "submitted" } };
    }
    // The path /v1/media/tasks/7/recover gives the id 7 and the part recover; a plain
    // /v1/media/tasks/7 leaves part undefined and asks for the state.
    const [, id = "", part] = /^\/v1\/media\/tasks\/([^/]+)(?:\/(content|recover))?$/.exec(path) ?? [];
    const task = tasks.get(id);
    if (!task) return undefined;
    // Answered before lookAt, so fetching the content isn't a look at the task.
    if (method === "GET" && part === "content") return content(task.capability, promptOf(id));
    // Lifts the block for good and goes on, so this same reply already carries the new state.
    if (part === "recover") task.isBlocked = false;
    const state = lookAt(id);
    if (state === "failed") return { body: { id, state, error_code: "generation_failed" } };
    if (state !== "done") return { body: { id, state: state === "queued" ? "submitted" : "running" } };
    const blocked = { state: "delivery_blocked", recovery_action: "retry_delivery", error_code: "delivery_failed" };
    return { body: { id, ...(task.isBlocked ? blocked : { state: "succeeded" }) } };
  }

  const gateway = (request: StandInRequest): StandInReply | undefined => {
    const isAsked = /^\/v1\/(?:responses|chat|images|audio|videos|media)\b/.test(request.path);
    if (!isAsked) return undefined;
    // The first check matters while no secret stands, when an empty key would otherwise match.
    if (!play.gatewaySecret || request.key !== play.gatewaySecret) return refusal(401, "device_token_invalid");
    // With the right key, paths other than media tasks still come back undefined and are left to
    // the caller of the service.
    return mediaTasks(request);
  };

  const pages = ({ method, path }: StandInRequest) =>
    method === "GET" && /^\/(?:account|download|i\/.+)$/.test(path) ? page(`<h1>${escaped(path)}</h1>`) : undefined;

  return {
    play,
    service(request, origin) {
      // Goes before everything else, so a test can make the whole cloud fail at once.
      if (play.reply) return play.reply;
      if (request.path === "/v1/app/release-policy") return play.policy ? { body: play.policy } : refusal(404, "none");
      return signIn(request, origin) ?? account(request) ?? gateway(request) ?? pages(request);
    },
  };
}

function content(capability: string, prompt: string): StandInReply {
  if (capability === "image") return { headers: { "content-type": "image/png" }, body: makePicture(prompt) };
  const bytes = film(prompt);
  const headers = { "content-type": "video/mp4" };
  if (!prompt.includes("[long]")) return { headers, body: bytes };
  // Players pass over a box of this kind.
  const filling = Buffer.alloc(LONG_FILM_BYTES - bytes.length);
  // An MP4 box opens with its size in four big-endian bytes, which count too, and a four-letter
  // type. The filling is one such box and brings the reply to exactly 104,857,600 bytes: a film of
  // 57,600 bytes gets 104,800,000 more.
  filling.writeUInt32BE(filling.length);
  filling.write("free", 4);
  return { headers, body: Buffer.concat([bytes, filling]) };
}
