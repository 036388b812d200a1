import { diffArrays } from "diff";

/** Texts that have less in common are different ones, and finding that out would hold up everything else. */
const MAX_CHANGED_LINES = 4_000;

/** Lines, and what stands in their place now. */
interface Stretch {
  from: number;
  /** The first line behind them. */
  to: number;
  lines: string[];
}

/**
 * Takes one change out of what has become of a text since. Nothing where somebody else has written in the same lines or
 * next to them.
 */
export function takeOut(change: { before: string; after: string }, now: string): string | undefined {
  if (now === change.after) return change.before;
  const changed = change.after.split("\n");
  const [back, others] = [change.before, now].map((text) => stretchesOf(changed, text.split("\n")));
  if (!back || !others) return undefined;
  const own = others.filter((one) => !back.some((other) => isSame(one, other)));
  if (own.some((one) => back.some((other) => one.from <= other.to && other.from <= one.to))) return undefined;
  let at = 0;
  const lines = [...own, ...back]
    .toSorted((one, other) => one.from - other.from)
    .flatMap((each) => {
      const between = changed.slice(at, each.from);
      at = each.to;
      return [...between, ...each.lines];
    });
  return [...lines, ...changed.slice(at)].join("\n");
}

function stretchesOf(before: string[], after: string[]): Stretch[] | undefined {
  const parts = diffArrays(before, after, { maxEditLength: MAX_CHANGED_LINES });
  const found: Stretch[] = [];
  let at = 0;
  for (const { value, added, removed } of parts ?? []) {
    const last = found.at(-1);
    const stretch = last?.to === at ? last : { from: at, to: at, lines: [] };
    if (!added) at += value.length;
    if (!added && !removed) continue;
    if (stretch !== last) found.push(stretch);
    stretch.to = at;
    if (added) stretch.lines.push(...value);
  }
  return parts && found;
}

const isSame = (one: Stretch, other: Stretch) =>
  one.from === other.from && one.to === other.to && one.lines.join("\n") === other.lines.join("\n");
