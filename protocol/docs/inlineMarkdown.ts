/*
 * Turns the words of one Markdown block, with the HTML among them, into a flat list of document
 * nodes with marks. The reader walks through the text once, from one special sign to the next, and
 * appends pieces; marks are noted apart from them, as ranges of piece indexes. Signs, brackets and
 * tags that may still find their partner wait in lists of their own and stand as plain words until
 * then. Since all these lists point into the pieces by index, a sign that has been used is
 * emptied, not removed. At the end the remaining signs are paired, and one pass puts the marks on
 * the pieces.
 */
import { decodeNamedCharacterReference } from "decode-named-character-reference";
import { isColor, isImageSource, isLinkTarget } from "./addresses.ts";
import { parseHtmlOpenTag } from "./htmlTags.ts";
import { trimBlanks } from "./markdownLines.ts";
import { webAddressAt } from "../webAddress.ts";
import { ASSET_PREFIX, type DocumentMark, type DocumentNode, MARKS } from "./nodes.ts";
import { shifted } from "./shifted.ts";

/** Addresses that a text names once and uses by their names. */
export type Definitions = ReadonlyMap<string, string>;

/** The same, but nothing for what shows nothing, such as a comment. */
export const readWords = (text: string, definitions: Definitions = new Map()): DocumentNode[] =>
  new InlineReader(text, definitions).read();

/** A run of "*", "_" or "~" that may begin or end a mark. */
interface Delimiter {
  /**
   * An index into the pieces, not into the text.
   */
  place: number;
  /**
   * Signs not used up yet; pairing lowers it, so "***" can serve two marks.
   */
  count: number;
  canOpen: boolean;
  canClose: boolean;
}

interface Bracket {
  place: number;
  isImage: boolean;
  /**
   * How many delimiters were waiting when the bracket opened: those after them stand inside it.
   */
  delimiters: number;
  /** Where the bracket's text begins. */
  from: number;
}

interface Tag {
  name: string;
  place: number;
  /**
   * Worked out when the tag opens, because the closing tag has no attributes.
   */
  marks: DocumentMark[];
}

/** Marks stand on all pieces from `from` up to `to`. */
interface Range {
  mark: DocumentMark;
  from: number;
  to: number;
}

/** Each part takes what it can at once: pictures may stand in their address, with millions of signs. */
const TARGET = new RegExp(
  [
    String.raw`\]\(\s*`,
    String.raw`(<[^<>\\\n]*(?:\\.[^<>\\\n]*)*>|[^\s\\()]*(?:(?:\\.|\([^\s\\()]*(?:\\.[^\s\\()]*)*\))[^\s\\()]*)*)`,
    String.raw`(?:\s+("[^"\\]*(?:\\.[^"\\]*)*"|'[^'\\]*(?:\\.[^'\\]*)*'))?`,
    String.raw`(?:\s+=(\d*)x(\d*))?\s*\)`,
  ].join(""),
  "y",
);

