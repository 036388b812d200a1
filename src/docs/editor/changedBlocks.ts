import type { Node } from "@tiptap/pm/model";

export interface ChangedBlocks {
  /** Index of the first block that has changed. */
  from: number;
  /** Where the changed blocks end, in the document as it was and as it is. */
  toBefore: number;
  toAfter: number;
}

/** Which blocks at the top differ. Those that nobody has touched stay the same objects. */
export function changedBlocks(before: Node, after: Node): ChangedBlocks {
  const shorter = Math.min(before.childCount, after.childCount);
  let from = 0;
  while (from < shorter && before.child(from) === after.child(from)) from++;
  let toBefore = before.childCount;
  let toAfter = after.childCount;
  while (toBefore > from && toAfter > from && before.child(toBefore - 1) === after.child(toAfter - 1)) {
    toBefore--;
    toAfter--;
  }
  return { from, toBefore, toAfter };
}

/** These blocks with their places in the document. */
export function* blocksBetween(
  doc: Node,
  from: number,
  to: number,
): Generator<{ block: Node; position: number }> {
  let position = 0;
  for (let index = 0; index < to; index++) {
    const block = doc.child(index);
    if (index >= from) yield { block, position };
    position += block.nodeSize;
  }
}
