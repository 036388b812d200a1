/*
 * Checks the deck's functions as pure steps from one deck to the next, without a component. Decks
 * are laid from strings in which each letter is a record id, with a reversal in place of chance,
 * so the expected order can be read off.
 */
import { expect, test } from "vitest";
import {
  EMPTY_DECK,
  goTo,
  isMastered,
  layCards,
  markCard,
  resumeDeck,
  shuffleCards,
  startOver,
} from "./deck.ts";

/**
 * Stands in for the random shuffle: "abc" is dealt as c, b, a.
 */
const reverse = (ids: readonly string[]) => ids.toReversed();
const lay = (ids: string, deck = EMPTY_DECK) => layCards(deck, [...ids], true, reverse);

test("records that come at the end leave the cards where they are; others begin a new deck", () => {
  const deck = markCard(lay("abc"), true);
  // The deck c, b, a stays as it is, and only the added d and e are reversed, which gives c, b, a,
  // e, d.
  const longer = lay("abcde", deck);
  expect([longer.cards.join(""), longer.index, longer.marks]).toEqual(["cbaed", 1, { c: true }]);
  expect(lay("abcde", longer)).toBe(longer);
  expect(lay("xbcde", longer)).toMatchObject({ index: 0, marks: {}, cards: [..."edcbx"] });
});

test("a card that leaves the view, once it has been learnt, leaves the deck, and one goes on with the next", () => {
  // Dealt as d, c, b, a; after two marks the person is at index 2, on b.
  const deck = { ...markCard(markCard(lay("abcd"), false), true), isFlipped: true };
  // Without c only d stands before b, so the index falls to 1 and b stays turned over.
  const shorter = lay("abd", deck);
  expect(shorter).toMatchObject({ cards: [..."dba"], index: 1, isFlipped: true });
  expect(lay("ad", shorter)).toMatchObject({ cards: [..."da"], index: 1, isFlipped: false });
  // Here a, the last card, is current; only d is left, so the index 1 is cut to 0.
  expect(lay("d", goTo(shorter, 2)).index).toBe(0);
});

test("whoever comes back goes on at their card, and with what they knew where there are other cards now", () => {
  const left = markCard(markCard(lay("abc"), true), false);
  const back = (ids: string) => resumeDeck(layCards(EMPTY_DECK, [...ids], false), left);
  expect(back("abc")).toMatchObject({ cards: [..."cba"], index: 2, marks: { c: true, b: false } });
  expect(back("abcd")).toMatchObject({ cards: [..."abcd"], index: 0, marks: { c: true, b: false } });
  expect(resumeDeck(lay("ab"), undefined)).toEqual(lay("ab"));
});

test("one marks card after card, and stays on the last", () => {
  let deck = { ...lay("ab"), isFlipped: true };
  deck = markCard(deck, false);
  expect(deck).toMatchObject({ index: 1, isFlipped: false });
  deck = markCard(deck, true);
  expect([deck.index, deck.marks]).toEqual([1, { b: false, a: true }]);
  expect([goTo(deck, -3).index, goTo(deck, 9).index]).toEqual([0, 1]);
  expect(shuffleCards(deck, reverse)).toMatchObject({ index: 0, cards: ["a", "b"], marks: deck.marks });
  expect(startOver(deck).marks).toEqual({});
  expect(markCard(EMPTY_DECK, true)).toBe(EMPTY_DECK);
});

test.each([
  [undefined, "true", true],
  [undefined, 0, false],
  [false, true, false],
])("a mark of %s over the value %s means %s", (mark, value, expected) => {
  // A mark of false still outranks a true value; only undefined lets the value decide.
  expect(isMastered(mark, value)).toBe(expected);
});
