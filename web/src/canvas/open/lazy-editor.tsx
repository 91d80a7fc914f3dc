import { type ComponentType, lazy, Suspense } from "react";
import type { EditorProps } from "./features.ts";

/** An editor whose code comes when it is first opened. */
export function lazyEditor(load: () => Promise<{ default: ComponentType<EditorProps> }>): ComponentType<EditorProps> {
  const Editor = lazy(load);
  return (props) => (
    <Suspense>
      <Editor {...props} />
    </Suspense>
  );
}
