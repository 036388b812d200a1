/**
 * Makes seen what a text could hide: characters without a look of their own, and those that turn the order of others
 * around. Nobody shall approve a command that reads differently from how it runs.
 */
export const withoutDisguise = (text: string): string =>
  text.replace(HIDDEN, (character) => `\\u{${character.codePointAt(0)!.toString(16)}}`);

const HIDDEN = /(?![\n\t\u200d]|\r\n)[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\u115f\u1160\u3164\uffa0]/gu;
