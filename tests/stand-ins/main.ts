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

MiniMax has a provider of its own: give it the same Base URL and key.
`);
