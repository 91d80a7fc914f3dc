import { provideEditors } from "../open/features.ts";

/** What opens over the canvas for a node, by its kind. */
provideEditors({});
