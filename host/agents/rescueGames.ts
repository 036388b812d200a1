/*
 * Keeps a conversation's game in `rescue.json` in its session's folder, where agents move in it
 * and pages read it or begin it anew. The state is read from disk at each call; reading, comparing
 * and writing form one task in a queue keyed by session id, so two callers can't build on the same
 * revision. An outdated move is answered with the current state, an outdated restart fails.
 */
import { join } from "node:path";
import {
  createInitialRescueState,
  playRescue,
  type RescueGameState,
  type RescueMove,
} from "#protocol/agent/rescue.ts";
import type { RescueGameOperations } from "#protocol/host/rescueGame.ts";
import { HostFailure } from "../core/failure.ts";
import { readJson, writePrivately } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import type { SessionRef } from "./contracts.ts";
import { sessionFolder } from "./sessionFolder.ts";

export type RescueGames = ReturnType<typeof createRescueGames>;

/** The games by which people learn how agents act: one for each conversation, beside its messages. */
export function createRescueGames(accounts: string) {
  const exclusively = createQueues();
  const fileOf = (session: SessionRef) => join(sessionFolder(accounts, session), "rescue.json");
  const readOrBegin = async (session: SessionRef) =>
    (await readJson<RescueGameState>(fileOf(session))) ?? begin(session);

  // Replaces a game that is already there, which `restart` relies on, so it has to run within the
  // session's queue as its callers do.
  async function begin(session: SessionRef): Promise<RescueGameState> {
    const state = createInitialRescueState(crypto.randomUUID(), "player-1");
    await writePrivately(fileOf(session), state);
    return state;
  }

  return {
    // Begins nothing, unlike `readOrBegin`, so asking leaves no game behind.
    isThere: async (session: SessionRef): Promise<boolean> => (await readJson(fileOf(session))) !== null,

    /** Nothing happens when the game has gone on since the one who moves has seen it. */
    play: (session: SessionRef, seen: number | undefined, move: RescueMove) =>
      exclusively(session.sessionId, async () => {
        const state = await readOrBegin(session);
        // Without `seen` the move is played on whatever state there is.
        if (seen !== undefined && seen !== state.revision) return { state, isOutdated: true };
        const next = playRescue(state, move);
        await writePrivately(fileOf(session), next);
        return { state: next, isOutdated: false };
      }),

    /** What pages can ask, in the name of whoever is signed in. */
    operationsFor(accountId: () => Promise<string>): RescueGameOperations {
      const sessionOf = async ({
        organizationId,
        threadId,
      }: {
        organizationId: string;
        threadId: string;
      }) => ({
        userId: await accountId(),
        organizationId,
        sessionId: threadId,
      });
      return {
        async read(key) {
          const session = await sessionOf(key);
          return exclusively(session.sessionId, () => readOrBegin(session));
        },
        async restart({ gameId, revision, ...key }) {
          const session = await sessionOf(key);
          return exclusively(session.sessionId, async () => {
            const state = await readOrBegin(session);
            // The id counts, too, because a new game starts at revision 0 again: a 0 seen in the
            // former game must not end this one.
            if (state.gameId !== gameId || state.revision !== revision)
              throw new HostFailure("GAME_HAS_CHANGED", "The game has gone on meanwhile.");
            return begin(session);
          });
        },
      };
    },
  };
}
