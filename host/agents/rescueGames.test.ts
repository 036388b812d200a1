/*
 * Plays a game in a real folder of accounts, with `play` as an agent does and with `read` and
 * `restart` as a page does. A move or restart that names an older revision must change nothing,
 * and a second instance on the same folder must find the same game.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import { createRescueGames } from "./rescueGames.ts";

const accounts = mkdtempSync(join(tmpdir(), "norvane-rescue-"));
afterAll(() => rmSync(accounts, { recursive: true }));

it("nobody moves or begins anew by what they saw before somebody else's move", async () => {
  const games = createRescueGames(accounts);
  const session = { userId: "ann", organizationId: "o", sessionId: "s" };
  const page = games.operationsFor(async () => "ann");
  const key = { organizationId: "o", spaceId: "w", threadId: "s" };
  const { gameId } = await page.read(key);
  // two calls that an agent makes at once
  const moves = await Promise.all([0, 0].map((seen) => games.play(session, seen, { action: "observe" })));
  // The session's queue runs them in turn: the first makes revision 1, so the second, which saw 0,
  // gets that state back unplayed.
  expect(moves.map(({ isOutdated, state }) => [isOutdated, state.revision])).toEqual([
    [false, 1],
    [true, 1],
  ]);
  await expect(page.restart({ ...key, gameId, revision: 0 })).rejects.toMatchObject({
    code: "GAME_HAS_CHANGED",
  });
  // the game outlasts the host
  const later = createRescueGames(accounts).operationsFor(async () => "ann");
  expect(await later.read(key)).toMatchObject({ gameId, revision: 1, observed: true });
  expect(await later.restart({ ...key, gameId, revision: 1 })).toMatchObject({
    revision: 0,
    observed: false,
  });
});
