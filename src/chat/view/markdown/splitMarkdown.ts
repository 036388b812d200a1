/** A piece of Markdown that can be drawn by itself. */
export interface MarkdownPart {
  text: string;
  /** Code in a fence of its own, which needs no parser: it may be long, and still be coming in. */
  code?: { language: string; text: string };
}

const FENCE = /^ {0,3}(`{3,}|~{3,})([^`]*)$/;
const LIST_ITEM = /^ {0,3}([-*+]|\d{1,9}[.)])(\s|$)/;
/** What it defines is meant for the whole text. */
const FOOTNOTE = /^ {0,3}\[\^[^\]]+\]:/m;
const DEFINITION = /^ {0,3}\[(?!\^)[^\]]+\]:[ \t]*\S+.*$/gm;

/**
 * Cuts a text where Markdown itself begins anew. While an answer comes in only its last part changes, so that what
 * stands before isn't parsed and drawn again with every word; and nothing moves when the answer is complete.
 */
export function splitMarkdown(text: string): MarkdownPart[] {
  if (FOOTNOTE.test(text)) return [{ text }];
  const parts: MarkdownPart[] = [];
  let lines: string[] = [];
  let fence: { marker: string; language: string; isOwnPart: boolean; code: string[] } | undefined;
  let isAfterBlank = false;
  let isList = false;

  const cut = () => {
    if (lines.some((line) => line.trim())) parts.push({ text: lines.join("\n") });
    lines = [];
    isList = false;
  };

  const endCode = () => {
    const { language, code } = fence!;
    parts.push({ text: lines.join("\n"), code: { language, text: code.join("\n") } });
    lines = [];
    fence = undefined;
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
      if (!isInList) cut();
      const language = info.trim().split(/\s+/)[0] ?? "";
      fence = { marker, language, isOwnPart: !isInList && !line.startsWith(" "), code: [] };
    } else if (isAfterBlank && line.trim() && !/^\s/.test(line) && !isInList) cut();
    if (isItem) isList = true;
    lines.push(line);
    isAfterBlank = !line.trim();
  }
  if (fence?.isOwnPart) endCode();
  else cut();
  return withDefinitions(parts, text);
}

/** Addresses that the text names once, for links all over it. */
function withDefinitions(parts: MarkdownPart[], text: string): MarkdownPart[] {
  const definitions = text.match(DEFINITION);
  if (!definitions) return parts;
  const all = definitions.join("\n");
  return parts.map((part) =>
    !part.code && part.text.includes("[") ? { text: `${part.text}\n\n${all}` } : part,
  );
}

const closes = (line: string, marker: string) => {
  const run = line.trim();
  return run.length >= marker.length && run === marker[0]!.repeat(run.length) && !line.startsWith("    ");
};
