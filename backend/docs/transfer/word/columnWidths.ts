import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { textOf } from "#protocol/docs/toMarkdown.ts";

export const spanOf = (cell: DocumentNode, name: "colspan" | "rowspan") =>
  Math.max(1, Number(cell.attrs?.[name]) || 1);

/** In which column each cell begins: those above may reach down beside it. */
export function columnsOf(rows: readonly (readonly DocumentNode[])[]): number[][] {
  /** For each column the first row in which it is free. */
  const free: number[] = [];
  return rows.map((cells, row) => {
    let column = 0;
    return cells.map((cell) => {
      while ((free[column] ?? 0) > row) column++;
      const start = column;
      for (; column < start + spanOf(cell, "colspan"); column++) free[column] = row + spanOf(cell, "rowspan");
      return start;
    });
  });
}

/** All alike, as on the screen, unless a word would be cut: then each column gets as much as its longest word asks for. */
export function columnWidths(
  rows: readonly (readonly DocumentNode[])[],
  count: number,
  { whole, letter, margins }: { whole: number; letter: number; margins: number },
): number[] {
  const alike = Math.floor(whole / count);
  const needed = Array<number>(count).fill(margins + 2 * letter);
  for (const [row, columns] of columnsOf(rows).entries())
    for (const [at, column] of columns.entries()) {
      const cell = rows[row]![at]!;
      if (column >= count || spanOf(cell, "colspan") > 1) continue;
      if (!isWords(cell)) needed[column] = Math.max(needed[column]!, alike);
      // Chinese may go on in the next line behind each sign
      const words = textOf(cell).split(/\s+|(?<=\p{Script=Han})/u);
      needed[column] = Math.max(needed[column]!, ...words.map((word) => word.length * letter + margins));
    }
  const sum = needed.reduce((all, width) => all + width, 0);
  if (needed.every((width) => width <= alike)) return needed.map(() => alike);
  const rest = Math.max(0, whole - sum) / count;
  return needed.map((width) => Math.floor(width * Math.min(1, whole / sum) + rest));
}

/** Whether a cell holds words alone: pictures, lists and tables within one want their room. */
const isWords = ({ content = [] }: DocumentNode) =>
  content.every(
    ({ type, content: words = [] }) =>
      type === "paragraph" && words.every((word) => word.type === "text" || word.type === "hardBreak"),
  );
