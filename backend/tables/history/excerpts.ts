const LONGEST = 1000;
const BEFORE_DIFFERENCE = 40;

/** Cuts long texts down to the piece in which they differ: a list of changes needn't carry a book each time. */
export function excerpts(before: unknown, after: unknown): { before?: unknown; after?: unknown } {
  const texts = [before, after].map((value) => (typeof value === "string" ? value : ""));
  const isLong = texts.some((text) => text.length > LONGEST);
  const from = isLong ? Math.max(0, firstDifference(texts[0]!, texts[1]!) - BEFORE_DIFFERENCE) : 0;
  const told = (value: unknown) => {
    if (!isLong || typeof value !== "string") return value;
    const piece = value.slice(from, from + LONGEST).toWellFormed();
    return `${from > 0 ? "…" : ""}${piece}${from + LONGEST < value.length ? "…" : ""}`;
  };
  return {
    ...(before !== null && before !== undefined && { before: told(before) }),
    ...(after !== null && after !== undefined && { after: told(after) }),
  };
}

function firstDifference(one: string, other: string): number {
  let at = 0;
  while (at < one.length && at < other.length && one[at] === other[at]) at++;
  return at;
}
