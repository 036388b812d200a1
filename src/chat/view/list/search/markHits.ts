import type { Hit } from "./findHits.ts";

/** Marks the words wherever they stand in what is drawn, and answers where the current hit is. */
export function markHits(content: Element, words: string, current: Hit | undefined): Range | undefined {
  const sought = words.trim().toLowerCase();
  const byMessage = new Map<string, Range[]>();
  for (const element of content.querySelectorAll<HTMLElement>("[data-words]")) {
    const id = element.dataset.words!;
    byMessage.set(id, [...(byMessage.get(id) ?? []), ...rangesIn(element, sought)]);
  }
  const own = (current && byMessage.get(current.messageId)) ?? [];
  // what is folded away has no place of its own
  const found = own[current?.place ?? 0] ?? own.at(-1);
  CSS.highlights.set(ALL, new Highlight(...[...byMessage.values()].flat()));
  CSS.highlights.set(CURRENT, new Highlight(...(found ? [found] : [])));
  return found;
}

export function clearMarks(): void {
  CSS.highlights.delete(ALL);
  CSS.highlights.delete(CURRENT);
}

/** Their colours are in search.css. */
const ALL = "words-found";
const CURRENT = "words-found-here";

/** Also where the words are partly bold or linked. */
function rangesIn(element: Element, sought: string): Range[] {
  if (!sought) return [];
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const nodes: { node: Node; start: number }[] = [];
  let text = "";
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    nodes.push({ node, start: text.length });
    text += node.textContent;
  }
  const lower = text.toLowerCase();
  // a few letters get longer, and nothing would be in its place any more
  if (lower.length !== text.length) return [];
  const ranges: Range[] = [];
  for (let at = lower.indexOf(sought); at >= 0; at = lower.indexOf(sought, at + sought.length)) {
    const [first, last] = [at, at + sought.length].map((place, isEnd) =>
      nodes.findLast(({ start }) => (isEnd ? start < place : start <= place)),
    );
    const range = document.createRange();
    range.setStart(first!.node, at - first!.start);
    range.setEnd(last!.node, at + sought.length - last!.start);
    ranges.push(range);
  }
  return ranges;
}
