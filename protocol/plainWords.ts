/**
 * Markdown as it is read aloud, searched or shown in one line: without its marks and addresses. What stands in a name
 * or a sum, or behind a backslash, is no mark: "user_id", "3*4", "C#".
 */
export const plainWords = (markdown: string): string =>
  markdown
    // the line below a table's head
    .replaceAll(/\n(?=.*\|)(?=.*--)[ \t|:-]+(?=\n|$)/g, "")
    .replaceAll(/\]\([^)\s]*\)/g, "")
    // quotations, points and headings
    .replaceAll(/^(?:[ \t]*>)*[ \t]*(?:[-+*]\s|#{1,6}(?=\s))|^[ \t>]*>/gm, "")
    .replaceAll(/(?<!\\)(?:[`|[\]]+|~{2,})/g, "")
    .replaceAll(/(?<![\p{L}\p{N}\\])_+|_+(?![\p{L}\p{N}])/gu, "")
    .replaceAll(/(?<!\\)\*+(?<![0-9A-Za-z]\*(?=[0-9A-Za-z]))(?<!\S \*(?= ))/g, "")
    .replaceAll(/\s+/g, " ")
    .trim();
