import { diff } from "@codemirror/merge";
import { ChangeSet, type ChangeSpec, Text } from "@codemirror/state";
import type { FileFacts } from "./openFiles.ts";

/** Finding the exact changes in two texts that have little in common would hold up the window. */
const DIFF_LIMITS = { scanLimit: 500, timeout: 100 };

export function changesBetween(before: Text, after: Text): ChangeSpec[] {
  return diff(before.toString(), after.toString(), DIFF_LIMITS).map(({ fromA, toA, fromB, toB }) => ({
    from: fromA,
    to: toA,
    insert: after.slice(fromB, toB),
  }));
}

/**
 * What has become of a text elsewhere, as changes to what somebody has made of it here. Nothing where both have written
 * in the same lines or next to each other.
 */
export function changesBeside(before: Text, here: Text, elsewhere: Text): ChangeSet | undefined {
  const [own, others] = [here, elsewhere].map((after) =>
    ChangeSet.of(changesBetween(before, after), before.length),
  ) as [ChangeSet, ChangeSet];
  let meets = false;
  own.iterChangedRanges((from, to) => {
    const first = before.line(Math.max(1, before.lineAt(from).number - 1));
    const last = before.line(Math.min(before.lines, before.lineAt(to).number + 1));
    meets ||= others.touchesRange(first.from, last.to) !== false;
  });
  return meets ? undefined : others.map(own);
}

export const textOf = (text: string) => Text.of(text.split("\n"));

export const factsOf = ({
  encoding,
  lineEnd,
  hasBom,
  version,
  isWritable,
  hasMixedLineEnds,
  isLink,
}: FileFacts): FileFacts => ({
  encoding,
  lineEnd,
  hasBom,
  version,
  isWritable,
  ...(hasMixedLineEnds && { hasMixedLineEnds }),
  ...(isLink && { isLink }),
});
