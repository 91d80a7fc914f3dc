import { join } from "node:path";

/** Where the program keeps its own files in a user's home folder. */
export function appFolders(home: string) {
  const data = join(home, ".lumavane");
  /** Projects and library lie in plain sight: their files are the user's. */
  const workspaces = join(home, "lumavane-workspace");
  return {
    home,
    data,
    skills: join(data, "skills"),
    agentSessions: join(data, "agent-sessions"),
    workspaces,
    library: join(workspaces, "library"),
  };
}
export type AppFolders = ReturnType<typeof appFolders>;
