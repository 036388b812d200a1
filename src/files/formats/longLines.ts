/** The longest line that is drawn whole: no browser paints one that is as long as a whole log. */
const LONGEST_LINE = 10_000;

export interface ShownText {
  text: string;
  /** The number of each line, and nothing where one goes on. Missing when all lines stand as they are. */
  numbers?: (number | undefined)[];
}

/** Breaks lines that are too long to be drawn. */
export function breakLongLines(text: string): ShownText {
  const written = text.split("\n");
  if (written.every(({ length }) => length <= LONGEST_LINE)) return { text };
  const numbers: (number | undefined)[] = [];
  const lines = written.flatMap((line, index) => {
    const parts = line.match(PARTS) ?? [""];
    numbers.push(...parts.map((_, part) => (part === 0 ? index + 1 : undefined)));
    return parts;
  });
  return { text: lines.join("\n"), numbers };
}

const PARTS = new RegExp(`.{1,${LONGEST_LINE}}`, "gsu");
