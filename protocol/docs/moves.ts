import { diffArrays } from "diff";
import {
  type AbstractType,
  ContentString,
  ContentType,
  type ID,
  type Item,
  type Transaction,
  XmlElement,
  XmlText,
  createID,
  getState,
  iterateDeletedStructs,
} from "yjs";
import { SHARED_BODY } from "./nodes.ts";

/**
 * The part of the shared document that tells where letters went. Nothing can be moved in a shared text: whoever makes a
 * heading or a list of a line, divides it or joins it to another one, writes its letters anew and deletes the old ones.
 */
export const SHARED_MOVES = "moves";

/** Letters that stand elsewhere since then. A line counts as the first of its letters, and so does a picture. */
export interface Move {
  from: ID;
  to: ID;
  length: number;
}

export interface Rewriting {
  moves: readonly Move[];
  /** The lines that have lost letters. */
  lines: readonly ID[];
  /** How much the writer knew of what each client had written in these lines. */
  seen: ReadonlyMap<number, number>;
  /** The writer, and how much they had written before. */
  since: ID;
  /** Of letters that two people move at once, those stay where the greater weight brings them. */
  weight: number;
}

/** Clients stand as their places among `seen`, clocks as distances from what stands before them: both stay short. */
type StoredRewriting = [
  client: number,
  clock: number,
  weight: number,
  seen: number[],
  /** Of each the client, where it came from, where it went, and its length. */
  moves: number[],
  lines: number[],
];

/** Weights above any number of letters: a line that stays in its place is only divided, and the order of several lines holds. */
const [PART, SEVERAL] = [2 ** 28, 2 ** 29];

/**
 * How many numbers tell of the latest rewritings: some 1,600, or 110 kB. Older ones would only help those who have been away
 * for longer: their words in such lines become drafts, and such lines may stand there twice.
 */
const MOST_NUMBERS = 20_000;

/** Most words that may differ to be compared. */
const MOST = 1000;
const LINE = "\n";

/** Finds words with the space behind them. In writing without spaces each sign is a word. */
export const WORDS = /[[\p{L}\p{N}]--[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Thai}]]+ ?|./gsv;

/** To be called at the end of a person's or an agent's edit, within its transaction. */
export function noteMoves(transaction: Transaction): void {
  const rewriting = findMoves(transaction);
  if (rewriting) writeMoves(transaction, rewriting);
}

export function writeMoves({ doc }: Transaction, { since, weight, moves, seen, lines }: Rewriting): void {
  const clients = [...seen.keys()];
  let [last, lastTo, lastLine] = [0, since.clock, 0];
  const stored: StoredRewriting = [
    since.client,
    since.clock,
    weight,
    [...seen].flat(),
    moves.flatMap(({ from, to, length }) => {
      const move = [clients.indexOf(from.client), from.clock - last, to.clock - lastTo, length];
      [last, lastTo] = [from.clock + length, to.clock + length];
      return move;
    }),
    lines.flatMap(({ client, clock }) => {
      const line = [clients.indexOf(client), clock - lastLine];
      lastLine = clock;
      return line;
    }),
  ];
  const all = doc.getArray<StoredRewriting>(SHARED_MOVES);
  all.push([stored]);
  let size = 0;
  const kept = all.toArray().findLastIndex((one) => (size += one.flat().length) > MOST_NUMBERS);
  if (kept >= 0) all.delete(0, Math.min(kept + 1, all.length - 1));
}

export function readMoves(stored: unknown): Rewriting {
  const [client, clock, weight, seen, moves, lines] = stored as StoredRewriting;
  const known = inParts(seen, 2) as [client: number, clock: number][];
  let [last, lastTo, lastLine] = [0, clock, 0];
  return {
    since: createID(client, clock),
    weight,
    seen: new Map(known),
    moves: inParts(moves, 4).map(([of, from, to, length]) => {
      const move = {
        from: createID(known[of!]![0], last + from!),
        to: createID(client, lastTo + to!),
        length: length!,
      };
      [last, lastTo] = [move.from.clock + length!, move.to.clock + length!];
      return move;
    }),
    lines: inParts(lines, 2).map(([of, at]) => createID(known[of!]![0], (lastLine += at!))),
  };
}

const inParts = (numbers: readonly number[], size: number): number[][] =>
  Array.from({ length: numbers.length / size }, (_, at) => numbers.slice(at * size, (at + 1) * size));

/** Letters in a row, or one sign for a picture and the like, or for a line that begins. */
interface Stretch {
  id: ID;
  signs: string;
}

/**
 * Which letters of the lines that a transaction has written anew were which before. `isKnown`: letters of which that is
 * known already.
 */
