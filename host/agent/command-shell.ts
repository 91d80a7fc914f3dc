import { existsSync } from "node:fs";
import type { ToolDefinition } from "@earendil-works/pi-coding-agent";

/** What runs the agent's commands: a bash, with its path where the runtime would not find it, or Windows' own shell. */
export type CommandShell = { kind: "bash"; path?: string } | { kind: "powershell" };

/** Windows has a bash only where Git or the like was installed, for everybody or for this user alone. */
export function findCommandShell(
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
  exists: (path: string) => boolean = existsSync,
): CommandShell {
  if (platform !== "win32") return { kind: "bash" };
  const programs = [env.ProgramFiles, env["ProgramFiles(x86)"], env.LOCALAPPDATA && `${env.LOCALAPPDATA}\\Programs`];
  // The one of the system itself belongs to a Linux beside it, which knows no "C:\".
  const folders = (env.PATH ?? "").split(";").filter((folder) => !/\\(system32|windowsapps)\\?$/i.test(folder));
  const path = [
    ...programs.flatMap((folder) => (folder ? `${folder}\\Git\\bin` : [])),
    ...folders.filter(Boolean).map((folder) => folder.replace(/\\$/, "")),
  ]
    .map((folder) => `${folder}\\bash.exe`)
    .find(exists);
  return path ? { kind: "bash", path } : { kind: "powershell" };
}

/** The tool for commands. It keeps its name, by which rules and conversations know it; the model reads which shell it is. */
export async function createCommandTool(cwd: string, shell: CommandShell): Promise<ToolDefinition> {
  const runtime = await import("@earendil-works/pi-coding-agent");
  if (shell.kind === "bash") {
    return runtime.createBashToolDefinition(cwd, {
      ...(shell.path && { shellPath: shell.path }),
    }) as unknown as ToolDefinition;
  }
  const tool = runtime.createPowerShellToolDefinition(cwd);
  const description = `${tool.description} This machine has no bash: write the command for PowerShell.`;
  return { ...tool, name: "bash", description } as unknown as ToolDefinition;
}
