/** "terminal-<where>-<when>-<chance>"; panes of a split have "split" in place of the space. */
export function newSessionId(where: string): string {
  const chance = Math.floor(Math.random() * 36 ** 4)
    .toString(36)
    .padStart(4, "0");
  return `terminal-${where}-${Date.now()}-${chance}`;
}

/** The host names those of agents after their space: "agent-<space>-<mark>". */
export const isAgentSessionId = (id: string) => id.startsWith("agent-");

export const spaceIdFromAgentSessionId = (id: string) => /^agent-(.+)-[^-]+$/.exec(id)?.[1];
