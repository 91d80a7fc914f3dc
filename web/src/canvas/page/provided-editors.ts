import { provideEditors } from "../open/features.ts";
import { lazyEditor } from "../open/lazy-editor.tsx";

/** What opens over the canvas for a node, by its kind. */
provideEditors({
  crop: lazyEditor(() => import("../editors/crop/crop-editor.tsx")),
  mask: lazyEditor(() => import("../editors/mask/mask-editor.tsx")),
  angle: lazyEditor(() => import("../editors/angle/angle-editor.tsx")),
  split: lazyEditor(() => import("../editors/split/split-editor.tsx")),
  upscale: lazyEditor(() => import("../editors/upscale/upscale-editor.tsx")),
  "preview-3d": lazyEditor(() => import("../nodes/model3d/model3d-preview.tsx")),
  "super-resolution": lazyEditor(() => import("../editors/super-resolution.tsx")),
});
