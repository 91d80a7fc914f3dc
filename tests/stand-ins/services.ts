import { chatgpt } from "./chatgpt.ts";
import type { StandInService } from "./contract.ts";
import { gemini } from "./gemini.ts";
import { minimax } from "./minimax.ts";
import { openai } from "./openai.ts";
import { taskServices } from "./task-services.ts";

/** Asked one after another; the first that knows the path answers. */
export const services: readonly StandInService[] = [...taskServices, gemini, minimax, chatgpt, openai];
