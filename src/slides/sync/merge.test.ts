/*
 * Checks the three-way merge of decks: what the server has and what this person has are compared
 * with the state from which both began. `pages` is the merged deck, and `left` holds own pages of
 * which something had to give way. Short texts stand for whole decks, so a case fits on one line.
 */
import { expect, it } from "vitest";
import type { SlidePage } from "#protocol/slides/model.ts";
import { mergePages } from "./merge.ts";

/** "a1 b1": pages "a" and "b", each in its first state. */
const deck = (text: string): SlidePage[] =>
  text
    .split(" ")
    .filter(Boolean)
    .map((page) => ({ id: page[0]!, elements: [], turningMode: page.slice(1) as never }));
const textOf = (pages: readonly SlidePage[]) =>
  pages.map(({ id, turningMode }) => id + turningMode).join(" ");

// The columns are common, server, own, then the expected pages and what is left. With "a1", "a2"
// and "a3" for the same page, the server's "a2" stays and the own "a3" is left over.
it.each([
  ["nobody has changed anything", "a1 b1", "a1 b1", "a1 b1", "a1 b1", ""],
  ["each has changed another page", "a1 b1", "a2 b1", "a1 b2", "a2 b2", ""],
  ["both have changed the same one", "a1 b1", "a2 b1", "a3 b1", "a2 b1", "a3"],
  ["both have changed it alike", "a1", "a2", "a2", "a2", ""],
  ["one has deleted what the other has changed", "a1 b1", "b1", "a2 b1", "b1", "a2"],
  ["one has deleted what the other has left alone", "a1 b1", "a1 b1", "b1", "b1", ""],
  ["own deletion of what somebody has changed", "a1 b1", "a2 b1", "b1", "a2 b1", ""],
  ["both have added one", "a1 b1", "a1 c1 b1", "a1 b1 d1", "a1 c1 b1 d1", ""],
  ["own order", "a1 b1 c1", "a1 b2 c1", "c1 a1 b1", "c1 a1 b2", ""],
  ["both have moved something", "a1 b1 c1 d1", "b1 c1 a1 d1", "d1 a1 b1 c1", "d1 b1 c1 a1", ""],
  ["both have moved the same", "a1 b1 c1 d1", "b1 c1 a1 d1", "b1 c1 d1 a1", "b1 c1 a1 d1", ""],
])("%s", (_case, common, server, own, pages, left) => {
  // The arguments come in another order than the columns: the common state goes last.
  const merged = mergePages(deck(server), deck(own), deck(common));
  expect([textOf(merged.pages), textOf(merged.left)]).toEqual([pages, left]);
});

it("keeps both where nobody knows what they had in common", () => {
  const { pages, left } = mergePages(deck("a1 b1"), deck("a1 b2 c1"), null);
  expect([textOf(pages), textOf(left)]).toEqual(["a1 b1 c1", "b2"]);
});

it("puts together what both have done on the same page, and keeps what had to give way", () => {
  const page = (remark: string, ...elements: object[]) => [
    { id: "p", remark, elements } as unknown as SlidePage,
  ];
  const [a, b, c] = ["a", "b", "c"].map((id) => ({ id, x: 1, content: id })) as [object, object, object];
  const common = page("", a, b, c);
  const server = page("Hi", { ...a, x: 2 }, { ...b, name: "theirs" }, c, { id: "new" });
  const merged = (own: SlidePage[]) => mergePages(server, own, common);
  // Different fields of "a" join, and "c" goes because only this side touched it, by deleting it.
  expect(merged(page("", { ...a, content: "mine" }, { id: "added" }, b))).toEqual({
    pages: page(
      "Hi",
      { ...a, x: 2, content: "mine" },
      { id: "added" },
      { ...b, name: "theirs" },
      { id: "new" },
    ),
    left: [],
  });
  // Both have named "b", so the server's name wins while the own `x` of 5 stays; the whole own
  // page is left over, not just the name.
  const own = page("", a, { ...b, x: 5, name: "mine" }, c);
  expect(merged(own)).toEqual({
    pages: page("Hi", { ...a, x: 2 }, { ...b, x: 5, name: "theirs" }, c, { id: "new" }),
    left: own,
  });
});
