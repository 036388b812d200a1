/** How far a line is indented by blanks and tabs, in columns. */
export function indentOf(line: string): number {
  let columns = 0;
  for (const sign of line) {
    if (sign === " ") columns += 1;
    else if (sign === "\t") columns += 4 - (columns % 4);
    else break;
  }
  return columns;
}

/** Takes up to so many columns of blanks away. Tabs behind them stay: makefiles don't work without theirs. */
export function withoutIndent(line: string, columns: number): string {
  let [place, taken] = [0, 0];
  while (taken < columns && (line[place] === " " || line[place] === "\t")) {
    taken += line[place] === "\t" ? 4 - (taken % 4) : 1;
    place += 1;
  }
  return " ".repeat(Math.max(0, taken - columns)) + line.slice(place);
}

export const isBlankLine = (line: string) => /^[ \t]*$/.test(line);

/**
 * A text without the blanks at its ends, or at one of them. Wide ones, which indent Chinese paragraphs, belong to it.
 */
export function trimBlanks(text: string, { start = true } = {}): string {
  let from = 0;
  let to = text.length;
  if (start) while (from < to && BLANKS.has(text[from]!)) from += 1;
  while (to > from && BLANKS.has(text[to - 1]!)) to -= 1;
  return text.slice(from, to);
}

const BLANKS = new Set([" ", "\t", "\n"]);

export interface ListMarker {
  type: "bulletList" | "orderedList" | "taskList";
  text: string;
  /** The mark of a task: " " or "x". */
  check: string;
  /** The number in an ordered list. */
  number: number;
}

/** Whether a line is an item of a list, and of which. */
export function readListMarker(line: string): ListMarker | null {
  const [, sign, digits, rest = ""] = /^(?:([-*+])|(\d{1,9})[.)])(?:[ \t]+(.*))?$/.exec(line.trim()) ?? [];
  if (!sign && !digits) return null;
  const [, check, task = ""] = (sign && /^\[([ xX])\](?:[ \t]+(.*))?$/.exec(rest)) || [];
  if (check) return { type: "taskList", text: task, check, number: 1 };
  return { type: sign ? "bulletList" : "orderedList", text: rest, check: "", number: Number(digits ?? 1) };
}
