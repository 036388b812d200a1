/** A line of the list: one row, or as many tiles as stand side by side. */
export interface Line {
  /** The place of the line's first entry. */
  first: number;
  count: number;
  isFolders: boolean;
}

/** The lines for so many folders and items, which never share one. */
export function linesOf(folders: number, items: number, columns: number): Line[] {
  const part = (from: number, length: number, isFolders: boolean) =>
    Array.from({ length: Math.ceil(length / columns) }, (_, index) => ({
      first: from + index * columns,
      count: Math.min(columns, length - index * columns),
      isFolders,
    }));
  return [...part(0, folders, true), ...part(folders, items, false)];
}

export const lineOf = (lines: readonly Line[], at: number) => lines.findLastIndex(({ first }) => first <= at);

/** Where an arrow key leads; nothing for another key. */
export function stepByKey(lines: readonly Line[], at: number, key: string, page: number): number | undefined {
  const { first = 0, count = 0 } = lines.at(-1) ?? {};
  const last = Math.max(0, first + count - 1);
  const within = (place: number) => Math.min(last, Math.max(0, place));
  const isTiles = lines.some((line) => line.count > 1);
  const byLines = (step: number) => {
    const from = lineOf(lines, at);
    const to = lines[Math.min(lines.length - 1, Math.max(0, from + step))];
    return to && lines[from] ? Math.min(to.first + at - lines[from].first, to.first + to.count - 1) : 0;
  };
  switch (key) {
    case "ArrowDown":
      return at < 0 ? 0 : byLines(1);
    case "ArrowUp":
      return at < 0 ? last : byLines(-1);
    case "ArrowRight":
      return isTiles ? within(at + 1) : undefined;
    case "ArrowLeft":
      return isTiles ? within(at - 1) : undefined;
    case "PageDown":
      return byLines(page);
    case "PageUp":
      return byLines(-page);
    case "Home":
      return 0;
    case "End":
      return last;
    default:
      return undefined;
  }
}
