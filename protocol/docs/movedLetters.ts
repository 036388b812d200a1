import {
  type ContentAny,
  ContentType,
  type Doc,
  type ID,
  Item,
  type Transaction,
  XmlElement,
  XmlText,
  createDeleteSet,
  createID,
  getItem,
  getState,
  iterateDeletedStructs,
  mergeDeleteSets,
} from "yjs";
import { type Move, type Rewriting, SHARED_MOVES, readMoves, writeMoves } from "./moves.ts";

interface Copied extends Move {
  by: Rewriting;
}
interface Copy {
  id: ID;
  by: Rewriting;
}

/** So many letters from one on. */
export interface Letters {
  id: ID;
  length: number;
}

/** Moves of one client's letters, found by where they begin. */
class Ranges {
  private readonly end: "from" | "to";
  private readonly moves: Copied[] = [];
  private longest = 0;
  private isSorted = true;

  constructor(end: "from" | "to") {
    this.end = end;
  }

  add(move: Copied): void {
    const last = this.moves.at(-1);
    this.isSorted &&= !last || this.startOf(last) <= this.startOf(move);
    this.longest = Math.max(this.longest, move.length);
    this.moves.push(move);
  }

  /** How many letters from this one on have been moved together. */
  together(clock: number): number {
    const next = this.moves[this.placeOf(clock + 1)];
    const ends = this.within(clock, 1).map((move) => this.startOf(move) + move.length);
    return Math.min(next ? this.startOf(next) : Infinity, ...ends) - clock;
  }

  /** Those that touch these letters. */
  within(clock: number, length: number): Copied[] {
    const found: Copied[] = [];
    for (let at = this.placeOf(clock + length) - 1; at >= 0; at--) {
      const move = this.moves[at]!;
      if (this.startOf(move) + this.longest <= clock) break;
      if (this.startOf(move) + move.length > clock) found.push(move);
    }
    return found;
  }

  /** The place of the first that begins there or later. */
  private placeOf(clock: number): number {
    if (!this.isSorted) this.moves.sort((one, other) => this.startOf(one) - this.startOf(other));
    this.isSorted = true;
    let [low, high] = [0, this.moves.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (this.startOf(this.moves[middle]!) < clock) low = middle + 1;
      else high = middle;
    }
    return low;
  }

  private startOf(move: Copied): number {
    return move[this.end].clock;
  }
}

/**
 * Which letters are the same one, wherever people have moved it. Two who write a line anew at the same moment make two
 * copies of each letter. Everybody leaves the same one: the first in the order of `copiesOf()`, which stays as it is
 * however often a copy is moved on. So nobody drops one in favour of another that somebody else drops.
 */
export class MovedLetters {
  private readonly doc: Doc;
  private readonly left = new Map<number, Ranges>();
  private readonly come = new Map<number, Ranges>();
  private known = new Map<number, number>();

  constructor(doc: Doc) {
    this.doc = doc;
  }

  /** What has been noted since the last time. */
  readNew(): Rewriting[] {
    const news: Rewriting[] = [];
    const known = new Map(this.known);
    for (let part = this.doc.getArray(SHARED_MOVES)._start; part; part = part.right) {
      const { client, clock } = part.id;
      const start = this.known.get(client) ?? 0;
      if (part.deleted || clock + part.length <= start) continue;
      news.push(...(part.content as ContentAny).arr.slice(Math.max(0, start - clock)).map(readMoves));
      known.set(client, Math.max(known.get(client) ?? 0, clock + part.length));
    }
    this.known = known;
    for (const rewriting of news) this.add(rewriting);
    return news;
  }

  add(by: Rewriting): void {
    for (const move of by.moves) {
      rangesOf(this.left, move.from.client, "from").add({ ...move, by });
      rangesOf(this.come, move.to.client, "to").add({ ...move, by });
    }
  }

  isMoved = (id: ID): boolean => this.nextOf(id).length > 0;

  /** The letter from which this one was written. */
  originOf({ client, clock }: ID): Copy | undefined {
    const move = this.come.get(client)?.within(clock, 1)[0];
    return move && { id: createID(move.from.client, move.from.clock + clock - move.to.clock), by: move.by };
  }

  /** All that this letter has become, the one that stays first. */
  copiesOf = (id: ID): ID[] => this.copiesFrom(id).copies;

  /** Where this letter stands now. */
  placeOf = (id: ID): ID | undefined => this.copiesOf(id).find(this.isThere);

  isThere = (id: ID): boolean =>
    id.clock < getState(this.doc.store, id.client) && !getItem(this.doc.store, id).deleted;

  /**
   * Leaves one of the letters that several people have moved at once, and none of which `wasDeleted` says that one of them
   * has. Answers the lines that have lost letters by it, each with who had written them there.
   */
  dropDoubles(
    transaction: Transaction,
    news: readonly Rewriting[],
    wasDeleted: (letters: Letters) => boolean = () => false,
  ): ReadonlyMap<XmlText | XmlElement, Rewriting> {
    const lines = new Map<XmlText | XmlElement, Rewriting>();
    const doubles: Letters[] = [];
    for (const move of news.flatMap(({ moves }) => moves.filter((move) => this.isContested(move))))
      for (let done = 0; done < move.length;) {
        const found = this.copiesFrom(createID(move.to.client, move.to.clock + done));
        const most = Math.min(found.length, move.length - done);
        const isDeleted = (length: number) => found.copies.some((id) => wasDeleted({ id, length }));
        const length = isDeleted(most) ? 1 : most;
        done += length;
        for (const id of found.copies.filter(this.isThere).slice(isDeleted(length) ? 0 : 1)) {
          const part = getItem(this.doc.store, id);
          const line = textOf(part);
          const around = line ?? part.parent;
          if (around instanceof XmlText || around instanceof XmlElement)
            lines.set(around, this.originOf(id)!.by);
          // others may be writing in such a line
          if (!line) doubles.push({ id, length });
        }
      }
    dropLetters(transaction, doubles);
    return lines;
  }

