import type { ComponentType } from "react";
import { lazyPart, NotLoadedNotice } from "../../ui/shared/lazy-part.tsx";
import type { EditorProps } from "./features.ts";

/** An editor whose code comes when it is first opened. */
export const lazyEditor = (load: () => Promise<{ default: ComponentType<EditorProps> }>): ComponentType<EditorProps> =>
  lazyPart(load, NotLoadedNotice);
