/** Markdown as it is read aloud, searched or shown in one line: without its marks and addresses. */
export const plainWords = (markdown: string): string =>
  markdown
    // the line below a table's head
    .replaceAll(/\n(?=.*\|)(?=.*--)[ \t|:-]+(?=\n|$)/g, "")
    .replaceAll(/\]\([^)\s]*\)/g, "")
    .replaceAll(/[*_`#|[\]~]+|^[ \t]*[-+]\s|^[ \t>]*>/gm, "")
    .replaceAll(/\s+/g, " ")
    .trim();
