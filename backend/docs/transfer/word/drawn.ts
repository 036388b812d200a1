import type { Archive } from "#machine/archive.ts";

/** Charts and diagrams of a Word file lie in files of their own, and have no picture that a document could take. */

/** The words and numbers of drawings, by the names that the text has for them. */
export type DrawnWords = ReadonlyMap<string, string>;

export async function readDrawnWords(archive: Archive): Promise<DrawnWords> {
  const read = async (name: string) => Buffer.from((await archive.read(name)) ?? []).toString();
  const words = new Map<string, string>();
  for (const [relationship] of (await read("word/_rels/document.xml.rels")).matchAll(
    /<Relationship\s[^>]*>/g,
  )) {
    const valueOf = (name: string) => new RegExp(`\\s${name}="([^"]*)"`).exec(relationship)?.[1] ?? "";
    const kind = /\/(chart|diagramData)$/.exec(valueOf("Type"))?.[1];
    if (!kind) continue;
    const target = valueOf("Target");
    const xml = await read(target.startsWith("/") ? target.slice(1) : `word/${target}`);
    words.set(valueOf("Id"), kind === "chart" ? wordsOfChart(xml) : wordsOfDiagram(xml));
  }
  return words;
}

const partsOf = (xml: string, name: string) =>
  [...xml.matchAll(new RegExp(`<${name}(?=[\\s>])[^>]*>([^]*?)</${name}>`, "g"))].map(
    ([, inner = ""]) => inner,
  );
const lettersOf = (xml: string) => partsOf(xml, "a:t").join("").trim();

/** "Passengers: Jan 37, Feb 90", series by series. */
function wordsOfChart(xml: string): string {
  const valuesOf = (series: string, name: string) =>
    partsOf(partsOf(series, name)[0] ?? "", "c:pt").map((point) => partsOf(point, "c:v")[0] ?? "");
  const series = partsOf(xml, "c:ser").map((each) => {
    const [name] = partsOf(partsOf(each, "c:tx")[0] ?? "", "c:v");
    const names = valuesOf(each, "c:cat").concat(valuesOf(each, "c:xVal"));
    const values = valuesOf(each, "c:val").concat(valuesOf(each, "c:yVal"));
    const points = values.map((value, at) => [names[at], value].filter(Boolean).join(" ")).join(", ");
    return [name, points].filter(Boolean).join(": ");
  });
  return [lettersOf(partsOf(xml, "c:title")[0] ?? ""), ...series].filter(Boolean).join("; ");
}

const wordsOfDiagram = (xml: string) => partsOf(xml, "dgm:pt").map(lettersOf).filter(Boolean).join("; ");

const SIGN = { start: "\uE0F0", end: "\uE0F1" };

export const withDrawnWords = (xml: string, words: DrawnWords): string =>
  words.size === 0
    ? xml
    : xml.replace(DRAWN, (whole, attributes: string) => {
        const [, id = ""] = /\s(?:r:id|r:dm)="([^"]*)"/.exec(attributes) ?? [];
        return words.has(id) ? `<w:t>${SIGN.start}${words.get(id)}${SIGN.end}</w:t>` : whole;
      });

const DRAWN =
  /<w:drawing>(?:(?!<\/w:drawing>)[^])*?<(?:c:chart|dgm:relIds)(\s[^>]*)>(?:(?!<\/w:drawing>)[^])*<\/w:drawing>/g;

/** Marks drawings as pictures that are missing, of which the words stay. */
export const drawnAsPictures = (html: string): string =>
  html.replace(
    /\uE0F0([^\uE0F1]*)\uE0F1/g,
    (_, words: string) => `<img src="missing" alt="${words.replaceAll('"', "&quot;")}">`,
  );
