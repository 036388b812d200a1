import type { IBufferLine, ILinkProvider, Terminal } from "@xterm/xterm";

/** Finds addresses. What ends a sentence or stands around one doesn't belong to it. */
const ADDRESS = /https?:\/\/[^\s"'<>`\p{Cc}]*[^\s"'<>`\p{Cc}.,:;!?)\]}]/gu;
/** An address goes on over this many lines at most. */
const MOST_LINES = 20;

/** Finds the web addresses that programs print, such as that of the server they have just started. */
export function createLinkProvider(
  terminal: Terminal,
  open: (event: MouseEvent, address: string) => void,
): ILinkProvider {
  return {
    provideLinks(lineNumber, answer) {
      const buffer = terminal.buffer.active;
      let first = lineNumber - 1;
      while (first > 0 && lineNumber - first < MOST_LINES && buffer.getLine(first)?.isWrapped) first--;
      const lines: IBufferLine[] = [];
      for (let line = buffer.getLine(first); line && lines.length < MOST_LINES;) {
        lines.push(line);
        line = buffer.getLine(first + lines.length);
        if (!line?.isWrapped) break;
      }
      const letters = lines.flatMap((line, at) => lettersOf(line, first + at + 1));
      const text = letters.map(({ text: letter }) => letter).join("");
      const links = [...text.matchAll(ADDRESS)].flatMap(({ 0: address, index }) => {
        const [start, end] = [letterAt(letters, index), letterAt(letters, index + address.length - 1)];
        if (!start || !end) return [];
        return {
          text: address,
          range: { start, end },
          activate: (event: MouseEvent) => open(event, address),
        };
      });
      answer(links.length > 0 ? links : undefined);
    },
  };
}

interface Letter {
  text: string;
  x: number;
  y: number;
}

/** A wide letter takes two cells, and some need two characters. */
function lettersOf(line: IBufferLine, y: number): Letter[] {
  return Array.from({ length: line.length }, (_, x) => {
    const cell = line.getCell(x);
    return { text: cell?.getWidth() === 0 ? "" : cell?.getChars() || " ", x: x + 1, y };
  });
}

function letterAt(letters: readonly Letter[], place: number): { x: number; y: number } | undefined {
  let at = 0;
  for (const { text, x, y } of letters) {
    at += text.length;
    if (at > place) return { x, y };
  }
  return undefined;
}
