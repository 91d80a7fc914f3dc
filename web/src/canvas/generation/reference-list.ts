import { RequestError } from "../../generation/shared/errors.ts";
import { type ReferenceKind, referenceLabel } from "../../project/graph/references.ts";
import type { ReferenceImage, ReferenceMedia } from "../../types/media.ts";
import { translate } from "../../ui/i18n/runtime.ts";
import type { GenerationRequestContext, ReferenceInput } from "./reference-input.ts";

export const missingReference = (name: string): RequestError =>
  new RequestError(translate("autodlGeneration.missingReference", { name }));

type AnyFile = ReferenceImage | ReferenceMedia;
const addressOf = (file: AnyFile) => ("dataUrl" in file ? file.dataUrl || file.url : file.url);

/** Whether the text stands in the prompt already, on lines of its own: an earlier composition has put it there. */
const standsIn = (prompt: string, text: string): boolean => `\n${prompt.trim()}\n`.includes(`\n${text.trim()}\n`);

/** What goes out with a prompt, each thing once. A medium's label is its place in the list of its kind. */
export class ReferenceList {
  readonly #media: { image: ReferenceImage[]; video: ReferenceMedia[]; audio: ReferenceMedia[] } = {
    image: [],
    video: [],
    audio: [],
  };
  readonly #appendix: string[] = [];
  readonly #labels = new Map<string, string>();
  readonly #options: { isLabelled: boolean; isSpoken?: boolean; prompt: string };
  #textCount = 0;

  /**
   * The prompt speaks of labelled texts by their label, unless it is read out; other texts are added to it as they are.
   */
  constructor(options: { isLabelled: boolean; isSpoken?: boolean; prompt: string }) {
    this.#options = options;
  }

  /** Answers with the names by which the prompt speaks of what the input holds. */
  add(input: ReferenceInput): string {
    switch (input.type) {
      case "group":
        return input.children.map((child) => this.add(child)).join(this.#options.isSpoken ? "\n" : "、");
      case "text":
        return this.#once(`text:${input.nodeId}`, () => this.#addText(input.text));
      case "image":
        return this.#addFiles(input, this.#media.image, input.images);
      case "video":
        return this.#addFiles(input, this.#media.video, input.video ? [input.video] : []);
      case "audio":
        return this.#addFiles(input, this.#media.audio, input.audio ? [input.audio] : []);
    }
  }

  #once(key: string, add: () => string): string {
    const label = this.#labels.get(key) ?? add();
    this.#labels.set(key, label);
    return label;
  }

  #addText(text: string): string {
    const label = `【${referenceLabel("text", this.#textCount++)}】`;
    const { isLabelled, isSpoken, prompt } = this.#options;
    if (isLabelled && isSpoken) return text;
    const added = isLabelled ? `${label}\n${text}` : text;
    if (!standsIn(prompt, added)) this.#appendix.push(added);
    return label;
  }

  #addFiles<File extends AnyFile>(
    { type, title, nodeId }: ReferenceInput & { type: ReferenceKind },
    list: File[],
    files: readonly File[],
  ): string {
    if (files.length === 0) throw missingReference(title || nodeId);
    return files
      .map((file) => {
        if (!addressOf(file) && !file.storageKey && !file.assetRef) {
          throw missingReference(file.name || title || nodeId);
        }
        return this.#once(`${type}:${file.id}:${file.storageKey ?? ""}`, () =>
          referenceLabel(type, list.push(file) - 1),
        );
      })
      .join("、");
  }

  contextOf(prompt: string): GenerationRequestContext {
    const { image, video, audio } = this.#media;
    return {
      prompt: this.#appendix.length > 0 ? [prompt.trim(), ...this.#appendix].join("\n\n") : prompt,
      referenceImages: image,
      referenceVideos: video,
      referenceAudios: audio,
      textCount: this.#textCount,
      imageCount: image.length,
      videoCount: video.length,
      audioCount: audio.length,
    };
  }
}
