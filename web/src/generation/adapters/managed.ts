import type { RemoteMediaAdapter } from "./contract.ts";

/** Most users have their own keys: what the plan needs comes with its first use. */
const pictures = () => import("../managed/picture-tasks.ts");

export const managedImage: RemoteMediaAdapter = {
  id: "lumavane.managed-image",
  version: 1,
  modality: "image",
  execution: "remote_task",
  idempotentSubmit: true,
  validate: async (context) => (await pictures()).validatePicture(context),
  submit: async (context) => (await pictures()).submitPicture(context),
  query: async (context) => (await pictures()).queryPicture({ ...context, recover: false }),
  recover: async (context) => (await pictures()).queryPicture({ ...context, recover: true }),
};
