/*
 * Cuts a text at the found ranges and renders the pieces in order, so that together they still
 * read as the whole text.
 */
import type { TextRange } from "#protocol/host/files.ts";
import { Fragment } from "react";

/** A text with what was found in it. */
export function Marked({ text, ranges }: { text: string; ranges: readonly TextRange[] }) {
  return markedParts(text, ranges).map(({ part, isMarked }, index) =>
    isMarked ? (
      <mark key={index} className="rounded-[2px] bg-selected font-semibold text-foreground">
        {part}
      </mark>
    ) : (
      <Fragment key={index}>{part}</Fragment>
    ),
  );
}

function markedParts(text: string, ranges: readonly TextRange[]): { part: string; isMarked: boolean }[] {
  const parts: { part: string; isMarked: boolean }[] = [];
  let at = 0;
  // Sorted in a copy, as `at` only moves forward.
  for (const { start, end } of ranges.toSorted((one, other) => one.start - other.start)) {
    // Overlaps are cut: after [0, 4], a range [2, 6] leaves [4, 6]. One that is already covered or
    // empty is skipped.
    const [from, to] = [Math.max(start, at), Math.min(end, text.length)];
    if (to <= from) continue;
    if (from > at) parts.push({ part: text.slice(at, from), isMarked: false });
    parts.push({ part: text.slice(from, to), isMarked: true });
    at = to;
  }
  if (at < text.length) parts.push({ part: text.slice(at), isMarked: false });
  return parts;
}
