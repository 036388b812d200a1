/** A letter of a text, or several of them, and what it costs to miss them in the next one, or to find them there. */
export interface KnownLetters {
  letters: string;
  missing: number;
  found: number;
  /** When this person wrote it, if the others may not have heard of it: later ones have higher numbers. */
  written?: number;
}
interface KnownWord extends KnownLetters {
  parts: readonly KnownLetters[];
}

/** What it costs to begin a stretch of new or missing words: those that are equal by chance stand alone. */
const STRETCH = 100;
const NEW_LETTER = 20;
/** Somebody has gone on writing in the middle of a word. */
const CHANGED_WORD = 60;
/** Most comparisons of letters: so many take a tenth of a second. */
const MOST = 5_000_000;

/** Finds words with the space behind them. In writing without spaces each sign is a word. */
export const WORDS = /[[\p{L}\p{N}]--[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}]]+ ?|./gsv;

const [FOUND, MISSING, NEW] = [0, 1, 2] as const;
type Step = typeof FOUND | typeof MISSING | typeof NEW;

/**
 * Where each letter of a text stands in what became of it, -1 for those that are missing there. Nothing when both are too
 * long to be compared.
 */
export function findLetters(known: readonly KnownLetters[], next: readonly string[]): Int32Array | undefined {
  const [words, nextWords] = [wordsOf(known.map(({ letters }) => letters)), wordsOf(next)];
  const sum = (part: readonly KnownLetters[], key: "missing" | "found") =>
    part.reduce((all, one) => all + one[key], 0);
  const places = align(
    words.map(({ letters, start, end }) => {
      const parts = known.slice(start, end);
      return { letters, missing: sum(parts, "missing"), found: sum(parts, "found"), parts };
    }),
    nextWords.map(({ letters }) => letters),
    (word, other) => isSameWord(word, other) && mayBeKnown(word, other),
  );
  if (!places) return undefined;
  const found = new Int32Array(known.length).fill(-1);
  for (const [index, place] of places.entries()) {
    if (place < 0) continue;
    const [word, nextWord] = [words[index]!, nextWords[place]!];
    const within = align(known.slice(word.start, word.end), next.slice(nextWord.start, nextWord.end));
    within?.forEach((at, letter) => {
      if (at >= 0) found[word.start + letter] = nextWord.start + at;
    });
  }
  return found;
}

function wordsOf(letters: readonly string[]) {
  let start = 0;
  return (letters.join("").match(WORDS) ?? []).map((word) => {
    const end = start + [...word].length;
    const found = { letters: word, start, end };
    start = end;
    return found;
  });
}

/** Whether a word is still the same, though somebody was in the middle of it, or has changed less than half of it. */
function isSameWord({ letters, found }: KnownLetters, other: string): boolean {
  const begun = other.trimEnd();
  if (begun && letters.startsWith(begun)) return true;
  const [short, long] = letters.length < other.length ? [letters, other] : [other, letters];
  if (found > 0 || 2 * short.length < long.length) return false;
  let at = 0;
  for (const letter of long) if (letter === short[at]) at++;
  return at === short.length;
}

/**
 * Whether somebody who wrote this can have had the word before them, and not just one like it. Who knows a letter knows all
 * that were written before it. Nobody writes within a word that came a moment ago, but they may have joined it to another.
 */
function mayBeKnown({ letters: word, parts }: KnownWord, other: string): boolean {
  if (other.length > word.length) {
    const isOld = parts.some(({ letters, written }) => written === undefined && letters !== " ");
    return isOld || other.startsWith(word) || other.endsWith(word);
  }
  let rest = other;
  let [last, missing] = [-Infinity, Infinity];
  for (const { letters, written = -Infinity } of parts)
    if (rest.startsWith(letters)) {
      rest = rest.slice(letters.length);
      last = Math.max(last, written);
    } else if (written >= 0) missing = Math.min(missing, written);
  return last < missing;
}

/** The cheapest way from one text to the next. */
function align<Known extends KnownLetters>(
  known: readonly Known[],
  next: readonly string[],
  isSame: (one: Known, other: string) => boolean = () => false,
): Int32Array | undefined {
  const [rows, columns] = [known.length + 1, next.length + 1];
  if (rows * columns > MOST) return undefined;
  // by the last step on the way to each place: what it costs, and two bits for the step before
  const row = () => [FOUND, MISSING, NEW].map(() => new Float64Array(columns).fill(Infinity));
  let [before, now] = [row(), row()];
  const steps = new Uint8Array(rows * columns);
  now[FOUND]![0] = 0;
  for (let at = 0; at < rows; at++) {
    if (at > 0) [before, now] = [now, before];
    const word = known[at - 1];
    for (let place = at === 0 ? 1 : 0; place < columns; place++) {
      const other = next[place - 1] ?? "";
      const take = (step: Step, from: readonly Float64Array[], fromPlace: number, cost: number) => {
        const costOf = (last: Step) =>
          (from[last]![fromPlace] ?? Infinity) + (step === FOUND || step === last ? 0 : STRETCH);
        const best = ([FOUND, MISSING, NEW] as const).reduce((one, last) =>
          costOf(last) < costOf(one) ? last : one,
        );
        now[step]![place] = costOf(best) + cost;
        steps[at * columns + place]! |= best << (2 * step);
      };
      const change = word?.letters === other ? 0 : word && isSame(word, other) ? CHANGED_WORD : Infinity;
      take(FOUND, word ? before : now, place - 1, word && place > 0 ? word.found + change : Infinity);
      take(MISSING, before, place, word?.missing ?? Infinity);
      take(NEW, now, place - 1, place > 0 ? NEW_LETTER * other.length : Infinity);
    }
  }
  const places = new Int32Array(known.length).fill(-1);
  let [at, place] = [known.length, next.length];
  let step = ([FOUND, MISSING, NEW] as const).reduce((one, last) =>
    now[last]![place]! < now[one]![place]! ? last : one,
  );
  while (at > 0 || place > 0) {
    const last = ((steps[at * columns + place]! >> (2 * step)) & 3) as Step;
    if (step === FOUND) places[at - 1] = place - 1;
    if (step !== NEW) at--;
    if (step !== MISSING) place--;
    step = last;
  }
  return places;
}
