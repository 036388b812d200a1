import { TextSelection, type Transaction } from "@tiptap/pm/state";
import { canSplit } from "@tiptap/pm/transform";

/**
 * Makes a block of each line that only a line break parts from the next: a list has its dots at blocks. Without a
 * selection these are the lines of the block around the caret.
 */
export function splitHardBreaksIntoBlocks(tr: Transaction): true {
  if (tr.selection.empty) {
    const { $from } = tr.selection;
    if (!$from.parent.isTextblock) return true;
    tr.setSelection(TextSelection.create(tr.doc, $from.start(), $from.end()));
  }
  const { from, to } = tr.selection;
  const breaks: number[] = [];
  tr.doc.nodesBetween(from, to, (node, position) => {
    if (node.type.name === "hardBreak" && position >= from && position < to) breaks.push(position);
  });
  if (breaks.length === 0) return true;

  const begun = tr.mapping.maps.length;
  for (const position of breaks.toReversed()) {
    const place = tr.mapping.slice(begun).map(position);
    if (tr.doc.nodeAt(place)?.type.name !== "hardBreak") continue;
    tr.delete(place, place + 1);
    if (canSplit(tr.doc, place)) tr.split(place);
  }
  const steps = tr.mapping.slice(begun);
  const ends = [steps.map(from, -1), steps.map(to, 1)].map((end) =>
    Math.min(Math.max(end, 0), tr.doc.content.size),
  );
  tr.setSelection(
    TextSelection.between(tr.doc.resolve(Math.min(...ends)), tr.doc.resolve(Math.max(...ends))),
  );
  return true;
}
