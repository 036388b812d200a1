/** The parts of a long text, rather between paragraphs or lines than within one. */
export function partsOf(text: string, longest: number): string[] {
  const parts = new Array<string>();
  let rest = text.trim();
  while (rest.length > longest) {
    const breaks = [
      rest.lastIndexOf("\n\n", longest),
      rest.lastIndexOf("\n", longest),
      rest.lastIndexOf(" ", longest),
    ];
    const end = breaks.find((at) => at > longest / 2) ?? longest;
    const isWithinPair = /[\uD800-\uDBFF]/.test(rest[end - 1]!);
    parts.push(rest.slice(0, isWithinPair ? end - 1 : end).trimEnd());
    rest = rest.slice(isWithinPair ? end - 1 : end).trimStart();
  }
  return rest ? [...parts, rest] : parts;
}
