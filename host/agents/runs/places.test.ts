import { expect, test } from "vitest";
import { leavePlace, NOBODY, type Places, takePlace } from "./places.ts";

/** "+a" comes, "-a" leaves, "<a" comes back. */
const after = (moves: string) =>
  moves.split(" ").reduce<Places>((places, [move, id = ""]) => {
    if (move === "-") return leavePlace(places, id);
    return takePlace(places, id, { isBack: move === "<" });
  }, NOBODY);

test.each([
  ["three at once", "+a +b +c +d +e", "abc", "de"],
  ["the next one when one has ended", "+a +b +c +d +e -b", "acd", "e"],
  ["nobody for one that gave up waiting", "+a +b +c +d +e -d", "abc", "e"],
  ["its own subagents in the place of one that waits for them", "+a +b +c +d -a", "bcd", ""],
  ["whoever comes back before those who haven't begun", "+a +b +c +d +e -a <a -b", "cda", "e"],
])("lets work %s", (_what, moves, atWork, waiting) => {
  const places = after(moves);
  expect([places.atWork.join(""), places.waiting.join("")]).toEqual([atWork, waiting]);
});
