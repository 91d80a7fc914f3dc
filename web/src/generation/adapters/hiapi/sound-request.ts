/*
 * Builds the bodies of speech and music tasks. Values given with the request come before the
 * configured ones, and fixed defaults fill what both leave open. Nothing here consults the
 * catalogue, so these values are sent without being fitted to a list.
 */
import type { AdapterContext } from "../contract.ts";
import { firstText } from "./catalog-values.ts";
import { type HiapiTaskBody, splitModelRef } from "./task.ts";

const DIALOGUE_VOICE = "EkK5I93UQWFDigLMpZcX";
const SPEECH_VOICE = "longanlingxin";

/** The voice that the settings start with belongs to another service. */
function voiceOf({ config, params }: AdapterContext, own: string): string {
  const voice = firstText(params.voice, config.audioVoice);
  return !voice || voice === "alloy" ? own : voice;
}

/**
 * The whole prompt becomes a single line by one voice; format, speed and instructions aren't
 * passed on.
 */
function dialogue(context: AdapterContext): Record<string, unknown> {
  // Only a missing value becomes 0.5; an explicit 0 stays 0.
  const stability = Number(context.params.stability ?? 0.5);
  return { dialogue: [{ text: context.prompt, voice: voiceOf(context, DIALOGUE_VOICE) }], stability };
}

const formatOf = ({ config, params }: AdapterContext) => firstText(params.format, config.audioFormat) || "mp3";

function speech(context: AdapterContext): Record<string, unknown> {
  const { config, prompt, params } = context;
  // An empty string in the parameters hides the configured speed, and rate is then left out.
  // Otherwise "1.25" gives 1.25, while 0 or unreadable text gives 1.
  const speed = params.speed ?? config.audioSpeed;
  const instruction = firstText(params.instructions, config.audioInstructions);
  return {
    text: prompt,
    voice: voiceOf(context, SPEECH_VOICE),
    format: formatOf(context),
    ...(speed !== "" && { rate: Number(speed) || 1 }),
    ...(instruction && { instruction }),
  };
}

const bodyOf = ({ config }: AdapterContext, input: Record<string, unknown>): HiapiTaskBody => {
  const { name, route } = splitModelRef(config.model);
  return { model: name, ...(route && { route }), input };
};

export function buildHiapiSpeechRequest(context: AdapterContext): HiapiTaskBody {
  // Tests the full reference from its start, so a longer name or a route behind it still counts as
  // dialogue.
  const speaksDialogue = /^elevenlabs\/text-to-dialogue/i.test(context.config.model);
  return bodyOf(context, speaksDialogue ? dialogue(context) : speech(context));
}

export function buildHiapiMusicRequest(context: AdapterContext): HiapiTaskBody {
  const { prompt, params } = context;
  // Even an empty text is sent as lyrics; a value of another type is left out.
  const lyrics = typeof params.lyrics === "string" ? { lyrics: params.lyrics } : {};
  return bodyOf(context, { prompt, ...lyrics, audio_format: formatOf(context) });
}
