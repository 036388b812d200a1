import { ContentString, type Item, type XmlText } from "yjs";

/** The words of a line, or of those of its parts that are meant. */
export function wordsIn(line: XmlText, isMeant = ({ deleted }: Item): boolean => !deleted): string {
  let words = "";
  for (let part = line._start; part; part = part.right)
    if (part.content instanceof ContentString && isMeant(part)) words += part.content.str;
  return words;
}
