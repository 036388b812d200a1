import { ContentString, ContentType, type Doc, type Item, type Transaction, compareIDs } from "yjs";
import { isNew } from "./letters.ts";
import type { RecentEdits } from "./recentEdits.ts";

/**
 * Two people who make headings or a list of the same lines at the same moment, or divide one at the same place, both write
 * them anew, and neither deletes what the other has written. Of two such blocks one goes, in all windows the same one. To
 * be called in the transaction that has brought in what others did. Answers whether there were any.
 */
export function dropWrittenTwice(own: Doc, transaction: Transaction, recent: RecentEdits): boolean {
  const isOthers = ({ id, deleted }: Item) => !deleted && id.client !== own.clientID;
  /** This person's letters, each with one of others that is the same. */
  const doubles = new Map<Item, Item>();
  for (const { _start } of transaction.changed.keys()) {
    const [mine, come]: [Item[], Item[]] = [[], []];
    for (let part = _start; part; part = part.right) {
      if (part.deleted || !(part.content instanceof ContentType)) continue;
      const isOwn = part.id.client === own.clientID;
      if (isOwn && recent.wasRewritten(part.id) && !wordsOf(part, isOthers)) mine.push(part);
      if (!isOwn && isNew(part, transaction)) come.push(part);
    }
    if (come.length === 0) continue;
    let [last, lastOther]: (Item | undefined)[] = [];
    for (const block of mine) {
      const words = wordsOf(block, (part) => recent.wasRewritten(part.id));
      const same = come.find(
        (other) =>
          // put there by somebody who didn't know of this one, or behind another double
          compareIDs(block.rightOrigin, other.rightOrigin) &&
          (compareIDs(block.origin, other.origin) ||
            (last && compareIDs(block.origin, last.id) && compareIDs(other.origin, lastOther!.id))) &&
          words !== "" &&
          wordsOf(other) === words,
      );
      if (!same) continue;
      doubles.set(block, same);
      [last, lastOther] = [block, same];
    }
  }
  for (const [block, other] of doubles) (other.id.client < own.clientID ? block : other).delete(transaction);
  return doubles.size > 0;
}

function wordsOf({ content }: Item, isMeant = (part: Item) => !part.deleted): string {
  let words = "";
  for (let part = content instanceof ContentType ? content.type._start : null; part; part = part.right)
    words +=
      part.content instanceof ContentString && isMeant(part) ? part.content.str : wordsOf(part, isMeant);
  return words;
}
