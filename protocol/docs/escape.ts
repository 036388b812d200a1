/**
 * Puts a backslash before the signs that Markdown would read, and before no others: people and agents read these texts
 * as well. What `inlineMarkdown.ts` reads there, has to be escaped here.
 */

export interface Surroundings {
  /** The signs beside the text; "" at the ends of its line, "*" for those of a mark. */
  before: string;
  after: string;
  isInLink?: boolean;
  /** A lone "$" could pair with one of a formula or an address in the same block. */
  isAmongOthers?: boolean;
}

export function escapeText(text: string, { before, after, isInLink, isAmongOthers }: Surroundings): string {
  return text.replace(/[\\`*_~[\]!$<&]/g, (sign, place: number) => {
    const previous = text[place - 1] ?? before;
    const next = text[place + 1] ?? after;
    const isRead = {
      "\\": () => next === "" || PUNCTUATION.test(next),
      "`": () => true,
      "*": () => !(isBlank(previous) && isBlank(next)),
      _: () => !(isBlank(previous) && isBlank(next)) && !(WORD.test(previous) && WORD.test(next)),
      "~": () => /[~*]/.test(previous + next),
      "[": () => isInLink,
      "]": () => isInLink || next === "(",
      // of a picture, whose brackets come from what follows
      "!": () => place === text.length - 1 && after === "[",
      // "$5 and $6" are prices
      $: () => isAmongOthers || !isBlank(previous) || !/\d/.test(next),
      "<": () => startsAt(/<(\/?[a-z]|!--)/iy, text, place),
      "&": () => startsAt(/&(#\d+|#x[\da-f]+|[a-z][a-z\d]*);/iy, text, place),
    }[sign];
    return isRead?.() ? `\\${sign}` : sign;
  });
}

/** The same for signs that only count at the start of a line. */
export function escapeLineStarts(lines: string): string {
  return (
    lines
      .replace(
        /^(?=#{1,6}(\s|$)|>|[-+*](\s|$)|:::|\||[-=:_][-=|:_ \t]*$|\[[ xX]\](\s|$)|\[[^[\]\\`\n]+\]:)/gm,
        "\\",
      )
      .replace(/^(\d{1,9})(?=[.)](\s|$))/gm, "$1\\")
      // a second break in a row: a blank line would end the paragraph
      .replace(/^ {2}$/gm, "&#32;  ")
      .replace(/^[ \t]/gm, (blank) => `&#${blank.charCodeAt(0)};`)
  );
}

export const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (sign) => ENTITIES[sign]!);

/** Escapes a text in HTML that is read as Markdown again. */
export function escapeHtmlAndMarkdown(text: string): string {
  const escaped = escapeText(text, { before: "*", after: "*", isInLink: true, isAmongOthers: true });
  return escaped.replace(/\\([!-/:-@[-`{-~])|[&<>"]/g, (sign, hidden?: string) =>
    hidden ? (ENTITIES[hidden] ?? `&#${hidden.charCodeAt(0)};`) : ENTITIES[sign]!,
  );
}

const ENTITIES: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };

const PUNCTUATION = /^[!-/:-@[-`{-~]/;
const WORD = /^[\p{L}\p{N}]/u;
const isBlank = (sign: string) => /^\s?$/.test(sign);

function startsAt(pattern: RegExp, text: string, place: number): boolean {
  pattern.lastIndex = place;
  return pattern.test(text);
}
