import { unescapeXml } from "#protocol/unescapeXml.ts";

/** The parts of a presentation as text: this small reader looks only for what it knows, and builds no tree. */

const patterns = new Map<string, { open: RegExp; close: RegExp }>();

function patternsFor(name: string) {
  const known = patterns.get(name) ?? {
    open: new RegExp(`<(?:${name})(?=[\\s/>])(?:"[^"]*"|'[^']*'|[^"'>])*>`, "gi"),
    close: new RegExp(`</(?:${name})\\s*>`, "gi"),
  };
  patterns.set(name, known);
  return known;
}

const findFrom = (pattern: RegExp, text: string, from: number) => {
  pattern.lastIndex = from;
  return pattern.exec(text);
};

/**
 * Whole elements with what is in them, the innermost ones where they lie in each other. `name` may be several: "a:r|a:br".
 * However the file is made, this goes through it once.
 */
export function elementsIn(markup: string, name: string, most = Infinity): string[] {
  const { open, close } = patternsFor(name);
  const found: string[] = [];
  let start = findFrom(open, markup, 0);
  let end: RegExpExecArray | null = null;
  while (start && found.length < most) {
    const inner = start.index + start[0].length;
    if (start[0].endsWith("/>")) {
      found.push(start[0]);
      start = findFrom(open, markup, inner);
      continue;
    }
    if (!end || end.index < inner) end = findFrom(close, markup, inner);
    if (!end) break;
    const next = findFrom(open, markup, inner);
    if (next && next.index < end.index && !next[0].endsWith("/>")) {
      start = next;
      continue;
    }
    found.push(markup.slice(start.index, end.index + end[0].length));
    start = findFrom(open, markup, end.index + end[0].length);
  }
  return found;
}

export const elementIn = (markup: string, name: string): string | undefined => elementsIn(markup, name, 1)[0];

export const hasElement = (markup: string, name: string): boolean =>
  new RegExp(`<${name}(?=[\\s/>])`, "i").test(markup);

/** What stands between the tags of an element. */
export const innerOf = (element: string): string =>
  /^<[^>]*\/>$/.test(element)
    ? ""
    : element.replace(/^<(?:"[^"]*"|'[^']*'|[^"'>])*>/, "").replace(/<\/[^<]*$/, "");

/** The first tag of an element alone. */
export const tagOf = (element: string): string => /^<(?:"[^"]*"|'[^']*'|[^"'>])*>/.exec(element)?.[0] ?? "";

export function attributeOf(tag: string | undefined, name: string): string | undefined {
  const found = tag && new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`).exec(tag);
  return found ? unescapeXml(found[1] ?? found[2] ?? "") : undefined;
}

export function wholeNumber(tag: string | undefined, name: string): number | undefined {
  const said = attributeOf(tag, name);
  return said !== undefined && /^-?\d{1,15}$/.test(said) ? Number(said) : undefined;
}

export const isTrue = (value: string | undefined): boolean => value === "1" || value === "true";

export interface Relationship {
  target: string;
  type: string;
}

export const relationshipsIn = (markup: string): Map<string, Relationship> =>
  new Map(
    elementsIn(markup, "Relationship").map((each) => [
      attributeOf(each, "Id") ?? "",
      { target: attributeOf(each, "Target") ?? "", type: attributeOf(each, "Type") ?? "" },
    ]),
  );
