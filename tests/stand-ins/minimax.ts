/*
 * Answers the picture, speech and music calls of the MiniMax format, and leaves other paths to
 * other services by returning undefined.
 */
import { fieldOf, type StandInService } from "./contract.ts";
import { makePicture, tone } from "./media.ts";

const done = (data: unknown) => ({ body: { data, base_resp: { status_code: 0, status_msg: "success" } } });

export const minimax: StandInService = ({ method, path, body }, origin) => {
  if (method !== "POST") return undefined;
  if (path === "/v1/image_generation") {
    const count = Number(fieldOf(body, "n")) || 1;
    // The index goes before the prompt so that the pictures of one reply have different texts:
    // 0cat, 1cat.
    const image_base64 = Array.from({ length: count }, (_, index) =>
      makePicture(`${index}${fieldOf(body, "prompt")}`).toString("base64"),
    );
    return done({ image_base64 });
  }
  if (path !== "/v1/t2a_v2" && path !== "/v1/music_generation") return undefined;
  // Without this format the bytes go out as hex text.
  const asAddress = fieldOf(body, "output_format") === "url";
  return done({ audio: asAddress ? `${origin}/media/tone.mp3` : tone().toString("hex") });
};
