export interface HtmlOpenTag {
  /** The tag's name in lower case. */
  tagName: string;
  /** The tag's attributes, only those with a quoted value. */
  attrs: Record<string, string>;
  endPos: number;
  selfClosing: boolean;
}

/** The tag that begins at this place of a text, if one does. */
export function parseHtmlOpenTag(text: string, position: number): HtmlOpenTag | null {
  const [opening, name = ""] = match(/<([a-z]\w*)/iy, text, position);
  if (!opening) return null;
  const attrs: Record<string, string> = {};
  let place = position + opening.length;
  while (place < text.length) {
    const [end, slash] = match(/\s*(\/?)>/y, text, place);
    if (end)
      return { tagName: name.toLowerCase(), attrs, endPos: place + end.length, selfClosing: slash === "/" };
    const [attribute, key, inDouble, inSingle] = match(
      /\s*([\w-]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'))?/y,
      text,
      place,
    );
    const value = inDouble ?? inSingle;
    if (key && value !== undefined) attrs[key.toLowerCase()] = value;
    // another tag begins: the text before was none
    if (!attribute && text[place] === "<") return null;
    place += attribute?.length ?? 1;
  }
  return null;
}

function match(pattern: RegExp, text: string, place: number): readonly (string | undefined)[] {
  pattern.lastIndex = place;
  return pattern.exec(text) ?? [];
}
