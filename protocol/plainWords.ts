/**
 * Markdown as it is read aloud, searched or shown in one line: without its marks and addresses. What stands in a name
 * or a sum, or behind a backslash, is no mark: "user_id", "3*4", "C#".
 */
export function plainWords(markdown: string): string {
  let open = 0;
  return (
    markdown
      // the line below a table's head
      .replaceAll(/\n(?=.*\|)(?=.*--)[ \t|:-]+(?=\n|$)/g, "")
      .replaceAll(/\]\([^)\s]*\)/g, "")
      // quotations, points and headings
      .replaceAll(/^(?:[ \t]*>)*[ \t]*(?:[-+*]\s|#{1,6}(?=\s))|^[ \t>]*>/gm, "")
      .replaceAll(/(?<!\\)(?:[`|[\]]+|~{2,})/g, "")
      // at a word's end it is a mark only where one has begun: "x_(y)"
      .replaceAll(/((?<![\p{L}\p{N}\\])_+)|_+(?![\p{L}\p{N}])/gu, (marks, first?: string) => {
        if (!first && open === 0) return marks;
        open += first ? 1 : -1;
        return "";
      })
      .replaceAll(/(?<!\\)\*+(?<![0-9A-Za-z]\*(?=[0-9A-Za-z]))(?<!\S \*(?= ))/g, "")
      .replaceAll(/\s+/g, " ")
      .trim()
  );
}
