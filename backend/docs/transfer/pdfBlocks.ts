import type { DocumentNode } from "#protocol/docs/nodes.ts";

/** A line of text as it lies on its page. */
export interface Line {
  text: string;
  /** Where the line begins and ends, from the left. */
  start: number;
  end: number;
  /** How high the line stands, from the bottom of the page. */
  y: number;
  /** The height of most of the line's letters. */
  height: number;
  /** The table in place of the line; the text is then all that is in it. */
  table?: DocumentNode;
  /** Whether the words are in a field of a form, and stand for themselves. */
  isFilled?: boolean;
  /** Pictures that follow the line's paragraph. */
  picturesBehind?: DocumentNode[];
  picturesBefore?: DocumentNode[];
}

/**
 * Makes paragraphs, headings and lists of lines. One further from the line above than most are begins a paragraph, and so
 * does one of another size, or behind one that ends early.
 */
export function blocksOfLines(pages: readonly Line[][]): { content: DocumentNode[]; title: string } {
  const usual = usualOf(pages.flat().map(({ height }) => height));
  const blocks = new Blocks();
  /** The lines of the paragraph so far. */
  let first: Line | undefined;
  let last: Line | undefined;
  let text = "";
  let pictures: DocumentNode[] = [];
  const end = () => {
    if (text && first && last) blocks.add(text, first.start, last.height / usual);
    blocks.addPictures(pictures);
    [text, pictures] = ["", []];
  };
  for (const page of pages) {
    const distance = usualOf(page.slice(1).map(({ y }, index) => page[index]!.y - y));
    for (const line of page) {
      if (line.picturesBefore) {
        end();
        blocks.addPictures(line.picturesBefore);
      }
      if (line.table) {
        end();
        blocks.addTable(line.table, line === page[0]);
        blocks.addPictures(line.picturesBehind);
        last = undefined;
        continue;
      }
      const gap = last && page.includes(last) ? last.y - line.y : 0;
      const isNewSize = last && Math.abs(last.height - line.height) > usual / 10;
      // over the end of a page a sentence goes on
      const goesOn = gap > 0 ? gap <= distance * 1.25 : gap === 0 && !/[.!?:。！？：]$/.test(text);
      const hasEnded = gap > 0 && endsEarly(page, page.indexOf(last!));
      const isOfForm = line.isFilled || last?.isFilled;
      if (!goesOn || isNewSize || hasEnded || isOfForm || blocks.isNextItem(line.text, text)) end();
      if (!text) first = line;
      text = joined(text, line.text);
      pictures.push(...(line.picturesBehind ?? []));
      last = line;
    }
  }
  end();
  return { content: blocks.content, title: blocks.title() };
}

/** How early a line ends beside a picture: such ones do, too, but later than this. */
const EARLY = 0.6;
const NEIGHBOURS = 4;
/**
 * How wide a paragraph is at least, in heights of its letters: less is an address or a legend, where each line stands
 * for itself.
 */
const NARROW = 15;

/** Whether a line ends early for the column in which it stands, of which there may be several on a page. */
function endsEarly(page: readonly Line[], at: number): boolean {
  const line = page[at]!;
  const column = page
    .slice(Math.max(0, at - NEIGHBOURS), at + NEIGHBOURS + 1)
    .filter((other) => other.start < line.end && other.end > line.start && !other.table);
  const [start, end] = [
    Math.min(...column.map((each) => each.start)),
    Math.max(...column.map((each) => each.end)),
  ];
  if (end - start < line.height * NARROW) return true;
  // beside a picture a sentence goes on below
  const isWithinSentence = /[\p{L},]$/u.test(line.text) && /^\p{Ll}/u.test(page[at + 1]?.text ?? "");
  return line.end - start < (end - start) * EARLY && !isWithinSentence;
}

// ---- Lists

/** What stands before a point: its style, and which one it is in its list. */
interface Marker {
  style: "bullet" | "1" | "a" | "i";
  number: number;
  length: number;
}

function markerOf(text: string): Marker | undefined {
  const [whole = "", bullet, digits, letter, roman] =
    // "– hereinafter called the tenant –" is no point
    /^(?!–.*–$)(?:([•◦▪‣–\uF000-\uF0FF])|(\d{1,2})[.)]|([a-z])\)|([ivx]{1,4})[.)])\s+(?=\S)/.exec(text) ?? [];
  const { length } = whole;
  if (bullet) return { style: "bullet", number: 1, length };
  if (digits) return { style: "1", number: Number(digits), length };
  if (letter) return { style: "a", number: letter.charCodeAt(0) - 96, length };
  return roman ? { style: "i", number: ROMAN.indexOf(roman) + 1, length } : undefined;
}

const ROMAN = ["i", "ii", "iii", "iv", "v", "vi", "vii", "viii", "ix", "x", "xi", "xii"];

