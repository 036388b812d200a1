import { CODE_OR_LINK } from "../model/mentions.ts";

/**
 * Whether nothing in a text means anything in Markdown, as in most of what people write to each other: it needn't be
 * parsed.
 */
export const isPlain = (text: string): boolean =>
  !/[*_`#>|[\]~<&\\$]|^\s*(?:[-+=]|\d+[.)])|^(?: {4}|\t)|\n\s*\n|:\/\/|www\.|\S@\S|^\s|\s$/m.test(text);

/**
 * People mean most signs as such: in "<b>", "C:\\_temp", "5*3*2" or "&lt;" Markdown would swallow some of them, make a
 * heading of what stands above a line, and number "2. yes, 4. no" anew. What they mark on purpose stays marked.
 */
export function asWritten(text: string): string {
  const numbers = [...text.matchAll(NUMBERED)].map(([, number]) => Number(number));
  const isCounted = numbers.every((number, place) => place === 0 || number === numbers[place - 1]! + 1);
  const isList = isCounted || new Set(numbers).size === 1;
  return text.replaceAll(SIGNS, (found, sign?: string, point?: string) => {
    if (sign) return sign.replaceAll(/[!-/:-@[-`{-~]/g, "\\$&");
    return point && !isList ? `\\${point}` : found;
  });
}

const NUMBERED = /^ {0,3}(\d{1,9})[.)](?=\s)/gm;

const SIGNS = new RegExp(
  [
    CODE_OR_LINK,
    "(\\\\[!-/:-@[-`{-~]",
    "<(?=[a-z/!?])(?!https?:|mailto:)",
    "(?<=[0-9a-z])\\*(?=[0-9a-z])",
    "&(?=#?\\w+;)",
    // else it would be an address for later, which shows nowhere
    "(?<=^|\\n) {0,3}\\[(?=[^\\]\\n]+\\]:)",
    "(?<=\\S[ \\t]*\\n) {0,3}[-=](?=[-=]*[ \\t]*(?:\\n|$)))",
    "(?<=(?:^|\\n) {0,3}\\d{1,9})([.)])(?=\\s)",
  ].join("|"),
  "gi",
);
