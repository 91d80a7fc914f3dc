import { STAND_IN_MODELS } from "./openai.ts";
import { startStandIns } from "./server.ts";

const { url } = await startStandIns({
  port: Number(process.env.PORT ?? 4480),
  onRequest: ({ method, path, body }) => console.log(method, path, JSON.stringify(body).slice(0, 300)),
});

console.log(`The outside services are played at ${url}

To try the program without an account, open its settings and add a provider:
  Type           Custom provider
  API format     OpenAI, or Gemini
  Base URL       ${url}
  API key        any text
  Models         ${STAND_IN_MODELS.join(", ")}

MiniMax, Zhipu, fal, AutoDL and HiAPI have providers of their own: give them the same Base URL and key.
A film is done at the third look. One whose prompt holds [fail] fails, one with [stall] never ends.
A prompt may direct the agent's model, for instance to run a command: [call bash {"command":"ls"}] [then] [say Done.]
`);