export function findMoves(
  transaction: Transaction,
  isKnown: (id: ID) => boolean = () => false,
): Rewriting | undefined {
  const { changed, deleteSet, doc, beforeState } = transaction;
  const types = [...(changed.keys() as Iterable<unknown>)];
  const isTyping = types.length === 1 && types[0] instanceof XmlText;
  if (isTyping || deleteSet.clients.size === 0) return undefined;
  const gone = new Set<unknown>();
  const isNew = ({ id }: Item) => id.clock >= (beforeState.get(id.client) ?? 0);
  iterateDeletedStructs(transaction, deleteSet, (part) => {
    if (!isNew(part as Item)) gone.add(part);
  });
  if (gone.size === 0) return undefined;

  const around = new Set<unknown>();
  for (let type of changed.keys() as Iterable<AbstractType<unknown> | null>)
    for (; type && !around.has(type); type = type.parent) around.add(type);
  const [before, after]: [Stretch[], Stretch[]] = [[], []];
  const lines: ID[] = [];
  const seen = new Map<number, number>();
  let isDivided = false;

  const see = ({ id: { client } }: Item) => seen.set(client, getState(doc.store, client));
  const read = (line: Item, text: XmlText) => {
    const isGone = gone.has(line);
    const isLeft = before.length;
    if (isGone) before.push({ id: line.id, signs: LINE });
    else if (isNew(line)) after.push({ id: line.id, signs: LINE });
    for (let part = text._start; part; part = part.right) {
      if (!(part.content instanceof ContentString) || isKnown(part.id)) continue;
      const stretch = { id: part.id, signs: part.content.str };
      if (gone.has(part)) before.push(stretch);
      else if (!part.deleted && isNew(part)) after.push(stretch);
    }
    if (before.length === isLeft) return;
    lines.push(line.id);
    isDivided = !isGone;
    see(line);
    for (let part = text._start; part; part = part.right) see(part);
  };
  const visit = (parent: AbstractType<unknown>) => {
    for (let part = parent._start; part; part = part.right) {
      const isGone = gone.has(part);
      if (!(part.content instanceof ContentType) || (part.deleted && !isGone)) continue;
      const { type } = part.content;
      if (!isGone && !isNew(part) && !around.has(type)) continue;
      if (type instanceof XmlText) read(part, type);
      else if (type._start) visit(type);
      else if (type instanceof XmlElement) {
        (isGone ? before : after).push({ id: part.id, signs: signOf(type) });
        if (isGone) see(part);
      }
    }
  };
  visit(doc.getXmlFragment(SHARED_BODY) as unknown as AbstractType<unknown>);

  const moves = joined(sameIn(before, after));
  if (moves.length === 0) return undefined;
  const { client } = moves[0]!.to;
  const letters = moves.reduce((all, { length }) => all + length, 0);
  const rank = lines.length > 1 ? SEVERAL : isDivided ? PART : 0;
  return {
    moves,
    lines,
    seen,
    since: createID(client, beforeState.get(client) ?? 0),
    weight: rank + letters,
  };
}

/** Stands for a picture or formula among letters: another one for each that looks otherwise. */
function signOf({ nodeName, _map }: XmlElement): string {
  const attributes = [..._map]
    .filter(([name]) => name !== "blockId")
    .map(([name, { content }]) => [name, content.getContent().at(-1) as unknown])
    .toSorted(([one], [other]) => (one! < other! ? -1 : 1));
  let sum = 0;
  for (const letter of JSON.stringify([nodeName, attributes]))
    sum = (sum * 31 + letter.codePointAt(0)!) % 6400;
  return String.fromCharCode(0xe000 + sum);
}

/** One move for letters that stand in a row in both places. */
export function joined(moves: Iterable<Move>): Move[] {
  const all: Move[] = [];
  for (const move of moves) {
    const last = all.at(-1);
    const isNext = (end: "from" | "to") =>
      last?.[end].client === move[end].client && last[end].clock + last.length === move[end].clock;
    if (isNext("from") && isNext("to")) last!.length += move.length;
    else all.push({ ...move });
  }
  return all;
}

function* sameIn(before: readonly Stretch[], after: readonly Stretch[]): Generator<Move> {
  const textOf = (stretches: readonly Stretch[]) => stretches.map(({ signs }) => signs).join("");
  const [old, next] = [walk(before), walk(after)];
  for (let [from, to, left] of sameStretches(textOf(before), textOf(after)))
    while (left > 0) {
      const [one, other] = [old(from), next(to)];
      const length = Math.min(left, one.length, other.length);
      yield { from: one.id, to: other.id, length };
      [from, to, left] = [from + length, to + length, left - length];
    }
}

/** Answers by a place in all signs, which only rises, the id there and how many follow it. */
function walk(stretches: readonly Stretch[]) {
  let [at, start] = [0, 0];
  return (place: number) => {
    while (place >= start + stretches[at]!.signs.length) start += stretches[at++]!.signs.length;
    const { id, signs } = stretches[at]!;
    return { id: createID(id.client, id.clock + place - start), length: signs.length - (place - start) };
  };
}

/** What both texts have in the same order: from where, to where, and how much. */
function* sameStretches(before: string, after: string): Generator<[number, number, number]> {
  if (before === after) return yield [0, 0, before.length];
  const [words, nextWords] = [before, after].map((text) => text.match(WORDS) ?? []);
  const parts = diffArrays(words!, nextWords!, { maxEditLength: MOST }) ?? [];
  let [from, to] = [0, 0];
  let gone = "";
  for (const [at, { added, removed, value }] of parts.entries()) {
    const part = value.join("");
    if (removed) gone = part;
    else if (added) {
      // a word that was divided, or of which a part was deleted
      const [first, last] = sameEnds(gone, part);
      const isKept = (other: (typeof parts)[number] | undefined) =>
        other && !other.added && !other.removed && other.value.some((word) => word !== LINE);
      if (first > 0 && isKept(parts[at - (gone ? 2 : 1)])) yield [from - gone.length, to, first];
      if (last > 0 && isKept(parts[at + 1])) yield [from - last, to + part.length - last, last];
    } else {
      yield [from, to, part.length];
      gone = "";
    }
    if (!added) from += part.length;
    if (!removed) to += part.length;
  }
}

/** How many signs are the same at both ends, where one of the texts holds no others. */
function sameEnds(gone: string, come: string): [first: number, last: number] {
  const most = Math.min(gone.length, come.length);
  let [first, last] = [0, 0];
  while (first < most && gone[first] === come[first]) first++;
  while (last < most - first && gone.at(-1 - last) === come.at(-1 - last)) last++;
  const lettersOf = (text: string) => text.replaceAll(LINE, "").length;
  return first + last >= Math.min(lettersOf(gone), lettersOf(come)) ? [first, last] : [0, 0];
}
