const MOST = 50;

/** Names in the last messages, which nobody could guess from their sound: files, products, what stands as code. */
export function namesIn(texts: readonly string[]): string[] {
  const found = texts.flatMap((text) => [
    ...Array.from(text.matchAll(/`([^`\n]{2,40})`/g), ([, code]) => code!),
    // not at the begin of a sentence, where every word has a capital
    ...(text.match(/(?<=[^.!?\s]\s)\p{Lu}[\p{L}\d-]{2,30}/gu) ?? []),
    ...(text.match(/\b[\w-]{2,30}\.[a-z]{2,4}\b/g) ?? []),
  ]);
  return [...new Set(found)].slice(-MOST);
}
