/** A piece of Markdown that can be drawn by itself. */
export interface MarkdownPart {
  text: string;
  /** Code in a fence of its own, which needs no parser: it may be long, and still be coming in. */
  code?: { language: string; text: string };
}

/**
 * Cuts a text where Markdown itself begins anew. While an answer comes in only its last part changes, so that what
 * stands before isn't parsed and drawn again with every word; and nothing moves when the answer is complete.
 */
export function splitMarkdown(text: string): MarkdownPart[] {
  if (FOOTNOTE.test(text)) return [{ text }];
  const parts = cut(text).map(({ part }) => part);
  const definitions = text.match(DEFINITION)?.join("\n");
  if (!definitions) return parts;
  return parts.map((part) =>
    !part.code && part.text.includes("[") ? { text: `${part.text}\n\n${definitions}` } : part,
  );
}

/** What these lines define is meant for the whole text: notes, and addresses for links. */
const FOOTNOTE = /^ {0,3}\[\^[^\]]+\]:/m;
const DEFINITION = /^ {0,3}\[(?!\^)[^\]]+\]:[ \t]*\S+.*$/gm;
const EITHER = /^ {0,3}\[[^\]]+\]:/m;

/** The same for a text that grows, in time for its end alone. */
export function createSplitter(): (text: string) => MarkdownPart[] {
  let known = "";
  let cuts: readonly Cut[] = [];
  return (text) => {
    // the last line may still turn out to belong to the part above it
    const kept = text.startsWith(known) ? cuts.slice(0, -2) : [];
    const start = cuts[kept.length]?.start ?? 0;
    const end = kept.length > 0 ? text.slice(start) : text;
    if (EITHER.test(end)) {
      [known, cuts] = ["", []];
      return splitMarkdown(text);
    }
    cuts = [
      ...kept,
      ...cut(end).map((one) => ({ ...one, start: one.start + (kept.length > 0 ? start : 0) })),
    ];
    known = text;
    return cuts.map(({ part }) => part);
  };
}

interface Cut {
  part: MarkdownPart;
  /** Where it begins in the text. */
  start: number;
}

const FENCE = /^ {0,3}(`{3,}|~{3,})([^`]*)$/;
const LIST_ITEM = /^ {0,3}([-*+]|\d{1,9}[.)])(\s|$)/;

function cut(text: string): Cut[] {
  const cuts: Cut[] = [];
  let lines: string[] = [];
  let start = 0;
  let fence: { marker: string; language: string; isOwnPart: boolean; code: string[] } | undefined;
  let isAfterBlank = false;
  let isList = false;

  const end = (code?: MarkdownPart["code"]) => {
    const own = lines.join("\n");
    if (code || own.trim()) cuts.push({ part: { text: own, ...(code && { code }) }, start });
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
    const isItem = LIST_ITEM.test(line);
    // an indented line after a blank one still belongs to the item above it
    const isInList = isList && (isItem || /^\s/.test(line));
    if (marker) {
      if (!isInList) end();
      const language = info.trim().split(/\s+/)[0] ?? "";
      fence = { marker, language, isOwnPart: !isInList && !line.startsWith(" "), code: [] };
    } else if (isAfterBlank && line.trim() && !/^\s/.test(line) && !isInList) end();
    if (isItem) isList = true;
    lines.push(line);
    isAfterBlank = !line.trim();
  }
  if (fence?.isOwnPart) endCode();
  else end();
  return cuts;
}

const closes = (line: string, marker: string) => {
  const run = line.trim();
  return run.length >= marker.length && run === marker[0]!.repeat(run.length) && !line.startsWith("    ");
};
