import { fileNameOf } from "#src/services/paths.ts";
import { Code } from "#src/ui/code.tsx";
import { type Hunk, numberLines } from "./changes.ts";

export interface ChangedLinesProps {
  hunk: Hunk;
  /** False where nobody knows yet where in the file it will be. */
  hasNumbers?: boolean;
  className?: string;
}

/** One place of a change: removed lines red, added ones green, those around them plain. */
export function ChangedLines({ hunk, hasNumbers = true, className }: ChangedLinesProps) {
  return (
    <Code
      text={hunk.lines.map(({ text }) => text).join("\n")}
      language={fileNameOf(hunk.file)}
      numbers={hasNumbers && numberLines(hunk)}
      marks={hunk.lines.map(({ mark }) => mark)}
      className={className}
    />
  );
}
