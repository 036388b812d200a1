import { diff } from "@codemirror/merge";
import { type ChangeSpec, Text } from "@codemirror/state";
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
