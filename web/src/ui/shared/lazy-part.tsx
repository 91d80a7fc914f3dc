import { type ComponentType, createElement, lazy, Suspense, useEffect, useState } from "react";
import { InlineNotice } from "../controls/inline-notice.tsx";
import { notify } from "../controls/notify.tsx";
import { translate } from "../i18n/runtime.ts";

const NotLoaded = () => (
  <InlineNotice kind="error" className="m-4">
    {translate("pageError.notLoaded")}
  </InlineNotice>
);

/** For parts that lie over the page: they close, if they can. */
export function NotLoadedNotice({ onClose }: { onClose?: () => void }): null {
  useEffect(() => {
    notify("error", translate("pageError.notLoaded"), { key: "not-loaded" });
    onClose?.();
  }, [onClose]);
  return null;
}

/**
 * A part of the page whose code comes when it is first shown. On the web site that fails without a connection, and when
 * a newer version has taken the old one's place. Then only this part is missing, and the next opening tries again.
 */
export function lazyPart<P extends object>(
  load: () => Promise<{ default: ComponentType<P> }>,
  Missing: ComponentType<P> = NotLoaded,
): ComponentType<P> {
  const prepare = (): ComponentType<P> =>
    lazy(() =>
      load().catch((error: unknown) => {
        console.error("[page] a part couldn't be loaded:", error);
        latest = prepare();
        return { default: Missing };
      }),
    );
  let latest = prepare();
  return function Part(props) {
    const [shown] = useState(() => latest);
    return <Suspense>{createElement(shown, props)}</Suspense>;
  };
}
