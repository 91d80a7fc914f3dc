/*
 * Builds the program; a rejected build ends the script with an error.
 */
import { buildProgram } from "./program-build.ts";

await buildProgram();
