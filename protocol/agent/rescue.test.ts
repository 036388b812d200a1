/*
 * Plays the forest rescue from strings of one-character moves and checks the stages, the way home
 * and the obstacles. Each string runs through `playRescue` from a fresh game, so no case depends
 * on another. Longer routes build on `BRIDGE`, so a change to the board can upset many cases at
 * once.
 */
import { expect, test } from "vitest";
import {
  createInitialRescueState,
  playRescue,
  type RescueDirection,
  type RescueGameState,
  type RescueMove,
  rescueStageIndex,
} from "./rescue.ts";

const MOVES: Record<string, RescueMove> = {
  o: { action: "observe" },
  c: { action: "collect" },
  b: { action: "build_bridge" },
  ...Object.fromEntries(
    Object.entries({ "^": "up", v: "down", "<": "left", ">": "right" }).map(([sign, direction]) => [
      sign,
      { action: "move", direction: direction as RescueDirection },
    ]),
  ),
};

const play = (moves: string): RescueGameState =>
  [...moves].reduce(
    (state, sign) => playRescue(state, MOVES[sign]!),
    createInitialRescueState("game", "player-1"),
  );

/**
 * From the base (1,4) to the wood (2,2), three pieces, then to (3,3), beside the bridge's place
 * (4,3).
 */
const BRIDGE = "o^^>ccc>vb";
const HOME = `${BRIDGE}>>^^>>c<<vv<<<<v`;

// Two pieces of wood leave the stage at 1; only the third raises it.
test.each([
  ["", 0],
  ["o", 1],
  ["o^^>cc", 1],
  [BRIDGE, 2],
  [HOME, 3],
])("after %j, %i stages are done", (moves, stages) => {
  expect(rescueStageIndex(play(moves))).toBe(stages);
});

// The 26 moves stay below the 200 events that a game keeps, so the filter sees them all.
test("whoever has brought the animal home has done it without a move in vain", () => {
  const { completed, events, revision, players } = play(HOME);
  expect(completed).toBe(true);
  expect(events.filter(({ obstacle }) => obstacle)).toEqual([]);
  expect(revision).toBe(HOME.length);
  expect(players["player-1"]).toMatchObject({ x: 1, y: 4, carrying: false });
});

// Only the last sign of each string fails; those before it set the scene.
test.each([
  ["^", "not_observed"],
  ["o>", "rock"],
  ["o<<", "border"],
  ["o^>>>", "river"],
  ["oc", "nothing_here"],
  ["o^^>cccc", "enough_wood"],
  ["o^^>cc>vb", "too_little_wood"],
  ["o^^>cccb", "not_at_river"],
  [`${BRIDGE}b`, "already_built"],
  [`${BRIDGE}>^`, "river"],
  [`${HOME}^`, "over"],
])("%j ends in vain: %s", (moves, obstacle) => {
  // A vain move still raises the revision and adds an event, so both are levelled before
  // comparing.
  const [before, after] = [play(moves.slice(0, -1)), play(moves)];
  expect(after.events.at(-1)?.obstacle).toBe(obstacle);
  // it is told, and changes nothing else
  expect({ ...after, revision: 0, events: [] }).toEqual({ ...before, revision: 0, events: [] });
});
