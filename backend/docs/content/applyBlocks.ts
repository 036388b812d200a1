import { updateYFragment } from "@tiptap/y-tiptap";
import { type Doc, XmlElement, type XmlFragment, XmlText } from "yjs";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentSchema } from "#protocol/docs/schema.ts";
import { bodyOf, idOf, isSameNode, nodesOf } from "./body.ts";

export interface BlockChange {
  id: string;
  before: DocumentNode | null;
  after: DocumentNode | null;
  /** The block behind which it stood, or stands if it is new. */
  behind: string | null;
}

interface Block {
  id: string;
  element: XmlElement;
  node: DocumentNode;
  behind: string | null;
}

/**
 * Makes the shared text, which is `now`, the `next` one by changing only the blocks that differ: what others type
 * elsewhere stays, and so do carets and comments. To be called within a transaction; each block of `next` has an id of
 * its own.
 */
export function applyBlocks(document: Doc, now: DocumentNode, next: DocumentNode): BlockChange[] {
  const body = bodyOf(document);
  const blocks = blocksOf(body, now);
  const wanted = next.content ?? [];
  const kept = keepInPlace(blocks, wanted);
  const wantedIds = new Set(wanted.map(idOf));
  const changes: BlockChange[] = blocks
    .filter(({ id }) => !wantedIds.has(id))
    .map(({ id, node, behind }) => ({ id, before: node, after: null, behind }));
  removeOthers(body, new Set([...kept.values()].map(({ element }) => element)));

  const before = new Map(blocks.map((block) => [block.id, block]));
  let last: XmlElement | null = null;
  for (const node of wanted) {
    const id = idOf(node);
    const old = before.get(id);
    const element: XmlElement = kept.get(id)?.element ?? addElement(body, last, node);
    if (!kept.has(id) || !isSameNode(old!.node, node)) {
      write(document, element, node);
      const after = nodesOf(element)[0]!;
      const behind = old ? old.behind : last && blockIdOf(last);
      if (!old || !isSameNode(old.node, after))
        changes.push({ id, before: old?.node ?? null, after, behind });
    }
    last = element;
  }
  return changes;
}

/** Writes a text into a document that is empty and belongs to nobody yet, in steps: a long one takes a while. */
export function* writeNew(document: Doc, { content = [] }: DocumentNode) {
  const body = bodyOf(document);
  let last: XmlElement | null = null;
  for (const node of content) {
    last = addElement(body, last, node);
    yield write(document, last, node);
  }
}

function addElement(body: XmlFragment, last: XmlElement | null, { type }: DocumentNode): XmlElement {
  const element = new XmlElement(type);
  body.insertAfter(last, [element]);
  return element;
}

function write(document: Doc, element: XmlElement, node: DocumentNode): void {
  writeWholeWords(element, node);
  updateYFragment(document, element, documentSchema.nodeFromJSON(node), {
    mapping: new Map(),
    isOMark: new Map(),
  });
}

/**
 * "the " before "tree" reads like "he t" behind its first letter, and there it would tear what somebody types at the same
 * moment. So what comes or goes begins with a word, where it can.
 */
function writeWholeWords(element: XmlElement, { content = [] }: DocumentNode): void {
  const text = element.length === 1 && element.get(0);
  if (!(text instanceof XmlText) || !content.every((part) => part.type === "text")) return;
  const parts = text.toDelta() as { insert: unknown }[];
  if (!parts.every(({ insert }) => typeof insert === "string")) return;
  const before = parts.map(({ insert }) => insert).join("");
  const after = content.map((part) => part.text ?? "").join("");
  const [short, long] = before.length < after.length ? [before, after] : [after, before];
  const size = long.length - short.length;
  let start = 0;
  while (start < short.length && short[start] === long[start]) start++;
  // something was replaced, which stands where it stands
  if (size === 0 || short.slice(start) !== long.slice(start + size)) return;
  for (let at = start; at >= 0; at--) {
    if (at < start && long[at] !== long[at + size]) return;
    if (at > 0 && !/\s/.test(long[at - 1]!)) continue;
    if (short === before) text.insert(at, long.slice(at, at + size));
    else text.delete(at, size);
    return;
  }
}

const blockIdOf = (element: XmlElement) => element.getAttribute("blockId") ?? null;

/** Of several blocks with the same id, as when two people have just written one anew, the first keeps it. */
function blocksOf(body: XmlFragment, { content = [] }: DocumentNode): Block[] {
  const elements = body.toArray().filter((part) => part instanceof XmlElement);
  const known = new Set<string>();
  return content.flatMap((node, index) => {
    const id = idOf(node);
    if (known.has(id)) return [];
    known.add(id);
    const behind = index > 0 ? idOf(content[index - 1]!) : null;
    return { id, node, element: elements[index]!, behind };
  });
}

/**
 * The blocks that stay in their places, as many as possible: all others are written anew, since nothing moves within a
 * shared text. One that becomes something else, such as a heading, is written anew as well.
 */
function keepInPlace(blocks: readonly Block[], wanted: readonly DocumentNode[]): ReadonlyMap<string, Block> {
  const places = new Map(wanted.map((node, place) => [idOf(node), { place, type: node.type }]));
  const staying = blocks.filter(({ id, node }) => places.get(id)?.type === node.type);
  const rising = longestRising(staying.map(({ id }) => places.get(id)!.place));
  return new Map(rising.map((index) => [staying[index]!.id, staying[index]!]));
}

/** Where the longest part of these numbers stands that only rises, however many stand between. */
function longestRising(numbers: readonly number[]): number[] {
  /** The places of the last numbers by length: where the one ends whose last number is the smallest. */
  const ends: number[] = [];
  const previous = numbers.map((number, index) => {
    let [low, high] = [0, ends.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (numbers[ends[middle]!]! < number) low = middle + 1;
      else high = middle;
    }
    ends[low] = index;
    return ends[low - 1];
  });
  const found: number[] = [];
  for (let index = ends.at(-1); index !== undefined; index = previous[index]) found.push(index);
  return found.toReversed();
}

function removeOthers(body: XmlFragment, staying: ReadonlySet<unknown>) {
  const parts = body.toArray();
  for (let end = parts.length; end > 0; end--) {
    if (staying.has(parts[end - 1])) continue;
    let start = end - 1;
    while (start > 0 && !staying.has(parts[start - 1])) start--;
    body.delete(start, end - start);
    end = start + 1;
  }
}
