import type { RescueGameState } from "../agent/rescue.ts";

/** The game of a conversation. Its agent plays by tools; the page looks on. */
export interface RescueGameOperations {
  /** Reads the game, and begins one where there is none. */
  read(key: RescueGameKey): Promise<RescueGameState>;
  /** Begins the game anew. Fails when it has gone on since the person saw it. */
  restart(key: RescueGameKey & Pick<RescueGameState, "gameId" | "revision">): Promise<RescueGameState>;
}

export interface RescueGameKey {
  organizationId: string;
  /** The workspace in which the agent works. */
  spaceId: string;
  threadId: string;
}
