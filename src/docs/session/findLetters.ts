/** A letter of a text, or several of them, and what it costs to miss them in the next one, or to find them there. */
export interface KnownLetters {
  letters: string;
  missing: number;
  found: number;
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
      const part = known.slice(start, end);
      return { letters, missing: sum(part, "missing"), found: sum(part, "found") };
    }),
    nextWords.map(({ letters }) => letters),
    isSameWord,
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

/** The cheapest way from one text to the next. */
function align(
  known: readonly KnownLetters[],
  next: readonly string[],
  isSame: (one: KnownLetters, other: string) => boolean = () => false,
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
    const word = known[at - 1] ?? { letters: "", missing: 0, found: 0 };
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
      const isEqual = word.letters === other;
      const change = isEqual ? 0 : isSame(word, other) ? CHANGED_WORD : Infinity;
      take(FOUND, at > 0 ? before : now, place - 1, at > 0 && place > 0 ? word.found + change : Infinity);
      take(MISSING, before, place, at > 0 ? word.missing : Infinity);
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
