import { fold } from "#protocol/search/terms.ts";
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

/**
 * Marks the terms of a search in one message, brings the first of them into the middle and leaves them there until the
 * next press or key. The message may still be on its way to the screen.
 */
export function markTerms(content: Element, messageId: string, terms: readonly string[]): void {
  let isShown = false;
  const mark = () => {
    const said = content.querySelectorAll<HTMLElement>(`[data-words="${CSS.escape(messageId)}"]`);
    const found = [...said].flatMap((element) => terms.flatMap((term) => rangesIn(element, term, foldEach)));
    CSS.highlights.set(ALL, new Highlight(...found));
    if (found[0] && !isShown) bringToMiddle(found[0]);
    isShown ||= found.length > 0;
  };
  const observer = new MutationObserver(mark);
  observer.observe(content, { childList: true, subtree: true, characterData: true });
  requestAnimationFrame(mark);
  const end = new AbortController();
  for (const type of ["pointerdown", "keydown"])
    window.addEventListener(
      type,
      () => {
        end.abort();
        observer.disconnect();
        clearMarks();
      },
      { capture: true, signal: end.signal },
    );
}

/** Scrolls a hit to the middle of the window: its paragraph may be higher than that. */
export function bringToMiddle(range: Range): void {
  const element = range.startContainer.parentElement;
  element?.scrollIntoView({ block: "center" });
  const scroller = element?.closest("[role=log]");
  if (!scroller) return;
  const [word, box] = [range.getBoundingClientRect(), scroller.getBoundingClientRect()];
  scroller.scrollTop += (word.top + word.bottom - box.top - box.bottom) / 2;
}

/** The text without accents and capitals, letter by letter, so that each stays in its place. */
const foldEach = (text: string): string =>
  text
    .replace(/[^\0-\x7f]/g, (letter) => {
      const folded = fold(letter);
      return folded.length === 1 ? folded : letter;
    })
    .toLowerCase();

export function clearMarks(): void {
  CSS.highlights.delete(ALL);
  CSS.highlights.delete(CURRENT);
}

/** The name of the marks for found words; their colours are in search.css. */
const ALL = "words-found";
const CURRENT = "words-found-here";

/** The places of words in the page, also where they are partly bold or linked. */
function rangesIn(
  element: Element,
  sought: string,
  simplify = (text: string) => text.toLowerCase(),
): Range[] {
  if (!sought) return [];
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  const nodes: { node: Node; start: number }[] = [];
  let text = "";
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    nodes.push({ node, start: text.length });
    text += node.textContent;
  }
  const lower = simplify(text);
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

/** How found words look. In the styles of the whole window these would have it styled anew with each menu that opens. */
export const MARKS = `
::highlight(${ALL}) { background-color: hsl(var(--warning) / 0.2); }
::highlight(${CURRENT}) { background-color: hsl(var(--warning) / 0.45); }
`;
