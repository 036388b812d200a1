/** A piece of Markdown that can be drawn by itself. */
export interface MarkdownPart {
  text: string;
  /** Code in a fence of its own, which needs no parser: it may be long, and still be coming in. */
  code?: { language: string; text: string };
  /** The text is a note; "[^this]" leads to it. */
  note?: string;
}

/**
 * Cuts a text where Markdown itself begins anew. While an answer comes in only its last part changes, so that what
 * stands before isn't parsed and drawn again with every word; and nothing moves when the answer is complete.
 */
export const splitMarkdown = (text: string): MarkdownPart[] => createSplitter()(text);

/** Splits a growing text likewise, in time for its end alone. */
export function createSplitter(): (text: string) => MarkdownPart[] {
  let known = "";
  let cuts: readonly Cut[] = [];
  return (text) => {
    // the last line may still turn out to belong to the part above it
    const kept = text.startsWith(known) ? cuts.slice(0, -2) : [];
    const start = kept.length > 0 ? (cuts[kept.length]?.start ?? 0) : 0;
    const added = cut(text.slice(start)).map((one) => ({ ...one, start: one.start + start }));
    cuts = [...kept, ...added];
    known = text;
    const links = cuts.flatMap((one) => one.links ?? []).join("\n");
    return cuts.map((one) => withLinks(one, links));
  };
}

interface Cut {
  part: MarkdownPart;
  /** Where the piece begins in the text. */
  start: number;
  /** Addresses that the part gives to links anywhere in the text. */
  links?: readonly string[];
  /** The part with all such addresses, so that it stays the same object. */
  linked?: { links: string; part: MarkdownPart };
}

const LINK_ADDRESS = /^ {0,3}\[(?!\^)[^\]]+\]:[ \t]*\S+.*$/gm;

function withLinks(one: Cut, links: string): MarkdownPart {
  const { part } = one;
  if (!links || part.code || !part.text.includes("[")) return part;
  if (one.linked?.links !== links)
    one.linked = { links, part: { ...part, text: `${part.text}\n\n${links}` } };
  return one.linked.part;
}

const FENCE = /^ {0,3}(`{3,}|~{3,})([^`]*)$/;
const NOTE = /^ {0,3}\[\^([^\]\s]+)\]:[ \t]*/;
const LIST_ITEM = /^ {0,3}([-*+]|\d{1,9}[.)])(\s|$)/;

/** Begins a formula that goes on below, also over blank lines. "\[x] done" doesn't. */
const OPEN_FORMULA = /^ {0,3}(?:(\$\$)\s*$|\\\[(?!.?\]|.*\\\])(?=\s*$|.*[\\^_={]))/;

function cut(text: string): Cut[] {
  const cuts: Cut[] = [];
  let lines: string[] = [];
  let start = 0;
  let fence: { marker: string; language: string; isOwnPart: boolean; code: string[] } | undefined;
  let isAfterBlank = false;
  let isList = false;
  /** What ends the formula that is open. */
  let formulaEnd: string | undefined;

  const end = (code?: MarkdownPart["code"]) => {
    const own = lines.join("\n");
    const [, note] = NOTE.exec(own) ?? [];
    const links = code ? null : own.match(LINK_ADDRESS);
    const part = note ? { text: textOfNote(own), note } : { text: own, ...(code && { code }) };
    if (code || own.trim()) cuts.push({ part, start, ...(links && { links }) });
    start += lines.length > 0 ? own.length + 1 : 0;
    lines = [];
    isList = false;
  };
  const endCode = () => {
    const { language, code } = fence!;
    fence = undefined;
    end({ language, text: code.join("\n") });
  };

  for (const line of text.split("\n")) {
    if (fence) {
      lines.push(line);
      if (!closes(line, fence.marker)) fence.code.push(line);
      else if (fence.isOwnPart) endCode();
      else fence = undefined;
      isAfterBlank = false;
      continue;
    }
    const [, marker, info = ""] = FENCE.exec(line) ?? [];
    if (formulaEnd && !marker) {
      lines.push(line);
      if (line.includes(formulaEnd)) formulaEnd = undefined;
      isAfterBlank = false;
      continue;
    }
    const isItem = LIST_ITEM.test(line);
    // an indented line after a blank one still belongs to the item above it
    const isInList = isList && (isItem || /^\s/.test(line));
    if (marker) {
      if (!isInList) end();
      const language = info.trim().split(/\s+/)[0] ?? "";
      fence = { marker, language, isOwnPart: !isInList && !line.startsWith(" "), code: [] };
    } else if (NOTE.test(line) || (isAfterBlank && line.trim() && !/^\s/.test(line) && !isInList)) end();
    if (isItem) isList = true;
    lines.push(line);
    const [opensFormula, dollars = "\\]"] = OPEN_FORMULA.exec(line) ?? [];
    formulaEnd = opensFormula && dollars;
    isAfterBlank = !line.trim();
  }
  if (fence?.isOwnPart) endCode();
  else end();
  return cuts;
}

/** The text of a footnote without its name, and without the indentation that its further lines have. */
const textOfNote = (written: string) => written.replace(NOTE, "").replace(/^(?: {4}|\t)/gm, "");

const closes = (line: string, marker: string) => {
  const run = line.trim();
  return run.length >= marker.length && run === marker[0]!.repeat(run.length) && !line.startsWith("    ");
};
