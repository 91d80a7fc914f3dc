/*
 * Holds the English messages for failed or refused generation requests, covering missing settings,
 * HTTP failures, image sizes, references, and the answers of the separate services. Many texts
 * carry placeholders, which `translateKey` fills from the parameters of the call. A value that the
 * caller leaves out stays visible as its raw `{{name}}`, so whoever raises a message has to pass
 * every name in it. The names must also match those of the Chinese text, which the dictionary test
 * checks.
 */
import type { Texts } from "../texts.ts";
import type { apiErrors as zh } from "../zh-CN/api-errors.ts";

/**
 * Values go in unchanged: `status` 500 gives "Request failed (HTTP 500)", and a word such as
 * `type` or `kind` has to arrive already worded for the reader. Plural endings are settled before
 * the values go in, so a "[s]" within a model's name is left alone. The image limits are fixed
 * numbers in the text and must move together with the checks they describe. They apply jointly:
 * 3840x2160 is exactly 8294400 pixels and fits, 3840x3840 keeps to the edge limit but has 14745600
 * pixels, too many.
 */
export const apiErrors: Texts<typeof zh> = {
  managedVideoMissingReference:
    "Managed model “{{model}}” requires reference {{field}}. Add it, or choose a managed video model that supports your references.",
  managedVideoUnexpectedReference:
    "Managed model “{{model}}” supports at most {{count}} {{kind}} references. Remove extra references or choose another managed video model.",
  referenceImageCompressionFailed:
    "Could not compress the reference image. Choose another image, or turn off “Compress reference images” in Settings to use the original.",
  requestFailed: "Request failed",
  requestCanceled: "Request canceled",
  baseUrlRequired: "Configure the Base URL first",
  apiKeyRequired: "Configure the API key first",
  authenticationFailed: "Authentication failed. Check the API key, plan permissions, and model permissions.",
  rateLimited: "The request was rate-limited or the quota is insufficient. Try again later.",
  notFound: "The endpoint was not found (404). Check the Base URL and selected model.",
  badGateway: "Gateway error (502). The API service is temporarily unavailable.",
  serviceBusy: "Service unavailable (503). Try again later.",
  httpFailed: "Request failed (HTTP {{status}}). Check the Base URL and API key.",
  htmlError: "The service returned an HTML error page ({{preview}})",
  audioModelRequired: "Configure an audio model first",
  audioGenerationFailed: "Audio generation failed",
  scriptNoAudio: "The model request script did not return audio",
  geminiAudioUnsupported: "The Gemini API format does not support audio generation. Use an OpenAI-format provider.",
  invalidImageSizeFormat: "Unsupported image size. Use auto, 9:16, or 1024x1024.",
  positiveImageRatio: "The image ratio must use positive numbers, such as 9:16.",
  imageRatioLimit: "The image aspect ratio cannot exceed 3:1. Adjust the dimensions.",
  positiveImageDimensions: "Image dimensions must be positive integers, such as 1024x1024.",
  imageDimensionStep: "Image width and height must be multiples of 16.",
  imageEdgeLimit: "The longest image edge cannot exceed 3840px.",
  imagePixelLimit: "The total image pixel count must be between 655360 and 8294400 pixels.",
  unknownImageResponse:
    "The API returned data in an unknown format (fields: {{fields}}). Check model or API compatibility.",
  noImageReturned:
    "The API did not return an image. The prompt may have triggered safety review or the model may not support this operation.",
  imageGenerationFailed: "Image generation failed",
  noImageTaskId: "The image API did not return a task ID",
  geminiRejected: "Gemini rejected the request: {{reason}}",
  geminiNoImage: "The Gemini API did not return an image",
  geminiMaskUnsupported: "The Gemini API format does not support mask editing",
  maskModelUnsupported: "This model does not support mask editing. Use another provider.",
  noContent: "No content returned",
  modelReadFailed: "Failed to load models",
  videoTimeout: "Timed out waiting for the video. Try again later.",
  pluginVideoExpired: "The video task has expired. Generate again.",
  scriptNoVideo: "The model request script did not return a video",
  noPlayableVideo: "The video API did not return a playable video",
  noVideoTaskId: "The video API did not return a task ID",
  videoTaskCreateFailed: "Failed to create video task",
  videoGenerationFailed: "Video generation failed",
  videoTaskQueryFailed: "Failed to query video task",
  videoPromptRequired: "Enter a video prompt first",
  referenceImageReadFailed: "Failed to read the reference image. Choose another image or upload it again.",
  invalidReferenceVideo: "A reference video must be a public URL, asset ID, or locally saved video",
  invalidReferenceAudio: "Reference audio must be a public URL, asset ID, or locally saved audio file",
  videoModelRequired: "Configure a video model first",
  geminiVideoUnsupported: "The Gemini API format does not support video generation. Use an OpenAI-format provider.",
  noVideoTask: "The API did not return a video task",
  videoDownloadFailed: "Failed to download video",
  localAssetReadFailed: "Failed to read the local asset. Add it again.",
  hiapiTaskId: "HiAPI did not return a task ID",
  hiapiTaskStatus: "HiAPI did not return a media task status",
  hiapiUnsupportedStatus: "HiAPI returned an unsupported media task status",
  hiapiTaskFailed: "HiAPI {{type}} task failed",
  hiapiResultUrl: "HiAPI did not return a {{type}} result URL",
  hiapiReferencesUnknown:
    "It isn't known how model {{model}} takes references, so nothing was sent. Disconnect them, or choose another model.",
  hiapiImageToImageNeedsReference:
    "Model {{model}} supports image-to-image only and no reference image was provided. Attach a reference image and retry, or switch to a text-to-image model",
  minimaxPromptRequired: "MiniMax video generation requires a text prompt. Add a description first.",
  managedImageSpecRequiresRatio:
    'Managed image requests for "{{model}}" send a canonical spec string, so size must be a ratio such as 1:1 or 16:9 with an optional 1K/2K/4K or standard/fine/ultra second axis; received "{{size}}"',
  managedImageSpecRatioUnsupported:
    'Model "{{model}}" does not support the ratio "{{ratio}}". Managed pricing only accepts {{ratios}}; choose a declared ratio',
  managedImageSpecTwoAxesUnsupported:
    'Model "{{model}}" declares both resolution tiers and quality tokens, which needs a "ratio|tier|quality" key, but managed image requests carry only one second axis (received size "{{size}}", quality "{{quality}}"). Two-axis managed image models are not supported yet',
  managedImageSpecSecondAxisRequired:
    "This managed model requires a resolution or quality. Choose one in the image settings.",
  managedImageMissingReference:
    "Managed model {{model}} requires a reference image. Add one or choose a text-to-image model.",
  noAutomaticAdapter: "No automatic adapter is available for {{model}}",
  modelRequiresRemoteTask: "{{model}} can't generate for this node. Choose another model.",
  geminiInvalidVideoOperation: "Gemini returned an invalid video operation name",
  geminiNoVideoOperation: "Gemini did not return a video operation name",
  geminiVideoGenerationFailed: "Gemini video generation failed",
};