interface OpenList {
  style: Marker["style"];
  start: number;
  items: DocumentNode[];
}

/** How near points must begin to belong to the same list. */
const SAME_PLACE = 4;

class Blocks {
  readonly content: DocumentNode[] = [];
  /** The lists that go on, from the outermost. */
  private lists: OpenList[] = [];
  /** The number that comes next in each style, also behind a paragraph between two points. */
  private readonly next = new Map<Marker["style"], number>();
  private readonly sizes: number[] = [];

  /** "12. June" in the middle of a sentence is none. */
  isNextItem(line: string, before: string): boolean {
    const marker = markerOf(line);
    if (!marker) return false;
    if (marker.style === "bullet") return true;
    const known = markerOf(before);
    const expected = known?.style === marker.style ? known.number + 1 : (this.next.get(marker.style) ?? 1);
    return (
      marker.number === expected || (marker.number === 1 && (marker.style !== "i" || known !== undefined))
    );
  }

  add(text: string, start: number, size: number): void {
    const level = size > 1.6 ? 1 : size > 1.3 ? 2 : size > 1.12 ? 3 : 0;
    const isHeading = level > 0 && text.length < 200 && /\p{L}{3}|\p{Lo}{2}/u.test(text);
    const marker = isHeading ? undefined : markerOf(text);
    if (marker && this.isNextItem(text, "")) return this.addItem(text.slice(marker.length), start, marker);
    this.lists = [];
    const content = [{ type: "text", text }];
    if (isHeading) this.sizes.push(size);
    this.content.push(
      isHeading ? { type: "heading", attrs: { level }, content } : { type: "paragraph", content },
    );
  }

  /** Adds a table. One at the top of a page goes on with that at the end of the page before. */
  addTable(table: DocumentNode, isAtTop: boolean): void {
    this.lists = [];
    const before = this.content.at(-1);
    const rows = table.content!;
    if (!isAtTop || before?.type !== "table" || widthOf(before) !== widthOf(table)) {
      this.content.push(table);
      return;
    }
    const isRepeated = JSON.stringify(before.content![0]) === JSON.stringify(rows[0]);
    before.content!.push(...rows.slice(isRepeated ? 1 : 0));
  }

  addPictures(pictures: readonly DocumentNode[] = []): void {
    if (pictures.length > 0) this.lists = [];
    for (const picture of pictures) this.content.push({ type: "paragraph", content: [picture] });
  }

  private addItem(text: string, start: number, { style, number }: Marker): void {
    this.next.set(style, number + 1);
    while (this.lists.length > 0 && this.lists.at(-1)!.start > start + SAME_PLACE) this.lists.pop();
    let list = this.lists.at(-1);
    if (list && list.style !== style && list.start > start - SAME_PLACE) {
      this.lists.pop();
      list = undefined;
    }
    if (!list || list.start < start - SAME_PLACE) {
      const items: DocumentNode[] = [];
      const around = this.lists.at(-1)?.items.at(-1)?.content ?? this.content;
      around.push(
        style === "bullet"
          ? { type: "bulletList", content: items }
          : { type: "orderedList", attrs: { start: number }, content: items },
      );
      this.lists.push((list = { style, start, items }));
    }
    const content = [{ type: "paragraph", content: [{ type: "text", text }] }];
    list.items.push({ type: "listItem", content });
  }

  /** The heading above everything, where it is larger than all others. */
  title(): string {
    const [largest = 0, ...others] = this.sizes;
    const first = this.content.find(({ content }) => content?.[0]?.type !== "image");
    const isTitle = first?.type === "heading" && others.every((size) => size < largest - 0.1);
    return isTitle ? first.content![0]!.text! : "";
  }
}

const widthOf = ({ content = [] }: DocumentNode) =>
  (content[0]?.content ?? []).reduce((width, { attrs }) => width + Number(attrs?.colspan ?? 1), 0);

// ---- Lines

export function joined(text: string, line: string): string {
  if (!text) return line;
  if (/\p{Ll}-$/u.test(text) && /^\p{Ll}/u.test(line)) return text.slice(0, -1) + line;
  // Chinese and Japanese have no blanks between words
  const isDense = /[\u3000-\u9fff\uff00-\uffef]$/.test(text) && /^[\u3000-\u9fff\uff00-\uffef]/.test(line);
  return text + (isDense ? "" : " ") + line;
}

/** Roughly what most of these numbers are. */
export function usualOf(numbers: readonly number[]): number {
  const counts = new Map<number, number>();
  for (const number of numbers.filter((one) => one > 0)) {
    const rounded = Math.round(number * 2) / 2;
    counts.set(rounded, (counts.get(rounded) ?? 0) + 1);
  }
  return [...counts].toSorted(([, one], [, other]) => other - one)[0]?.[0] ?? 1;
}
