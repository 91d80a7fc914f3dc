import type { ScriptImageGen, ScriptVideoGen } from "../../types/script.ts";
import { number, type Reader, readFields, text } from "../fields.ts";

const MOST_PICTURES = 15;

const said: Reader<string> = (value) => text(value)?.trim() || undefined;
const count: Reader<number> = (value) => {
  const given = number(value);
  return given === undefined ? undefined : Math.min(Math.max(Math.floor(Math.abs(given)), 1), MOST_PICTURES);
};

/** The settings for storyboard images that can be used, whatever was given. */
export const imageGenMetadataPatch = (value: unknown): ScriptImageGen =>
  readFields<ScriptImageGen>(value, { model: said, size: said, quality: said, background: said, count });

/** The same for the films of shots. */
export const videoGenMetadataPatch = (value: unknown): ScriptVideoGen =>
  readFields<ScriptVideoGen>(value, {
    model: said,
    size: said,
    vquality: said,
    seconds: said,
    generateAudio: said,
    watermark: said,
  });
