import type { RescueGameState } from "../agent/rescue.ts";

/** The game of a conversation. Its agent plays by tools; the page looks on. */
export interface RescueGameOperations {
  /** Begins one where there is none. */
  read(key: RescueGameKey): Promise<RescueGameState>;
  /** Fails when the game has gone on since the person saw it. */
  restart(key: RescueGameKey & Pick<RescueGameState, "gameId" | "revision">): Promise<RescueGameState>;
}

export interface RescueGameKey {
  organizationId: string;
  /** The workspace in which the agent works. */
  spaceId: string;
  threadId: string;
}
