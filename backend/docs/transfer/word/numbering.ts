import type { Archive } from "#machine/archive.ts";

/**
 * Which number each point of a list has. A page has only lists that begin anew behind each paragraph between two points,
 * and in an agreement clause 2 must not become clause 1.
 */
export interface Numbering {
  /** For each list the one from which its counts come: several may share theirs. */
  counts: ReadonlyMap<string, string>;
  /** The levels of lists, by list and level. */
  levels: ReadonlyMap<string, Level>;
  /** The lists whose first point sets the common count back, by list and level. */
  restarts: ReadonlySet<string>;
  /** Paragraphs of these styles belong to a list. */
  styles: ReadonlyMap<string, { list: string; level: number }>;
}

interface Level {
  start: number;
  /** "decimal", "lowerLetter" and so on. */
  format: string;
  /** How the number shows: "§ %1" or "%1.%2". */
  text: string;
}

export async function readNumbering(archive: Archive): Promise<Numbering> {
  const read = async (name: string) => Buffer.from((await archive.read(name)) ?? []).toString();
  const [lists, styles] = [await read("word/numbering.xml"), await read("word/styles.xml")];
  const counts = new Map<string, string>();
  const levels = new Map<string, Level>();
  const restarts = new Set<string>();
  const note = (name: string, xml: string) => {
    for (const [, level, rules = ""] of xml.matchAll(LEVEL)) {
      const known = levels.get(`${name}/${level}`);
      levels.set(`${name}/${level}`, {
        start: Number(valueOf(rules, "start(?:Override)?") ?? known?.start ?? 1),
        format: valueOf(rules, "numFmt") ?? known?.format ?? "decimal",
        text: valueOf(rules, "lvlText") ?? known?.text ?? "",
      });
    }
  };
  for (const [, id, rules = ""] of lists.matchAll(
    /<w:abstractNum\s[^>]*?w:abstractNumId="(\d+)"[^>]*>([^]*?)<\/w:abstractNum>/g,
  ))
    note(`all ${id}`, rules);
  for (const [, id = "", rules = ""] of lists.matchAll(
    /<w:num\s[^>]*?w:numId="(\d+)"[^>]*>([^]*?)<\/w:num>/g,
  )) {
    const shared = `all ${valueOf(rules, "abstractNumId")}`;
    counts.set(id, shared);
    for (let level = 0; level < 9; level++) {
      const usual = levels.get(`${shared}/${level}`);
      if (usual) levels.set(`${id}/${level}`, usual);
    }
    note(id, rules);
    for (const [, level, own = ""] of rules.matchAll(LEVEL))
      if (own.includes("<w:startOverride")) restarts.add(`${id}/${level}`);
  }
  const known = new Map<string, { list: string; level: number }>();
  for (const [, id = "", rules = ""] of styles.matchAll(
    /<w:style\s[^>]*?w:styleId="([^"]+)"[^>]*>([^]*?)<\/w:style>/g,
  )) {
    const place = placeOf(rules);
    if (place) known.set(id, place);
  }
  return { counts, levels, restarts, styles: known };
}

const LEVEL = /<w:lvl(?:Override)?\s[^>]*?w:ilvl="(\d)"[^>]*>([^]*?)<\/w:lvl(?:Override)?>/g;

const valueOf = (xml: string, name: string) =>
  new RegExp(`<w:${name}\\s[^>]*?w:val="([^"]*)"`).exec(xml)?.[1];

function placeOf(rules: string): { list: string; level: number } | undefined {
  const [, place] = /<w:numPr>([^]*?)<\/w:numPr>/.exec(rules) ?? [];
  const list = place && valueOf(place, "numId");
  return list ? { list, level: Number(valueOf(place, "ilvl") ?? 0) } : undefined;
}

const SIGN = { start: "\uE007", end: "\uE008" };

