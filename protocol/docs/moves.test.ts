/*
 * Writes large rewritings into one document and reads them back, checking both that old ones are
 * dropped and that the stored distances decode to the same ids.
 */
import { expect, test } from "vitest";
import { Doc, createID } from "yjs";
import { type Rewriting, SHARED_MOVES, readMoves, writeMoves } from "./moves.ts";

test("a document tells of the latest moves only, as they were", () => {
  const document = new Doc();
  const rewriting = (weight: number): Rewriting => ({
    since: createID(2, 5000),
    weight,
    seen: new Map([
      [7, 4100],
      [3, 20],
    ]),
    lines: [createID(7, 90), createID(3, 4)],
    moves: Array.from({ length: 2000 }, (_, at) => ({
      from: createID(at % 2 === 0 ? 7 : 3, 4000 - at),
      to: createID(2, 5000 + 3 * at),
      length: 1 + (at % 3),
    })),
  });
  for (let weight = 1; weight <= 9; weight++)
    document.transact((transaction) => writeMoves(transaction, rewriting(weight)));
  // Each rewriting takes 3 + 4 + 8000 + 4 = 8011 numbers, so two make 16,022 and a third would
  // pass the 20,000 that `writeMoves` keeps.
  expect(document.getArray(SHARED_MOVES).map(readMoves)).toEqual([rewriting(8), rewriting(9)]);
});
