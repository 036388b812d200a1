/** Words where they are parted by blanks, characters in Chinese and Japanese. */
export function countDocumentWords(text: string): number {
  const characters = text.match(/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu)?.length ?? 0;
  const words = text
    .replace(/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu, " ")
    .match(/[\p{L}\p{N}][\p{L}\p{N}\p{M}'’_-]*/gu);
  return characters + (words?.length ?? 0);
}
