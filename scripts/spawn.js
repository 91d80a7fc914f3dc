import { spawn } from "node:child_process";

/**
 * Starts npm or a program of the packages. Windows starts those through its shell, and Node warns of arguments beside one.
 * @param {string} program
 * @param {string[]} args
 * @param {import("node:child_process").SpawnOptions} options
 */
export function spawnProgram(program, args, options) {
  if (process.platform !== "win32") return spawn(program, args, options);
  const words = [program, ...args].map((word) => (/\s/.test(word) ? `"${word}"` : word));
  return spawn(words.join(" "), { ...options, shell: true });
}
