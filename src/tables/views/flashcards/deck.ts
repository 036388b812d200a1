/** Cards to learn from: the records of a view, in an order of their own. */
export interface Deck {
  /** The view's records when the deck was last laid. */
  recordIds: readonly string[];
  /** The same, as they are dealt. */
  cards: readonly string[];
  index: number;
  isFlipped: boolean;
  /** What the person has said here; it counts before what the records say. */
  marks: Readonly<Record<string, boolean>>;
}

export const EMPTY_DECK: Deck = { recordIds: [], cards: [], index: 0, isFlipped: false, marks: {} };

type Shuffle = (ids: readonly string[]) => string[];

/**
 * The view has other records now. Those that have left it, as cards do that one has learnt where it shows the others,
 * leave the deck, and new ones at its end come at the end of the deck. Anything else begins a new one.
 */
export function layCards(
  deck: Deck,
  recordIds: readonly string[],
  isShuffled: boolean,
  shuffle = shuffled,
): Deck {
  const there = new Set(recordIds);
  const stayed = deck.recordIds.filter((id) => there.has(id));
  if (stayed.length === 0 || stayed.some((id, place) => recordIds[place] !== id))
    return { ...EMPTY_DECK, recordIds, cards: isShuffled ? shuffle(recordIds) : recordIds };
  if (stayed.length === deck.recordIds.length && stayed.length === recordIds.length) return deck;
  const added = recordIds.slice(stayed.length);
  const current = deck.cards[deck.index];
  const left = deck.cards.filter((id) => there.has(id));
  const index = deck.cards.slice(0, deck.index).filter((id) => there.has(id)).length;
  const cards = [...left, ...(isShuffled ? shuffle(added) : added)];
  return {
    ...deck,
    recordIds,
    cards,
    index: Math.min(index, cards.length - 1),
    isFlipped: deck.isFlipped && cards[index] === current,
  };
}

/** Back to a deck that one has left, as long as it holds the same cards. What one knew of them counts in any case. */
export function resumeDeck(deck: Deck, left: Partial<Deck> | undefined): Deck {
  const { cards = [], index = 0, marks = {} } = left ?? {};
  const there = new Set(cards);
  const isSame = cards.length === deck.cards.length && deck.cards.every((id) => there.has(id));
  return { ...deck, marks, ...(isSame && { cards, index }) };
}

export const flip = (deck: Deck): Deck => ({ ...deck, isFlipped: !deck.isFlipped });

/** The nearest card there is. */
export const goTo = (deck: Deck, index: number): Deck => ({
  ...deck,
  index: Math.max(0, Math.min(index, deck.cards.length - 1)),
  isFlipped: false,
});

/** Says whether the person knows the card, and turns to the next one. */
export function markCard(deck: Deck, isMastered: boolean): Deck {
  const id = deck.cards[deck.index];
  if (id === undefined) return deck;
  return goTo({ ...deck, marks: { ...deck.marks, [id]: isMastered } }, deck.index + 1);
}

export const shuffleCards = (deck: Deck, shuffle: Shuffle = shuffled): Deck =>
  goTo({ ...deck, cards: shuffle(deck.cards) }, 0);

export const startOver = (deck: Deck): Deck => goTo({ ...deck, marks: {} }, 0);

/** "true" and 1 come from tables that were imported. */
export const isMastered = (mark: boolean | undefined, value: unknown): boolean =>
  mark ?? (value === true || value === "true" || value === 1);

function shuffled(ids: readonly string[]): string[] {
  const cards = [...ids];
  for (let last = cards.length - 1; last > 0; last--) {
    const other = Math.floor(Math.random() * (last + 1));
    [cards[last], cards[other]] = [cards[other]!, cards[last]!];
  }
  return cards;
}
