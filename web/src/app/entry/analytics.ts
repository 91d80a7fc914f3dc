import { type RuntimeSetting, runtimeSetting } from "../../lib/endpoints.ts";

interface AnalyticsWindow {
  dataLayer?: unknown[];
  gtag?: (...args: unknown[]) => void;
  _hmt?: unknown[];
}

const running = { ga4: false, baidu: false };
let started = false;
let reported = "";

function addScript(address: string) {
  const script = document.createElement("script");
  script.async = true;
  script.src = address;
  document.head.append(script);
}

/** Sets one service up when its id is configured; a failure leaves the page and the other service alone. */
function start(setting: RuntimeSetting, setUp: (id: string) => void): boolean {
  const id = runtimeSetting(setting);
  if (!id) return false;
  try {
    setUp(encodeURIComponent(id));
    return true;
  } catch {
    return false;
  }
}

/** Starts the page analytics of a web site that has them configured. */
export function initAnalytics(): void {
  if (started || typeof window === "undefined") return;
  started = true;
  const page = window as AnalyticsWindow;
  running.ga4 = start("ANALYTICS_GA4_ID", (id) => {
    page.dataLayer ??= [];
    const { dataLayer } = page;
    // Google's script carries out what is an argument list, and takes an array for something else.
    page.gtag = function () {
      // biome-ignore lint/complexity/noArguments: an array of the arguments is no argument list
      dataLayer.push(arguments);
    };
    addScript(`https://www.googletagmanager.com/gtag/js?id=${id}`);
    page.gtag("js", new Date());
    page.gtag("config", decodeURIComponent(id), { send_page_view: false });
  });
  running.baidu = start("ANALYTICS_BAIDU_ID", (id) => {
    page._hmt ??= [];
    // Otherwise the first page counts twice, and its whole address is sent.
    page._hmt.push(["_setAutoPageview", false]);
    addScript(`https://hm.baidu.com/hm.js?${id}`);
  });
}

/** The path only: a query may hold what nobody else should see. */
export function reportPageView(path: string): void {
  if (path === reported) return;
  reported = path;
  const page = window as AnalyticsWindow;
  if (running.ga4) page.gtag?.("event", "page_view", { page_path: path });
  if (running.baidu) page._hmt?.push(["_trackPageview", path]);
}