  /** The copies of a letter, and how many letters from it on have been moved and stand together with it. */
  private copiesFrom(id: ID): { copies: ID[]; length: number } {
    let first = id;
    let length = Infinity;
    const keepTogether = ({ client, clock }: ID, ranges: ReadonlyMap<number, Ranges>) => {
      length = Math.min(length, ranges.get(client)?.together(clock) ?? Infinity);
    };
    for (let origin = this.originOf(id); origin; origin = this.originOf(first)) {
      keepTogether(first, this.come);
      first = origin.id;
    }
    keepTogether(first, this.come);
    const copies: ID[] = [];
    const open = [first];
    for (let one = open.pop(); one; one = open.pop()) {
      keepTogether(one, this.left);
      const next = this.nextOf(one);
      open.push(...next.toReversed());
      if (next.length > 0) continue;
      copies.push(one);
      const part = one.clock < getState(this.doc.store, one.client) && getItem(this.doc.store, one);
      if (part) length = Math.min(length, part.id.clock + part.length - one.clock);
    }
    return { copies, length };
  }

  private isContested({ from, length }: Move): boolean {
    const open = [{ from, length }];
    for (let next = open.pop(); next; next = open.pop()) {
      const { client, clock } = next.from;
      const end = clock + next.length;
      if ((this.left.get(client)?.within(clock, next.length).length ?? 0) > 1) return true;
      for (const { from, to, length } of this.come.get(client)?.within(clock, next.length) ?? []) {
        const start = Math.max(clock, to.clock);
        open.push({
          from: createID(from.client, from.clock + start - to.clock),
          length: Math.min(end, to.clock + length) - start,
        });
      }
    }
    return false;
  }

  private nextOf({ client, clock }: ID): ID[] {
    return (this.left.get(client)?.within(clock, 1) ?? [])
      .map(({ from, to, by }) => ({ id: createID(to.client, to.clock + clock - from.clock), by }))
      .toSorted(
        ({ id, by }, other) =>
          other.by.weight - by.weight || id.client - other.id.client || id.clock - other.id.clock,
      )
      .map(({ id }) => id);
  }
}

function rangesOf(all: Map<number, Ranges>, client: number, end: "from" | "to"): Ranges {
  const ranges = all.get(client) ?? new Ranges(end);
  all.set(client, ranges);
  return ranges;
}

/** Takes lines away that were written anew and have lost all their letters, with all that would be empty without them. */
export function removeEmptied(
  transaction: Transaction,
  lines: ReadonlyMap<XmlText | XmlElement, Rewriting>,
): void {
  const removed: XmlText[] = [];
  for (const [line, { since }] of lines) {
    const block = line instanceof XmlText ? line.parent : line;
    if (!isWrittenBy(line, since) || !(block instanceof XmlElement) || block._item!.deleted) continue;
    const isEmpty = block.toArray().every((part) => part instanceof XmlText && part.length === 0);
    if (!isEmpty) continue;
    remove(transaction, block);
    if (line instanceof XmlText) removed.push(line);
  }
  if (removed.length === 0) return;
  const { clientID, store } = transaction.doc;
  const seen = new Map<number, number>();
  const see = ({ id: { client } }: Item) => seen.set(client, getState(store, client));
  for (const line of removed) {
    see(line._item!);
    for (let part = line._start; part; part = part.right) see(part);
  }
  writeMoves(transaction, {
    since: createID(clientID, getState(store, clientID)),
    moves: [],
    lines: removed.map(({ _item }) => _item!.id),
    seen,
    weight: 0,
  });
}

export const isWrittenBy = ({ _item }: XmlText | XmlElement, { client, clock }: ID): boolean =>
  _item!.id.client === client && _item!.id.clock >= clock;

function remove(transaction: Transaction, block: XmlElement): void {
  const { parent } = block;
  if (!(parent instanceof XmlElement)) block._item!.delete(transaction);
  else if (parent.length === 1) remove(transaction, parent);
  // a point that has others below it needs its line
  else if (parent.get(0) !== block || !parent.nodeName.endsWith("Item")) block._item!.delete(transaction);
}

/** Answers whether any of them was still there. */
export function dropLetters(transaction: Transaction, letters: readonly Letters[]): boolean {
  const all = createDeleteSet();
  for (const { id, length } of letters) {
    if (!all.clients.has(id.client)) all.clients.set(id.client, []);
    all.clients.get(id.client)!.push({ clock: id.clock, len: length });
  }
  let isDropped = false;
  iterateDeletedStructs(transaction, mergeDeleteSets([all]), (part) => {
    if (!(part instanceof Item) || part.deleted) return;
    part.delete(transaction);
    isDropped = true;
  });
  return isDropped;
}

/** The text of a line, whose first letter is the line itself. */
export function textOf({ content }: Item): XmlText | undefined {
  return content instanceof ContentType && content.type instanceof XmlText ? content.type : undefined;
}
