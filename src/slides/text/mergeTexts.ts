import { Fragment, type Mark, type Node } from "@tiptap/pm/model";
import type { Transaction } from "@tiptap/pm/state";
import { diffArrays } from "diff";

/**
 * What two people have made of the same text since `common`. No words of either are lost: a paragraph that one deletes while
 * the other writes in it stays, and where both have written, one's words stand behind the other's.
 */
export function mergeTexts(common: Node, theirs: Node, own: Node): Node {
  const [merged] = mergeNodes(common, theirs, own);
  return merged!;
}

function mergeNodes(common: Node, theirs: Node, own: Node): Node[] {
  if (theirs.eq(common) || theirs.eq(own)) return [own];
  if (own.eq(common)) return [theirs];
  // the same word, made to look otherwise
  if (common.isText) return [isSameLook(common.marks, own.marks) ? theirs : own];
  const isWords = [common, theirs, own].every(({ isTextblock }) => isTextblock);
  const isAlike = theirs.type === common.type && own.type === common.type;
  if (common.isLeaf || !(isWords || isAlike)) return [own, theirs];
  const parts = mergeParts(partsOf(common), partsOf(theirs), partsOf(own));
  const merged = (own.hasMarkup(common.type, common.attrs) ? theirs : own).copy(Fragment.fromArray(parts));
  try {
    merged.check();
    return [merged];
  } catch {
    // as when each has deleted another one of a list's two entries, or one the words that an entry has to begin with
    if (!hasNewWords(common, theirs)) return [own];
    return hasNewWords(common, own) ? [own, theirs] : [theirs];
  }
}

function mergeParts(common: readonly Node[], theirs: readonly Node[], own: readonly Node[]): Node[] {
  const [other, mine] = [follow(common, theirs), follow(common, own)];
  const newAt = (at: number) => {
    const [added, others] = [mine.added[at] ?? [], other.added[at] ?? []];
    // what both have, they may have from an earlier merge
    if (isAmong(added, others)) return others;
    if (isAmong(others, added)) return added;
    // what has taken the place of a word stands where that stood
    const replaces = ({ kept }: Followed) => at > 0 && !kept[at - 1];
    return replaces(other) && !replaces(mine) ? [...others, ...added] : [...added, ...others];
  };
  const merged = common.flatMap((part, at) => {
    const [theirPart, ownPart] = [other.kept[at], mine.kept[at]];
    if (theirPart && ownPart) return [...mergeNodes(part, theirPart, ownPart), ...newAt(at + 1)];
    const left = theirPart ?? ownPart;
    const isChanged = left && !left.isText && !left.eq(part);
    return [...(isChanged ? [left] : []), ...newAt(at + 1)];
  });
  return apart([...newAt(0), ...merged], [common, theirs, own]);
}

/** Whether all of these parts stand among the others, in the same order; there may be more in each of them. */
function isAmong(parts: readonly Node[], others: readonly Node[]): boolean {
  let at = 0;
  for (const other of others) if (parts[at] && isWithin(parts[at]!, other)) at++;
  return at === parts.length;
}

const isWithin: Alike = (one, other) =>
  one.eq(other) || (!one.isLeaf && one.type === other.type && isAmong(partsOf(one), partsOf(other)));

/** A space between words that stood beside each other in none of the texts: "cow" and "dog" make no "cowdog". */
function apart(merged: readonly Node[], texts: readonly (readonly Node[])[]): Node[] {
  const seam = (one: Node | undefined, other: Node) => `${one?.text ?? ""}\n${other.text ?? ""}`;
  const known = new Set(texts.flatMap((parts) => parts.map((part, at) => seam(parts[at - 1], part))));
  return merged.flatMap((part, at) => {
    const before = merged[at - 1];
    const areWords = [before, part].every((each) => WORD.test(each?.text ?? ""));
    return areWords && !known.has(seam(before, part)) ? [part.type.schema.text(" "), part] : part;
  });
}

/** Changes only what differs, so that the caret stays at its words. */
export function turnInto(transaction: Transaction, next: Node): Transaction {
  const { doc } = transaction;
  changeParts(transaction, doc, next, 0);
  return transaction.doc.eq(next)
    ? transaction
    : transaction.replaceWith(0, transaction.doc.content.size, next.content);
}