/** Puts the number of each point in front of its words. */
export function withNumbers(xml: string, { counts, levels, restarts, styles }: Numbering): string {
  const reached = new Map<string, number[]>();
  const begun = new Set<string>();
  return xml.replace(PROPERTIES, (whole, rules: string, offset: number) => {
    const place = placeOf(rules) ?? styles.get(valueOf(rules, "pStyle") ?? "");
    const name = place && counts.get(place.list);
    if (!name) return whole;
    const numbers = reached.get(name) ?? [];
    reached.set(name, numbers);
    const { list, level } = place;
    const own = `${list}/${level}`;
    const isAnew = restarts.has(own) && !begun.has(own);
    begun.add(own);
    const before = isAnew ? undefined : numbers[level];
    const number = before === undefined ? (levels.get(own)?.start ?? 1) : before + 1;
    numbers[level] = number;
    numbers.length = level + 1;
    const label = (levels.get(own)?.text ?? "").replace(/%(\d)/g, (_, digit: string) => {
      const at = Number(digit) - 1;
      return written(numbers[at] ?? 1, levels.get(`${list}/${at}`)?.format ?? "decimal");
    });
    const words = xml.slice(offset, xml.indexOf("</w:p>", offset));
    // an empty point is left out
    return words.includes("<w:t")
      ? `${whole}<w:r><w:t>${SIGN.start}${number} ${label}${SIGN.end}</w:t></w:r>`
      : whole;
  });
}

const PROPERTIES =
  /<w:pPr>((?:(?!<\/w:pPr>|<w:pPrChange)[^])*)(?:<w:pPrChange[^]*?<\/w:pPrChange>)?<\/w:pPr>/g;

/** Lists of a page begin with the number of their first point; a heading has its number among its words. */
export const numbered = (html: string): string =>
  withStarts(html)
    .replace(/(<h\d[^>]*>(?:<[^>]+>)*)\uE007\d+ ([^\uE008]+)\uE008/g, "$1$2 ")
    .replace(/\uE007[^\uE008]*\uE008/g, "");

/** A point that doesn't have the number behind that of the last one begins a list of its own. */
function withStarts(html: string): string {
  /** The last number of each list around; nothing for those without. */
  const numbers: (number | undefined)[] = [];
  return html.replace(LISTS, (whole, list?: string, opening?: string, words = "", number?: string) => {
    if (list === "<ul>") numbers.push(undefined);
    else if (list) numbers.pop();
    else {
      if (opening) numbers.push(0);
      const before = numbers.at(-1);
      const own = number === undefined ? (before ?? 0) + 1 : Number(number);
      if (before === undefined) return whole;
      numbers[numbers.length - 1] = own;
      const isNew = opening || own !== before + 1;
      const start = own === 1 ? "<ol>" : `<ol start="${own}">`;
      return `${isNew && !opening ? "</ol>" : ""}${isNew ? start : ""}<li>${words}`;
    }
    return whole;
  });
}

const LISTS =
  /(<ul>|<\/[uo]l>)|(<ol>)?<li>((?:<(?!\/?(?:[uo]l|li)>)[^>]+>)*)(?:\uE007(\d+)[^\uE008]*\uE008)?/g;

function written(number: number, format: string): string {
  if (/letter$/i.test(format)) {
    const letter = String.fromCharCode(97 + ((number - 1) % 26));
    return format.startsWith("upper") ? letter.toUpperCase() : letter;
  }
  if (/roman$/i.test(format)) {
    const roman = ROMAN.reduce(
      ({ left, text }, [value, signs]) => ({
        left: left % value,
        text: text + signs.repeat(Math.floor(left / value)),
      }),
      { left: number, text: "" },
    ).text;
    return format.startsWith("upper") ? roman.toUpperCase() : roman;
  }
  return /^(chinese|japanese|ideograph|taiwanese)/.test(format) && number < 100
    ? inChinese(number)
    : String(number);
}

const ROMAN = [
  [100, "c"],
  [90, "xc"],
  [50, "l"],
  [40, "xl"],
  [10, "x"],
  [9, "ix"],
  [5, "v"],
  [4, "iv"],
  [1, "i"],
] as const;

function inChinese(number: number): string {
  const digit = (value: number) => "零一二三四五六七八九"[value]!;
  const [tens, ones] = [Math.floor(number / 10), number % 10];
  return `${tens > 1 ? digit(tens) : ""}${tens > 0 ? "十" : ""}${ones > 0 ? digit(ones) : ""}`;
}
