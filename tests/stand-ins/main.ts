import { playCloud } from "./cloud.ts";
import type { StandInRequest, StandInService } from "./contract.ts";
import { STAND_IN_MODELS } from "./openai.ts";
import { startStandIns } from "./server.ts";

/**
 * The cloud takes the port after this one, so two have to be free: 4480 and 4481 by default.
 */
const port = Number(process.env.PORT ?? 4480);
const onRequest = ({ method, path, body }: StandInRequest) =>
  console.log(method, path, JSON.stringify(body).slice(0, 300));
/**
 * A taken port ends the process with a hint, and other errors are thrown on. As the handler
 * returns never, the result is typed as a started server without undefined.
 */
const start = (at: number, first?: StandInService) =>
  startStandIns({ port: at, first, onRequest }).catch((error: NodeJS.ErrnoException): never => {
    if (error.code !== "EADDRINUSE") throw error;
    console.error(`Port ${at} is taken: are they played already? For another one: PORT=${port + 10} npm run stand-ins`);
    process.exit(1);
  });
const { url } = await start(port);
const cloud = await start(port + 1, playCloud().service);

console.log(`The outside services are played at ${url}

To try the program without an account, open its settings and add a provider:
  Type           Custom provider
  Protocol       OpenAI, or Gemini
  API endpoint   ${url}
  API Key        any text
  Models         ${STAND_IN_MODELS.join(", ")}

MiniMax, Zhipu, fal, AutoDL and HiAPI have providers of their own: give them the same API endpoint and key.
A film is done at the third look. One whose prompt holds [fail] fails, one with [stall] never ends.
A prompt may direct the agent's model, for instance to run a command: [call bash {"command":"ls"}] [then] [say Done.]

To try the account and the plan, whose cloud is played at ${cloud.url}, start the program with:
  LUMAVANE_CLOUD_URL=${cloud.url} LUMAVANE_WEB_URL=${cloud.url} LUMAVANE_GATEWAY_URL=${cloud.url} npm start
On the plan a film is long with [long], waits for a second request with [blocked], and finds no credits with [credits].
`);
