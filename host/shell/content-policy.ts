import { createHash } from "node:crypto";

/**
 * What the program's page may load and run. Scripts come from the program, from its own inline text, named by hash, and
 * from blob addresses (plug-ins and users' model scripts are modules of that kind). Model services live anywhere.
 */
export function contentPolicy(html: string, ownOrigins: readonly string[]): string {
  const own = ownOrigins.join(" ");
  const inline = [...html.matchAll(/<script>([\s\S]*?)<\/script>/g)].map(
    ([, text = ""]) => `'sha256-${createHash("sha256").update(text).digest("base64")}'`,
  );
  return Object.entries({
    "default-src": own,
    "script-src": [own, "blob:", ...inline].join(" "),
    "worker-src": `${own} blob:`,
    "style-src": `${own} 'unsafe-inline'`,
    "img-src": `${own} https: blob: data:`,
    "media-src": `${own} https: blob: data:`,
    "font-src": `${own} data:`,
    "connect-src": `${own} https: http: wss: ws: blob: data:`,
    "frame-src": `${own} blob:`,
    "object-src": "'none'",
    "base-uri": "'none'",
    "form-action": "'none'",
    "frame-ancestors": "'none'",
  })
    .map(([name, value]) => `${name} ${value}`)
    .join("; ");
}

/** What would open a question or a chooser of the browser's own. The program needs none of it. */
export const PERMISSIONS_POLICY = [
  "bluetooth",
  "display-capture",
  "hid",
  "identity-credentials-get",
  "payment",
  "publickey-credentials-create",
  "publickey-credentials-get",
  "serial",
  "usb",
]
  .map((name) => `${name}=()`)
  .join(", ");
