import { fieldOf, type StandInService } from "./contract.ts";
import { openai } from "./openai.ts";

const BACK_END = "/backend-api/codex";
const HOUR = 3600;
/** A device code is entered by the second look. */
const looks = new Map<string, number>();

/** The access key of an account. Its scenes are planned under it. */
export function chatGptKey(account: string): string {
  const claims = { "https://api.openai.com/auth": { chatgpt_account_id: account } };
  return ["{}", JSON.stringify(claims), "signature"].map((part) => Buffer.from(part).toString("base64")).join(".");
}

/** The subscription with its sign-in. The code that the browser brings back is the name of the account. */
export const chatgpt: StandInService = (request, origin) => {
  const { path, body } = request;
  if (path.startsWith(BACK_END)) return openai({ ...request, path: path.slice(BACK_END.length) }, origin);
  if (path === "/oauth/token") {
    const form = new URLSearchParams(String(body));
    const account = form.get("code") ?? form.get("refresh_token") ?? "";
    if (account === "refused") return { status: 400, body: { error: { message: "This code is not known" } } };
    return { body: { access_token: chatGptKey(account), refresh_token: account, expires_in: HOUR } };
  }
  if (path === "/api/accounts/deviceauth/usercode") {
    const id = String(looks.size);
    looks.set(id, 0);
    return { body: { device_auth_id: id, user_code: "ABCD-1234", interval: 1 } };
  }
  if (path === "/api/accounts/deviceauth/token") {
    const id = String(fieldOf(body, "device_auth_id"));
    const count = (looks.get(id) ?? 0) + 1;
    looks.set(id, count);
    return count < 2 ? { status: 403 } : { body: { authorization_code: "device", code_verifier: "verifier" } };
  }
  return undefined;
};
