import { join } from "node:path";

/** Where the program keeps its own files in a user's home folder. */
export function appFolders(home: string) {
  const data = join(home, ".lumavane");
  return { data, skills: join(data, "skills"), agentSessions: join(data, "agent-sessions") };
}
