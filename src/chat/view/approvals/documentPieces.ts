import { closesDirective, opensDirective, readDirective } from "#protocol/docs/directives.ts";

/** A table, drawing or page that stands in a document. */
interface Embedded {
  title: string;
  tableId?: string;
}

/** A document's text, and between it what it embeds. The last line may be any: the rest isn't shown yet. */
export function documentPieces(lines: readonly string[]): (string | Embedded)[] {
  const pieces: (string | Embedded)[] = [];
  let words: string[] = [];
  let fence = "";
  const endWords = () => {
    if (words.some((line) => line.trim())) pieces.push(words.join("\n"));
    words = [];
  };
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!;
    const [mark = ""] = /^ {0,3}(`{3,}|~{3,})/.exec(line)?.slice(1) ?? [];
    if (!fence) fence = mark;
    else if (mark.startsWith(fence)) fence = "";
    const isWhole = at === lines.length - 1 || closesDirective(lines[at + 1]!);
    const block = !fence && isWhole && opensDirective(line) ? readDirective(`${line}\n:::`) : null;
    if (!block) {
      words.push(line);
      continue;
    }
    endWords();
    const { tableId, title } = block.attrs ?? {};
    pieces.push({ title: String(title || "…"), ...(tableId ? { tableId: String(tableId) } : {}) });
    at++;
  }
  endWords();
  return pieces;
}