const SPECIAL = /[\\`*_~[\]!$<&\n]|https?:\/\//g;

class InlineReader {
  private readonly text: string;
  private readonly definitions: Definitions;
  private place = 0;
  private pieces: DocumentNode[] = [];
  private ranges: Range[] = [];
  private delimiters: Delimiter[] = [];
  private brackets: Bracket[] = [];
  private tags: Tag[] = [];
  /** Lengths of code signs that have no partner any more. */
  private readonly unclosedCode = new Set<number>();
  /**
   * Once no "-->" was found, there is none further on either, so later "<!--" skip the search.
   */
  private isCommentOpen = false;

  constructor(text: string, definitions: Definitions) {
    this.text = text;
    this.definitions = definitions;
  }

  read(): DocumentNode[] {
    while (this.place < this.text.length) {
      SPECIAL.lastIndex = this.place;
      const special = SPECIAL.exec(this.text);
      const words = this.text.slice(this.place, special?.index);
      // Blanks before a line end are dropped from the words. The text itself keeps them, and
      // readLineEnd looks there for the two blanks of a break.
      this.addText(special?.[0] === "\n" ? trimBlanks(words, { start: false }) : words);
      if (!special) break;
      this.place = special.index;
      if (!this.readSpecial(special[0])) {
        this.addText(special[0]);
        this.place += special[0].length;
      }
    }
    // Pairs what is left outside of links; signs within a link were paired when it closed.
    this.pairDelimiters(0);
    return this.finish();
  }

  /** Reads what a sign begins; false when it only stands for itself. */
  private readSpecial(sign: string): boolean {
    switch (sign) {
      case "\\":
        return this.readEscape();
      case "`":
        return this.readCode();
      case "*":
      case "_":
      case "~":
        return this.readDelimiter(sign);
      case "!":
        return this.text[this.place + 1] === "[" && this.openBracket(true);
      case "[":
        return this.openBracket(false);
      case "]":
        return this.closeBracket();
      case "$":
        return this.readFormula();
      case "<":
        return this.readAutolink() || this.readTag();
      case "&":
        return this.readEntity();
      case "\n":
        return this.readLineEnd();
      default:
        return this.readAddress();
    }
  }

  private readEscape(): boolean {
    // A backslash counts before ASCII punctuation or a line end. In "\d" it stands for itself, and
    // both signs stay.
    const [whole, sign = ""] = this.match(/\\([!-/:-@[-`{-~]|\n[ \t]*)/y);
    if (!whole) return false;
    if (sign.startsWith("\n")) this.pieces.push({ type: "hardBreak" });
    else this.addText(sign);
    return this.skip(whole);
  }

  private readCode(): boolean {
    const [signs = ""] = this.match(/`+/y);
    const from = this.place + signs.length;
    // The closing run must have exactly as many signs: in "``a`b``" the single one belongs to the
    // code.
    const closing = new RegExp(`(?<!\`)${signs}(?!\`)`, "g");
    closing.lastIndex = from;
    // A length that found no partner once can't find one later in the text. Without this note,
    // many open signs would each search to the end.
    const end = this.unclosedCode.has(signs.length) ? null : closing.exec(this.text);
    if (!end) {
      this.unclosedCode.add(signs.length);
      this.addText(signs);
      return this.skip(signs);
    }
    const inner = this.text.slice(from, end.index).replace(/\n/g, " ");
    // room between the signs and those of the code itself
    const isApart = inner.startsWith(" ") && inner.endsWith(" ") && inner.trim() !== "";
    // One blank goes from each side, so "`` ` ``" becomes the code "`". Code of nothing but blanks
    // keeps them.
    const code = isApart ? inner.slice(1, -1) : inner;
    this.addMarked({ type: "text", text: code }, { type: "code" });
    this.place = end.index + signs.length;
    return true;
  }

  private readDelimiter(sign: string): boolean {
    const [signs = ""] = this.match(new RegExp(`\\${sign}+`, "y"));
    // The beginning and the end of the text count as blanks.
    const previous = this.text[this.place - 1] ?? " ";
    const next = this.text[this.place + signs.length] ?? " ";
    // Chinese has no blanks between its words: what touches a sign on its inner side is enough
    const canOpen = !/\s/.test(next) && !(sign === "_" && WORD.test(previous));
    const canClose = !/\s/.test(previous) && !(sign === "_" && WORD.test(next));
    const count = signs.length;
    // A single "~" never strikes anything out. It still gets a piece below, like any other sign.
    if ((canOpen || canClose) && (sign !== "~" || count > 1))
      this.delimiters.push({ place: this.pieces.length, count, canOpen, canClose });
    this.pieces.push({ type: "text", text: signs });
    return this.skip(signs);
  }

  private openBracket(isImage: boolean): boolean {
    const signs = isImage ? "![" : "[";
    const from = this.place + signs.length;
    this.brackets.push({ place: this.pieces.length, isImage, delimiters: this.delimiters.length, from });
    this.pieces.push({ type: "text", text: signs });
    return this.skip(signs);
  }

  private closeBracket(): boolean {
    // The bracket is gone even if no address follows: "[b]" then remains as words.
    const bracket = this.brackets.pop();
    const target = bracket && this.readTarget(this.text.slice(bracket.from, this.place));
    if (!target) return false;
    this.place = target.end;
    const first = bracket.place + 1;
    if (bracket.isImage) {
      // A formula or picture inside gives its own words, so the description stays plain text.
      const alt = this.pieces.slice(first).map(wordsOf).join("");
      // Delimiters, ranges and tags inside the picture would point at pieces that are cut off
      // next, or at others that take their places later.
      this.forget(bracket);
      this.pieces.length = bracket.place;
      this.addImage({
        src: target.address,
        alt,
        title: target.title,
        width: target.width,
        height: target.height,
      });
      return true;
    }
    // Signs inside the link are paired among themselves first, so no mark begins inside it and
    // ends outside.
    this.pairDelimiters(bracket.delimiters);
    // Emptied, not removed: the ranges and lists count on the places of the later pieces.
    this.pieces[bracket.place]!.text = "";
    // a link holds no other
    const inner = this.ranges.findLastIndex(({ from }) => from <= bracket.place) + 1;
    // An address within the label keeps its words but loses its own link to the outer one.
    this.ranges.push(...this.ranges.splice(inner).filter(({ mark }) => mark.type !== "link"));
    this.addRange({ type: "link", attrs: { href: target.address } }, first);
    // An open "[" to the left can't become a link any more, as it would hold this one. An open
    // "![" may, since a picture only takes the words.
    this.brackets = this.brackets.filter(({ isImage }) => isImage);
    return true;
  }

  /** What stands behind the brackets: an address, or the name of one. */
  private readTarget(label: string) {
    // A size may be half given: "=200x" yields width 200 and height null, because an empty or
    // missing number ends up as null.
    const [whole, address = "", title = "", width, height] = this.match(TARGET);
    if (whole)
      return {
        end: this.place + whole.length,
        address: unescape(address.replace(/^<(.*)>$/s, "$1")),
        title: unescape(title.slice(1, -1)) || null,
        width: Number(width) || null,
        height: Number(height) || null,
      };
    if (this.definitions.size === 0) return null;
    // "[a][shop]" looks up "shop". For "[shop][]" and "[shop]" the label itself is the name, and
    // in the last case only the "]" is passed over.
    const [named = "]", name = ""] = this.match(/\]\[([^\]\n]*)\]/y);
    const known = this.definitions.get(nameOfDefinition(name || label));
    return known === undefined
      ? null
      : { end: this.place + named.length, address: known, title: null, width: null, height: null };
  }

  private addImage({ src, ...attributes }: Record<string, string | number | null>): void {
    const source = String(src ?? "");
    // Empty words, 0 and the NaN of a width that can't be read all become null.
    const given = Object.entries(attributes).map(([name, value]) => [name, value || null]);
    if (source.startsWith(ASSET_PREFIX))
      this.pieces.push({
        type: "image",
        attrs: { src: "", fileId: source.slice(ASSET_PREFIX.length), ...Object.fromEntries(given) },
      });
    else if (isImageSource(source))
      this.pieces.push({ type: "image", attrs: { src: source, ...Object.fromEntries(given) } });
    else if (attributes.alt) this.addText(String(attributes.alt));
  }

  /** "$5 and $6" are prices: a formula touches its signs. A "\\$" in it is written as "\\\\$". */
  private readFormula(): boolean {
    // The closing signs must be as many as the opening ones, and neither may have a blank on its
    // inner side. Backticks and line ends can't stand in a formula.
    const [whole, , inner = ""] = this.match(/(\${1,2})(?!\s)((?:\\\\\$|\\.|[^\\$`\n])+)(?<!\s)\1/y);
    if (!whole) return false;
    // In "$7-$8" the inner part is "7-", a number with something behind it, and a digit follows
    // the second sign: two prices.
    const isPrice = /^\d+\D/.test(inner) && /\d/.test(this.text[this.place + whole.length] ?? "");
    if (isPrice) return false;
    // In the text "a\\$5" the pair "\$" becomes "$", which leaves "a\$5" as the formula.
    this.pieces.push({ type: "mathematics", attrs: { latex: inner.replace(/\\\$/g, "$"), display: false } });
    return this.skip(whole);
  }

  private readAutolink(): boolean {
    const [whole, address = ""] = this.match(/<((?:https?:\/\/|mailto:)[^\s<>]+)>/y);
    return Boolean(whole) && this.addLink(whole!, address);
  }

  private readAddress(): boolean {
    const address = webAddressAt(this.text, this.place);
    return address !== "" && this.addLink(address, unescape(address));
  }

  private addLink(written: string, address: string): boolean {
    // The link keeps "mailto:" in its address, but the reader sees the bare one.
    const text = address.replace(/^mailto:/, "");
    this.addMarked({ type: "text", text }, { type: "link", attrs: { href: address } });
    return this.skip(written);
  }

  private readEntity(): boolean {
    const [whole = ""] = this.match(new RegExp(ENTITY, "iy"));
    const sign = withoutEntities(whole);
    // Also true where nothing matched, since both are empty then: a lone "&" or an unknown name
    // stays as words.
    if (sign === whole) return false;
    this.addText(sign);
    return this.skip(whole);
  }

  /** Two blanks before it make it a break; else the text goes on, with a blank where the script has blanks. */
  private readLineEnd(): boolean {
    const [whole = ""] = this.match(/\n[ \t]*/y);
    const isBreak = this.text.slice(Math.max(0, this.place - 2), this.place) === "  ";
    // The blank is left out only if both neighbours belong to a script without blanks: "三\n四" is
    // joined, "two\n三" gets one.
    const sides = [this.text[this.place - 1], this.text[this.place + whole.length]];
    if (isBreak) this.pieces.push({ type: "hardBreak" });
    // behind a tag alone nothing has begun yet
    else if (
      this.pieces.some(({ text }) => text !== "") &&
      !sides.every((sign = "") => WITHOUT_BLANKS.test(sign))
    )
      this.addText(" ");
    return this.skip(whole);
  }

  // ---- HTML

  private readTag(): boolean {
    if (this.text.startsWith("<!--", this.place)) return this.skipComment();
    const [closing, closed = ""] = this.match(/<\/([a-z][a-z\d]*)\s*>/iy);
    if (closing) return this.closeTag(closed.toLowerCase()) && this.skip(closing);

    const tag = parseHtmlOpenTag(this.text, this.place);
    if (!tag) return false;
    const written = this.text.slice(this.place, tag.endPos);
    // Values are decoded before use, so "&amp;" in an address becomes "&" ahead of the check of
    // the link.
    for (const [name, value] of Object.entries(tag.attrs)) tag.attrs[name] = withoutEntities(value);
    if (tag.tagName === "br") this.pieces.push({ type: "hardBreak" });
    else if (tag.tagName === "img") {
      const { src = "", alt = "", title = "", width = "", height = "" } = tag.attrs;
      this.addImage({ src, alt, title, width: parseInt(width, 10), height: parseInt(height, 10) });
    } else if (PASSED_OVER.has(tag.tagName)) {
      // only its words count
    } else if (Object.hasOwn(MARKED, tag.tagName)) {
      // counts once it ends: "vector<b>" is a type
      const marks = MARKED[tag.tagName]?.(tag.attrs) ?? [];
      this.tags.push({ name: tag.tagName, place: this.pieces.length, marks });
      // The tag stands as written until its end is found; closeTag empties it then.
      this.pieces.push({ type: "text", text: written });
    } else return false;
    return this.skip(written);
  }

  private skipComment(): boolean {
    const end = this.isCommentOpen ? -1 : this.text.indexOf("-->", this.place);
    this.isCommentOpen = end < 0;
    if (end >= 0) this.place = end + "-->".length;
    return end >= 0;
  }

  private closeTag(name: string): boolean {
    // Takes the innermost open tag of this name. Those opened after it are dropped from the list
    // and stay as words: in "<b><u>a</b>" the "<u>" remains readable.
    const place = this.tags.findLastIndex((tag) => tag.name === name);
    if (place < 0) return PASSED_OVER.has(name);
    const [tag] = this.tags.splice(place) as [Tag];
    this.pieces[tag.place]!.text = "";
    if (name === "sub" || name === "sup")
      for (const piece of this.pieces.slice(tag.place + 1))
        if (piece.type === "text") piece.text = shifted(piece.text!, name);
    for (const mark of tag.marks) this.addRange(mark, tag.place + 1);
    return true;
  }

  // ---- Marks

  /** Finds the beginning to each end, from the last `bottom` runs of signs on. */
  private pairDelimiters(bottom: number): void {
    const open: Delimiter[] = [];
    // The runs leave the list here, so signs inside a link aren't paired a second time with those
    // around it.
    for (const closer of this.delimiters.splice(bottom)) {
      const sign = this.pieces[closer.place]!.text![0]!;
      // A run may close several marks. For "***a***" the first turn uses two signs on each side
      // for bold, the second the last one for italic.
      while (closer.canClose && closer.count > 0) {
        const place = this.findOpener(open, closer, sign);
        if (place < 0) break;
        const opener = open[place]!;
        const isDouble = opener.count > 1 && closer.count > 1;
        const used = isDouble ? 2 : 1;
        const type = sign === "~" ? "strike" : isDouble ? "bold" : "italic";
        this.ranges.push({ mark: { type }, from: opener.place + 1, to: closer.place });
        for (const run of [opener, closer]) {
          run.count -= used;
          this.pieces[run.place]!.text = sign.repeat(run.count);
        }
        // Openers after the one found are given up, or marks would cross each other.
        open.length = opener.count > 0 ? place + 1 : place;
      }
      // What is left of a closer may begin another mark, as may a run that closed nothing.
      if (closer.canOpen && closer.count > 0) open.push(closer);
    }
  }

  private findOpener(open: Delimiter[], closer: Delimiter, sign: string): number {
    // The limit keeps the work for each closer small, however many signs are open.
    for (let place = open.length - 1; place >= Math.max(0, open.length - LOOK_BACK); place--) {
      const opener = open[place]!;
      if (this.pieces[opener.place]!.text![0] !== sign) continue;
      if (sign === "~" && (opener.count < 2 || closer.count < 2)) continue;
      // in "*a**b*" the middle belongs to neither end
      const isEither = opener.canClose || closer.canOpen;
      const sum = opener.count + closer.count;
      // For "*a**b*" the middle run can do both; 1 and 2 make 3, so it doesn't close the first.
      // The last "*" skips it for the same reason and pairs with the first.
      if (!isEither || sum % 3 !== 0 || opener.count % 3 === 0) return place;
    }
    return -1;
  }

  private forget(bracket: Bracket): void {
    this.delimiters.length = Math.min(this.delimiters.length, bracket.delimiters);
    while ((this.ranges.at(-1)?.from ?? 0) > bracket.place) this.ranges.pop();
    while ((this.tags.at(-1)?.place ?? 0) > bracket.place) this.tags.pop();
  }

  private addMarked(node: DocumentNode, mark: DocumentMark): void {
    this.pieces.push(node);
    this.addRange(mark, this.pieces.length - 1);
  }

  private addRange(mark: DocumentMark, from: number): void {
    // A link to an address that isn't allowed loses its mark, while its words stay.
    const isAllowed = mark.type !== "link" || isLinkTarget(mark.attrs?.href);
    if (isAllowed) this.ranges.push({ mark, from, to: this.pieces.length });
    // what follows has a piece of its own
    this.pieces.push({ type: "text", text: "" });
  }

  /** Puts the marks on the pieces and joins words that are marked alike. */
  private finish(): DocumentNode[] {
    const starts = Map.groupBy(this.ranges, ({ from }) => from);
    const ends = Map.groupBy(this.ranges, ({ to }) => to);
    const active = new Set<Range>();
    const nodes: DocumentNode[] = [];
    for (const [place, piece] of this.pieces.entries()) {
      for (const range of ends.get(place) ?? []) active.delete(range);
      // An empty range, as from "<b></b>", must not start: its end was handled just before, so it
      // would mark all that follows.
      for (const range of starts.get(place) ?? []) if (range.to > place) active.add(range);
      // Emptied pieces are skipped only now, because ranges may begin or end at them.
      if (piece.type === "text" && !piece.text) continue;
      const marks = marksOf(active);
      const last = nodes.at(-1);
      if (piece.type === "text" && last?.type === "text" && isEqual(last.marks, marks))
        last.text! += piece.text!;
      else nodes.push(marks ? { ...piece, marks } : piece);
    }
    return nodes;
  }

  // ---- Text

  private addText(text: string): void {
    const last = this.pieces.at(-1);
    const isOwn = this.isTaken(this.pieces.length - 1);
    if (text && last?.type === "text" && !isOwn) last.text! += text;
    else if (text) this.pieces.push({ type: "text", text });
  }

  /** Signs that may still turn out to mean something keep a piece to themselves. */
  private isTaken(place: number): boolean {
    // Words are appended to the last piece alone, so the newest entry of each list is enough to
    // check.
    return [this.delimiters.at(-1), this.brackets.at(-1), this.tags.at(-1)].some(
      (one) => one?.place === place,
    );
  }

  private match(pattern: RegExp): (string | undefined)[] {
    // With sticky patterns this matches right here or not at all. The empty array lets callers
    // fall back on their defaults.
    pattern.lastIndex = this.place;
    return pattern.exec(this.text) ?? [];
  }

  private skip(written: string): true {
    this.place += written.length;
    return true;
  }
}

/** Marks in the order in which a document keeps them. */
function marksOf(ranges: Set<Range>): DocumentMark[] | undefined {
  if (ranges.size === 0) return undefined;
  // One mark for each type: if two links or colours overlap, the range added last to the set wins.
  const marks = new Map([...ranges].map(({ mark }) => [mark.type, mark]));
  return MARK_ORDER.flatMap((name) => marks.get(name) ?? []);
}

const MARK_ORDER = Object.keys(MARKS);
const isEqual = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/**
 * An empty list means that the tag disappears and its words stay without a mark.
 */
const MARKED: Record<string, (attributes: Record<string, string>) => DocumentMark[]> = {
  p: () => [],
  q: () => [],
  sub: () => [],
  sup: () => [],
  ...Object.fromEntries(
    Object.entries({
      bold: ["b", "strong"],
      italic: ["i", "em", "cite", "var"],
      underline: ["u", "ins"],
      strike: ["s", "del", "strike"],
      code: ["code", "kbd", "samp", "tt"],
    }).flatMap(([type, names]) => names.map((name) => [name, () => [{ type }]])),
  ),
  a: ({ href }) => [{ type: "link", attrs: { href } }],
  // A highlight without a usable colour remains, with null for it; a text colour that isn't one
  // gives no mark at all.
  mark: ({ "data-color": color = "" }) => [
    { type: "highlight", attrs: { color: isColor(color) ? color : null } },
  ],
  // The name must begin a declaration, so "background-color" isn't taken for the text's colour.
  span: ({ style = "" }) => colored(/(?:^|;)\s*color:\s*([^;]+)/i.exec(style)?.[1]),
  font: ({ color }) => colored(color),
};

const colored = (color?: string): DocumentMark[] =>
  isColor(color) ? [{ type: "textStyle", attrs: { color: color.trim() } }] : [];

const PASSED_OVER = new Set(
  "abbr center details div figcaption figure picture section small source summary".split(" "),
);

const WORD = /[\p{L}\p{N}]/u;
/**
 * Hangul syllables lie outside these ranges, so lines of Korean are joined with a blank.
 */
const WITHOUT_BLANKS = /[\u2e80-\u9fff\uf900-\ufaff\uff00-\uffef]/;
const LOOK_BACK = 100;

const wordsOf = (node: DocumentNode) => node.text ?? String(node.attrs?.latex ?? node.attrs?.alt ?? "");
const unescape = (text: string) => text.replace(/\\([!-/:-@[-`{-~])/g, "$1");

const ENTITY = /&(?:#(\d{1,7}|x[\da-f]{1,6})|([a-z][a-z\d]{1,31}));/gi;

/** A text with characters in place of their HTML names; unknown names stay as they are. */
const withoutEntities = (text: string) =>
  text.replace(ENTITY, (whole, code?: string, name = "") => {
    // "&#x41;" gives "x41", then 0x41, which is 65 and so "A".
    const sign = code ? signOf(Number(code.replace(/^x/i, "0x"))) : decodeNamedCharacterReference(name);
    return sign || whole;
  });

const signOf = (code: number) =>
  code > 0 && code <= 0x10ffff ? String.fromCodePoint(code).toWellFormed() : "";

/** The longest name of a link's address; longer ones are none. */
const MAX_NAME = 1000;

/**
 * Upper case and the width of gaps don't matter: "[Shop]" finds "[shop]: …". A name that is too
 * long counts as empty.
 */
export const nameOfDefinition = (name: string) =>
  name.length > MAX_NAME ? "" : name.trim().replace(/\s+/g, " ").toLowerCase();
