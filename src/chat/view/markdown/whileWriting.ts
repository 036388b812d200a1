/**
 * The end of an answer that is still being written, with its marks closed: "a **bo" is bold from its first letter on,
 * and an address doesn't show before it has become a link.
 */
export function closeOpenMarks(text: string): string {
  // marks reach no further back than their paragraph
  const start = text.lastIndexOf("\n\n") + 1;
  const written = text.slice(start);
  if (written.length > LONGEST_SENTENCES) return text;
  const withoutCode = written.replaceAll(/(`+)[^`]+\1/g, "");
  if (withoutCode.includes("`")) return text.endsWith("`") ? text.replace(/`+$/, "") : `${text}\``;

  const shown = written
    .replace(/!?\[([^[\]]*)(?:\](?:\((?:<[^<>\n]*>?|[^()\s]*))?)?$/, "$1")
    .replace(/[*_~]+$/, (marks) => (isOpening(written, marks) ? "" : marks));
  const open = ["**", "~~", "*"].reduce(
    ({ rest, closing }, mark) => {
      const parts = rest.split(mark);
      const isOpen = parts.length % 2 === 0 && /^\S/.test(parts.at(-1)!);
      return { rest: parts.join(""), closing: isOpen ? mark + closing : closing };
    },
    { rest: shown.replaceAll(/(`+)[^`]+\1|^\s*\*\s/gm, ""), closing: "" },
  );
  return text.slice(0, start) + shown + open.closing;
}

/** A paragraph beyond this isn't made of sentences, and would be searched with every word. */
const LONGEST_SENTENCES = 4_000;

/** "a **" begins something that isn't there yet; "**a**" ends it. */
const isOpening = (text: string, marks: string) => text.slice(0, -marks.length).split(marks).length % 2 === 1;
