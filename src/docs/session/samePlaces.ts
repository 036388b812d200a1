import type { Node } from "@tiptap/pm/model";
import { StepMap } from "@tiptap/pm/transform";
import { diffArrays } from "diff";
import { WORDS } from "./findLetters.ts";

/** Most blocks or words that may differ, and most letters that may have come, to be compared: a hundredth of a second. */
const MOST = 1000;
const MOST_LETTERS = 20_000;
/** Stand for where a line or what lies around it begins and ends, and for a picture or the like. */
const [LINE, LINE_END, AROUND, AROUND_END, OTHER] = ["\uE000", "\uE001", "\uE002", "\uE003", "\uE004"];

/** Places in the text before, each with how much has gone there and how much has come. */
type Range = readonly [place: number, gone: number, come: number];

/** What went at a place, and what came there. */
interface Change {
  place: number;
  gone: string;
  come: string;
}

/**
 * Which place of a text is which in what somebody else has made of it. Words are still the same ones when their line has
 * become a heading or belongs to a list. `start`: where the first of the blocks begins.
 */
export function samePlaces(start: number, before: readonly Node[], after: readonly Node[]): StepMap {
  const blocks = differences(before, after, ({ nodeSize }) => nodeSize) ?? [
    { place: 0, gone: before, come: after },
  ];
  const ranges = blocks.flatMap(({ place, gone, come }) => changesOf(start + place, gone, come));
  return new StepMap(ranges.flat());
}

function changesOf(start: number, before: readonly Node[], after: readonly Node[]): Range[] {
  const [size, next] = [sizeOf(before), sizeOf(after)];
  if (Math.abs(next - size) > MOST_LETTERS) return [[start, size, next]];
  const [text, nextText] = [before, after].map((blocks) => blocks.map(signsOf).join(""));
  const changes = differences(wordsOf(text!), wordsOf(nextText!), ({ length }) => length);
  if (changes) {
    const changed = changes.map(({ place, gone, come }) => ({
      place,
      gone: gone.join(""),
      come: come.join(""),
    }));
    return joinMoved(text!, changed).map((change) => trim(start, change));
  }
  if (before.length !== after.length || before.length === 1) return [[start, size, next]];
  return before.flatMap((block, at) => {
    const changes = changesOf(start, [block], [after[at]!]);
    start += block.nodeSize;
    return changes;
  });
}

const wordsOf = (text: string): readonly string[] => text.match(WORDS) ?? [];

/**
 * Where somebody divides a line within its last word, the word's end seems to go, and to come again in the next line.
 * Changes are one wherever more letters stay by that.
 */
function joinMoved(text: string, changes: readonly Change[]): Change[] {
  const goneIn = (change: Change) => trim(0, change)[1];
  const joined: Change[] = [];
  for (const next of changes) {
    const last = joined.at(-1);
    const between = last && text.slice(last.place + last.gone.length, next.place);
    const both = last && {
      place: last.place,
      gone: last.gone + between + next.gone,
      come: last.come + between + next.come,
    };
    if (both && goneIn(both) < goneIn(last) + goneIn(next)) joined[joined.length - 1] = both;
    else joined.push(next);
  }
  return joined;
}

/** Without what is the same at both ends. */
function trim(start: number, { place, gone, come }: Change): Range {
  const most = Math.min(gone.length, come.length);
  let [first, last] = [0, 0];
  while (first < most && gone[first] === come[first]) first++;
  while (last < most - first && gone.at(-1 - last) === come.at(-1 - last)) last++;
  return [start + place + first, gone.length - first - last, come.length - first - last];
}

/** Nothing when there are too many. */
function differences<Part>(before: readonly Part[], after: readonly Part[], sizeOf: (part: Part) => number) {
  const parts = diffArrays([...before], [...after], { maxEditLength: MOST });
  if (!parts) return undefined;
  const found: { place: number; gone: Part[]; come: Part[] }[] = [];
  let place = 0;
  let isSame = true;
  for (const { added, removed, value } of parts) {
    if ((added || removed) && isSame) found.push({ place, gone: [], come: [] });
    isSame = !added && !removed;
    if (added) found.at(-1)!.come.push(...value);
    else for (const part of value) place += sizeOf(part);
    if (removed) found.at(-1)!.gone.push(...value);
  }
  return found;
}

const sizeOf = (blocks: readonly Node[]) => blocks.reduce((size, { nodeSize }) => size + nodeSize, 0);

/** As long as the block itself. */
function signsOf(node: Node): string {
  if (node.isText) return node.text!;
  if (node.isLeaf) return OTHER;
  const within = node.content.content.map(signsOf).join("");
  return node.isTextblock ? LINE + within + LINE_END : AROUND + within + AROUND_END;
}
