import {
  ContentString,
  ContentType,
  type Doc,
  Item,
  type Transaction,
  type UndoManager,
  createDeleteSet,
  isDeleted,
  iterateDeletedStructs,
  mergeDeleteSets,
} from "yjs";
import { SHARED_BODY } from "#protocol/docs/nodes.ts";
import type { Followed } from "./carryWords.ts";
import { findLetters } from "./findLetters.ts";
import { newLettersIn, repeated, textsIn } from "./letters.ts";

type Step = UndoManager["undoStack"][number];

/** Names, in a step that has written lines anew, what stood in them. */
const WRITTEN = "written";

/**
 * Enter deletes the rest of a line and writes it anew below. Undoing it brings back what was deleted, and takes away what is
 * still there of the new line: what others have moved on or deleted since would stand there again.
 */
export function undoMovesOnce(own: Doc, steps: UndoManager): void {
  const noteWritten = ({ stackItem, type }: { stackItem: Step; type: "undo" | "redo" }) => {
    if (type !== "undo" || stackItem.deletions.clients.size === 0) return;
    own.transact((transaction) => {
      const { insertions, deletions } = stackItem;
      if (holdsLine(transaction, insertions) || holdsLine(transaction, deletions))
        stackItem.meta.set(WRITTEN, lettersIn(transaction, insertions).join(""));
    });
  };
  steps.on("stack-item-added", noteWritten);
  steps.on("stack-item-updated", noteWritten);
  keepOnlyCopies(own, steps);
  own.on("afterTransaction", (transaction: Transaction) => {
    const written = transaction.origin === steps && steps.undoing && steps.currStackItem?.meta.get(WRITTEN);
    if (!written) return;
    const taken = lettersIn(transaction, transaction.deleteSet);
    const back = [...textsIn(own.getXmlFragment(SHARED_BODY))].flatMap((text) =>
      newLettersIn(text, transaction),
    );
    if (back.map(({ letter }) => letter).join("") === taken.join("")) return;
    const letters = back.map(({ letter }) => ({ letters: letter, missing: 1, found: 0 }));
    const moved = findLetters(letters, [...written]);
    const still = findLetters(letters, taken);
    if (!moved || !still) return;
    const gone = repeated(
      own.getXmlFragment(SHARED_BODY),
      back.filter((_letter, at) => moved[at]! >= 0 && still[at]! < 0),
    );
    if (gone.length === 0) return;
    own.transact(() => {
      for (const { text, place, letter } of gone.toReversed()) text.delete(place, letter.length);
    });
  });
}

/**
 * Words can't come back to a line that somebody else has deleted or written anew since. Then what the step has written is
 * all that is left of them.
 */
function keepOnlyCopies(own: Doc, steps: UndoManager): void {
  let stack: Step[] = [];
  own.on("beforeTransaction", ({ origin }: Transaction) => {
    if (origin === steps && steps.undoing) stack = [...steps.undoStack];
  });
  const { deleteFilter } = steps;
  let last: Step | undefined;
  // asked when the old words are back, and the new ones still there
  steps.deleteFilter = (item) => {
    const step = steps.undoing ? stack[steps.undoStack.length] : undefined;
    if (step && step !== last && step.meta.has(WRITTEN) && isLost(own, step)) writeAgain(own, step);
    last = step;
    return deleteFilter(item);
  };
}

/** Beside what the step is about to take. */
function writeAgain(own: Doc, { insertions }: Step): void {
  own.transact(() => {
    for (const text of textsIn(own.getXmlFragment(SHARED_BODY))) {
      const looks = (text.toDelta() as { insert: string | object; attributes?: object }[]).flatMap(
        ({ insert, attributes }) =>
          Array<object | undefined>(typeof insert === "string" ? insert.length : 1).fill(attributes),
      );
      const copies: [place: number, words: string, look: object | undefined][] = [];
      let place = 0;
      for (let part = text._start; part; part = part.right) {
        if (part.deleted || !part.countable) continue;
        if (part.content instanceof ContentString && isDeleted(insertions, part.id))
          copies.push([place + part.length, part.content.str, looks[place]]);
        place += part.length;
      }
      // what it remembers of places is older than what has just come back
      if (copies.length > 0) text._searchMarker &&= [];
      for (const [at, words, look] of copies.toReversed()) text.insert(at, words, { ...look });
    }
  });
}

/** Whether none of the words that the step has deleted could come back. */
function isLost(own: Doc, { insertions, deletions }: Step): boolean {
  let [hadWords, isBack] = [false, false];
  own.transact((transaction) =>
    iterateDeletedStructs(transaction, deletions, (part) => {
      if (!(part instanceof Item && part.content instanceof ContentString)) return;
      if (isDeleted(insertions, part.id)) return;
      hadWords = true;
      isBack ||= part.redone !== null;
    }),
  );
  return hadWords && !isBack;
}

/** Whoever takes back what they wrote in a line that somebody has made a heading of since takes it out of the heading. */
export function followLetters({ undoStack }: UndoManager, letters: readonly Followed[]): void {
  if (letters.length === 0) return;
  for (const step of undoStack) {
    // undoing it brings back what it deleted, which would stand there without the rest of its line
    if (step.meta.has(WRITTEN)) continue;
    const now = createDeleteSet();
    for (const [from, { client, clock }, len] of letters) {
      if (!isDeleted(step.insertions, from)) continue;
      const ranges = now.clients.get(client);
      if (ranges) ranges.push({ clock, len });
      else now.clients.set(client, [{ clock, len }]);
    }
    if (now.clients.size > 0) step.insertions = mergeDeleteSets([step.insertions, now]);
  }
}

function holdsLine(transaction: Transaction, parts: Step["deletions"]): boolean {
  let isFound = false;
  iterateDeletedStructs(transaction, parts, (part) => {
    isFound ||= "content" in part && part.content instanceof ContentType;
  });
  return isFound;
}

function lettersIn(transaction: Transaction, parts: Step["deletions"]): string[] {
  const letters: string[] = [];
  iterateDeletedStructs(transaction, parts, (part) => {
    if ("content" in part && part.content instanceof ContentString) letters.push(...part.content.str);
  });
  return letters;
}
