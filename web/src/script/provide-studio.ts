import { provideEditors } from "../canvas/open/features.ts";
import { lazyEditor } from "../canvas/open/lazy-editor.tsx";

/** What opens when a script is double-clicked. */
provideEditors({ "script-studio": lazyEditor(() => import("./shell/script-studio.tsx")) });
