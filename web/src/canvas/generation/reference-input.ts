import type { ReferenceImage, ReferenceMedia } from "../../types/media.ts";

interface Named {
  nodeId: string;
  title: string;
}

/** What one node gives to another. Without its file, a medium is one that was connected before it had content. */
export type ReferenceInput =
  | (Named & { type: "image"; images: readonly ReferenceImage[] })
  | (Named & { type: "video"; video?: ReferenceMedia })
  | (Named & { type: "audio"; audio?: ReferenceMedia })
  | (Named & { type: "text"; text: string })
  | (Named & { type: "group"; children: readonly ReferenceInput[] });

/** What one generation sends: the prompt as the model reads it, and the media in the order of their labels. */
export interface GenerationRequestContext {
  prompt: string;
  referenceImages: readonly ReferenceImage[];
  referenceVideos: readonly ReferenceMedia[];
  referenceAudios: readonly ReferenceMedia[];
  textCount: number;
  imageCount: number;
  videoCount: number;
  audioCount: number;
}

/** A prompt with nothing but pictures. */
export const contextOfPictures = (
  prompt: string,
  referenceImages: readonly ReferenceImage[],
): GenerationRequestContext => ({
  prompt,
  referenceImages,
  referenceVideos: [],
  referenceAudios: [],
  textCount: 0,
  imageCount: referenceImages.length,
  videoCount: 0,
  audioCount: 0,
});