/** Changes parts from the last to the first, so that the places of the others stay. */
function changeParts(transaction: Transaction, before: Node, next: Node, start: number): void {
  const parts = partsOf(before);
  const { kept, added } = follow(parts, partsOf(next));
  let end = start + before.content.size;
  for (let at = parts.length; at >= 0; at--) {
    const isNew = added[at];
    if (isNew) transaction.insert(end, isNew);
    const part = parts[at - 1];
    if (!part) continue;
    const from = end - part.nodeSize;
    const now = kept[at - 1];
    if (!now) transaction.delete(from, end);
    else if (part.hasMarkup(now.type, now.attrs, now.marks) && !part.isLeaf)
      changeParts(transaction, part, now, from + 1);
    else if (!part.eq(now)) transaction.replaceWith(from, end, now);
    end = from;
  }
}

// ---- Parts

interface Followed {
  /** What has become of each part; nothing where it was deleted. */
  kept: (Node | undefined)[];
  /** New parts, by the number of the one before which they stand. */
  added: Record<number, Node[]>;
}

function follow(common: readonly Node[], parts: readonly Node[]): Followed {
  const kept = common.map((): Node | undefined => undefined);
  const added: Followed["added"] = {};
  let from = 0;
  const placeOf = new Map(pairsOf(common, parts, [isSame, isSimilar, isRewritten]));
  for (const [at, part] of [...parts, undefined].entries()) {
    const place = part ? placeOf.get(at) : common.length;
    if (place === undefined) continue;
    const isNew = parts.slice(from, at);
    if (isNew.length > 0) added[place] = isNew;
    kept[place] = part;
    from = at + 1;
  }
  return { kept: kept.slice(0, common.length), added };
}

/** Texts with nothing in common take very long to be compared, and are new as a whole. */
const LONGEST_MS = 200;

type Alike = (one: Node, other: Node) => boolean;

/** Which part was which: first those that are the same, then what is most like them between these. */
function pairsOf(
  common: readonly Node[],
  parts: readonly Node[],
  [isAlike, ...ways]: readonly Alike[],
): [part: number, common: number][] {
  if (!isAlike || common.length === 0 || parts.length === 0) return [];
  const pairs: [number, number][] = [];
  let [at, place, gone, added] = [0, 0, 0, 0];
  const between = () => {
    const inner = pairsOf(common.slice(place - gone, place), parts.slice(at - added, at), ways);
    for (const [part, before] of inner) pairs.push([part + at - added, before + place - gone]);
    gone = added = 0;
  };
  const steps = diffArrays([...common], [...parts], { comparator: isAlike, timeout: LONGEST_MS });
  for (const step of steps ?? []) {
    const { length } = step.value;
    if (step.removed) [place, gone] = [place + length, gone + length];
    else if (step.added) [at, added] = [at + length, added + length];
    else {
      between();
      for (let index = 0; index < length; index++) pairs.push([at++, place++]);
    }
  }
  between();
  return pairs;
}

const isSame: Alike = (one, other) => (one.isText ? other.isText && one.text === other.text : one.eq(other));

/** Whether two texts are alike: at least half of the words of the shorter one are in both. */
const isSimilar: Alike = (one, other) => {
  if (one.isText || other.isText) return false;
  const [few, many] = [one, other].map(wordsOf).toSorted((a, b) => a.size - b.size) as [
    Set<string>,
    Set<string>,
  ];
  return few.size > 0 && [...few].filter((word) => many.has(word)).length * 2 >= few.size;
};

/** Whether a part is another one rewritten: what stands in the place of a paragraph is; words never are. */
const isRewritten: Alike = (one, other) => !one.isText && !other.isText;

/**
 * The parts of a text; of a paragraph its words, one by one, and letters of languages that put no spaces between words.
 */
function partsOf(node: Node): Node[] {
  return node.children.flatMap((child) => {
    if (!child.isText) return child;
    const words = child.text!.match(WORDS)!;
    return words.map((word) => child.type.schema.text(word, child.marks));
  });
}

const WORD = /(?:(?![\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}])[\p{L}\p{M}\p{N}])+/u;
const WORDS = new RegExp(`${WORD.source}|[^]`, "gu");

const wordsOf = (node: Node): Set<string> =>
  new Set(
    node
      .textBetween(0, node.content.size, " ")
      .match(WORDS)
      ?.filter((word) => word.trim()),
  );

function hasNewWords(common: Node, now: Node): boolean {
  const known = wordsOf(common);
  return [...wordsOf(now)].some((word) => !known.has(word));
}

const isSameLook = (one: readonly Mark[], other: readonly Mark[]) =>
  one.length === other.length && one.every((mark, at) => mark.eq(other[at]!));
