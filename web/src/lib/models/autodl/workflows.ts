/**
 * Holds a fixed table of video workflows and finds one by its id. Each entry states the limits of
 * its prompt and duration, the resolutions it offers and the media inputs it takes. Small builders
 * make the repeated parts, so an entry shows mainly where it differs from its neighbours. This
 * union closes the set of label keys: an entry with a label that isn't listed here fails the type
 * check.
 */
type WorkflowLabel =
  | "b99Frames"
  | "b99Text"
  | "b99Images12"
  | "motionRetargeting"
  | "imagesAudio15"
  | "images15"
  | "imagesAudio"
  | "lipSync"
  | "images"
  | "text"
  | "frames";

/**
 * One media input of a workflow: the name it is sent under and the MIME types it takes.
 */
export interface AutodlMediaSlot {
  field: string;
  kind: "image" | "audio" | "video";
  required: boolean;
  acceptTypes: readonly string[];
}

export interface AutodlWorkflow {
  id: string;
  labelKey: `autodl.workflows.${WorkflowLabel}`;
  /**
   * Left out where the workflow takes no prompt, as in motion retargeting and lip sync, so readers
   * must handle its absence.
   */
  prompt?: { minLength: number; maxLength: number };
  /** `field` is the input that carries the seconds. */
  duration?: { field: string; integer: boolean; min: number; max: number; default: number };
  /**
   * The default has to be one of the options; the type doesn't enforce it.
   */
  resolution: { options: readonly string[]; default: string };
  media: readonly AutodlMediaSlot[];
}

/**
 * Keyed by slot kind, so slots of one kind share the same list, and a new kind needs an entry here
 * before slot compiles.
 */
const ACCEPTED = {
  image: ["image/jpeg", "image/png", "image/webp"],
  audio: ["audio/mpeg", "audio/wav", "audio/mp4", "audio/flac"],
  video: ["video/mp4", "video/webm"],
} as const;

const slot = (kind: AutodlMediaSlot["kind"], field: string, required = false): AutodlMediaSlot => ({
  field,
  kind,
  required,
  acceptTypes: ACCEPTED[kind],
});
/**
 * Nine slots, ref_image_0 to ref_image_8. With true just the first is required, which amounts to
 * "at least one picture"; with false all nine may stay empty.
 */
const images = (firstRequired: boolean) =>
  Array.from({ length: 9 }, (_, index) => slot("image", `ref_image_${index}`, firstRequired && index === 0));
const audios = () => Array.from({ length: 3 }, (_, index) => slot("audio", `ref_audio_${index}`));
/**
 * Both ends are required: a workflow with these slots can't run from a first frame alone.
 */
const frames = () => [slot("image", "first_frame", true), slot("image", "last_frame", true)];

const upTo = (maxLength: number) => ({ minLength: 1, maxLength });
/**
 * The default of 5 is fixed, so max must not be below 5. Lip sync carries its seconds in
 * audio_duration, and one workflow passes false for integer to allow fractions.
 */
const seconds = (max: number, field = "duration", integer = true) => ({ field, integer, min: 1, max, default: 5 });
/**
 * The initial size is not added to the options, so callers name it twice: once as the default and
 * once at its place in the list.
 */
const sizes = (initial: string, ...options: string[]) => ({ options, default: initial });

const B99 = sizes("736p竖", "736p竖", "736p横", "736p(1:1)");
const TWO = sizes("768p竖", "480p竖", "768p竖", "480p横", "768p横");
const TWO_AND_SQUARE = sizes("768p竖", "480p竖", "768p竖", "480p横", "768p横", "480p(1:1)", "768p(1:1)");
const THREE = sizes("768p竖", "480p竖", "768p竖", "1080p竖", "480p横", "768p横", "1080p横");
/**
 * Takes over the six options of THREE and adds three square ones, so a change to THREE changes
 * this list too.
 */
const THREE_AND_SQUARE = sizes("768p竖", ...THREE.options, "480p(1:1)", "768p(1:1)", "1080p(1:1)");

/** The built-in video workflows; each id is also the name of the channel's model. */
export const AUTODL_WORKFLOWS: readonly AutodlWorkflow[] = [
  {
    id: "minimax_h3_b99_002",
    labelKey: "autodl.workflows.b99Frames",
    prompt: upTo(10_000),
    duration: seconds(15),
    resolution: B99,
    media: frames(),
  },
  {
    id: "minimax_h3_b99_001",
    labelKey: "autodl.workflows.b99Text",
    prompt: upTo(10_000),
    duration: seconds(15),
    resolution: B99,
    media: [],
  },
  {
    id: "minimax_h3_b99_003_12s",
    labelKey: "autodl.workflows.b99Images12",
    prompt: upTo(10_000),
    duration: seconds(12),
    resolution: B99,
    media: images(true),
  },
  {
    id: "wan2.2animate-v4-motion_retargeting",
    labelKey: "autodl.workflows.motionRetargeting",
    resolution: sizes("464*832px(竖版)", "464*832px(竖版)", "832*464px(横版)"),
    media: [slot("image", "ref_image", true), slot("video", "ref_video", true)],
  },
  {
    id: "minimax_h3_image_audio_to_video_v2_15s",
    labelKey: "autodl.workflows.imagesAudio15",
    prompt: upTo(10_000),
    duration: seconds(15),
    resolution: TWO,
    media: [...images(false), ...audios()],
  },
  {
    id: "minimax_h3_lightx2v_v5_15s",
    labelKey: "autodl.workflows.images15",
    prompt: upTo(500_000),
    duration: seconds(15),
    resolution: TWO_AND_SQUARE,
    media: images(true),
  },
  {
    id: "minimax_h3_image_audio_to_video_v2",
    labelKey: "autodl.workflows.imagesAudio",
    prompt: upTo(10_000),
    duration: seconds(10),
    resolution: THREE,
    media: [...images(false), ...audios()],
  },
  {
    id: "minimax_h3_image_audio_to_video",
    labelKey: "autodl.workflows.lipSync",
    duration: seconds(15, "audio_duration"),
    resolution: THREE,
    media: [slot("image", "ref_image_0", true), slot("audio", "ref_audio_0", true)],
  },
  {
    id: "minimax_h3_lightx2v_v5",
    labelKey: "autodl.workflows.images",
    prompt: upTo(500_000),
    duration: seconds(10),
    resolution: THREE_AND_SQUARE,
    media: [...images(true), ...audios()],
  },
  {
    id: "minimax_h3_lightx2v_no_pic",
    labelKey: "autodl.workflows.text",
    prompt: upTo(200_000),
    duration: seconds(15),
    resolution: TWO_AND_SQUARE,
    media: [],
  },
  {
    id: "minimax_h3_lightx2v",
    labelKey: "autodl.workflows.frames",
    prompt: upTo(2_000_000),
    duration: seconds(15, "duration", false),
    resolution: TWO_AND_SQUARE,
    media: frames(),
  },
];

/**
 * Compares the whole id, since some ids begin with another: minimax_h3_lightx2v is also the start
 * of minimax_h3_lightx2v_v5. An unknown id gives undefined.
 */
export const getAutodlWorkflow = (id: string): AutodlWorkflow | undefined =>
  AUTODL_WORKFLOWS.find((workflow) => workflow.id === id);
