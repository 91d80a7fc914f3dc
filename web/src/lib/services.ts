/** Where the outside services publish their interfaces. */
const PUBLISHED = {
  openai: "https://api.openai.com",
  gemini: "https://generativelanguage.googleapis.com",
  fal: "https://queue.fal.run",
  "fal-catalog": "https://api.fal.ai",
  openrouter: "https://openrouter.ai",
  "minimax-cn": "https://api.minimaxi.com",
  "minimax-global": "https://api.minimax.io",
  deepseek: "https://api.deepseek.com",
  moonshot: "https://api.moonshot.cn",
  zhipu: "https://open.bigmodel.cn",
  hiapi: "https://api.hiapi.ai",
  "hiapi-catalog": "https://www.hiapi.ai",
  autodl: "https://www.autodl.art",
  "chatgpt-sign-in": "https://auth.openai.com",
  chatgpt: "https://chatgpt.com",
} as const;
export type ServiceName = keyof typeof PUBLISHED;

/** A run against stand-ins names theirs as settings of the environment: "SERVICE_fal". */
export type ServiceSetting = `SERVICE_${ServiceName}`;
export const SERVICE_SETTINGS = Object.keys(PUBLISHED).map((name) => `SERVICE_${name}` as ServiceSetting);

const FURTHER_HOSTS: Partial<Record<ServiceName, readonly string[]>> = {
  fal: ["fal.run"],
  "minimax-cn": ["api.minimax.chat"],
  "minimax-global": ["api.minimaxi.chat"],
  moonshot: ["api.moonshot.ai"],
  zhipu: ["api.z.ai"],
  autodl: ["autodl.art"],
};

type Settings = Partial<Record<ServiceSetting, unknown>>;
const pageSettings = () => (globalThis as { __RUNTIME_CONFIG__?: Settings }).__RUNTIME_CONFIG__;

/** The origin of a service, or of its stand-in when the runtime configuration names one: the page's, or the given one. */
export function serviceOrigin(name: ServiceName, settings: Settings | undefined = pageSettings()): string {
  const given = settings?.[`SERVICE_${name}`];
  return typeof given === "string" && given !== "" ? given : PUBLISHED[name];
}

/** Where a service really is. */
export const publishedOrigin = (name: ServiceName): string => PUBLISHED[name];

/** The host names under which a service is known, whatever a test run puts in its place. */
export const publishedHosts = (name: ServiceName): string[] => [
  new URL(PUBLISHED[name]).hostname,
  ...(FURTHER_HOSTS[name] ?? []),
];
