import { imageProfileDescriptors } from "./image-profiles.ts";
import { imageSchemas } from "./image-schemas.ts";
import { createFalProfileRegistry, createReviewedFalProfile } from "./profile.ts";
import { videoProfileDescriptors } from "./video-profiles.ts";
import { videoSchemas } from "./video-schemas.ts";

export const falProfileDescriptors = [...imageProfileDescriptors, ...videoProfileDescriptors];

/** The built-in endpoints, the same for page and host. */
export const { getFalProfile, listFalProfiles } = createFalProfileRegistry([
  ...imageProfileDescriptors.map((one) => createReviewedFalProfile(one, imageSchemas[one.endpointId], "image")),
  ...videoProfileDescriptors.map((one) => createReviewedFalProfile(one, videoSchemas[one.endpointId], "video")),
]);
