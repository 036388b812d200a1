/**
 * Makes seen what a text could hide: characters without a look of their own, and those that turn the order of others
 * around. Nobody shall approve a command that reads differently from how it runs.
 */
export const withoutDisguise = (text: string): string =>
  text.replace(HIDDEN, (character) => `\\u{${character.codePointAt(0)!.toString(16)}}`);

const HIDDEN =
  /(?![\n\t\u200d]|\r\n)[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\u115f\u1160\u2800\u3164\uffa0]|(?<!\p{sc=Han})[\u{e0100}-\u{e01ef}]/gu;

/** What stands between two words and could push the second one out of sight. */
export type Gap = { lines: number } | { blanks: number };

/** The text as it reads, without room in which nothing stands. */
export function withoutGaps(text: string): (string | Gap)[] {
  return text.split(GAP).map((part, index) => {
    if (index % 2 === 0) return withoutDisguise(part);
    const lines = part.split("\n").length - 2;
    return lines > 0 ? { lines } : { blanks: part.length };
  });
}

/** Gaps in a text: some empty lines part a script, and some blanks indent it. */
const GAP = /(\n(?:[\p{Zs}\t\u2800]*\r?\n){3,}|[\p{Zs}\t\u2800]{40,})/u;
