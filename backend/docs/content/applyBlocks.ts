import { updateYFragment } from "@tiptap/y-tiptap";
import { type Doc, XmlElement, type XmlFragment } from "yjs";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentSchema } from "#protocol/docs/schema.ts";
import { bodyOf, canonical, nodesOf } from "./body.ts";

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
 * Makes the shared text this one, by changing only the blocks that differ: what others type elsewhere stays, and so do
 * carets and comments. To be called within a transaction; each block of `next` has an id of its own.
 */
export function applyBlocks(document: Doc, next: DocumentNode): BlockChange[] {
  const body = bodyOf(document);
  const blocks = readBlocks(body);
  const wanted = (next.content ?? []).map((block) => {
    const node = documentSchema.nodeFromJSON(block);
    return { id: String(node.attrs.blockId), node, json: node.toJSON() as DocumentNode };
  });
  const kept = keepInPlace(
    blocks,
    wanted.map(({ id, node }) => [id, node.type.name]),
  );
  const changes: BlockChange[] = [];

  const wantedIds = new Set(wanted.map(({ id }) => id));
  for (const { id, node, behind } of blocks)
    if (!wantedIds.has(id)) changes.push({ id, before: node, after: null, behind });
  removeOthers(body, new Set([...kept.values()].map(({ element }) => element)));

  const before = new Map(blocks.map((block) => [block.id, block]));
  let last: XmlElement | null = null;
  let behind: string | null = null;
  for (const { id, node, json } of wanted) {
    const old = before.get(id);
    let element = kept.get(id)?.element;
    const isSame = element && canonical(old!.node) === canonical(json);
    if (!element) {
      element = new XmlElement(node.type.name);
      body.insertAfter(last, [element]);
    }
    if (!isSame) {
      updateYFragment(document, element, node, { mapping: new Map(), isOMark: new Map() });
      const after = nodesOf(element)[0]!;
      if (!old || canonical(old.node) !== canonical(after))
        changes.push({ id, before: old?.node ?? null, after, behind: old ? old.behind : behind });
    }
    last = element;
    behind = id;
  }
  return changes;
}

function readBlocks(body: XmlFragment): Block[] {
  let behind: string | null = null;
  return body.toArray().flatMap((element) => {
    const [node] = nodesOf(element);
    if (!(element instanceof XmlElement) || !node) return [];
    const block = { id: String(node.attrs?.blockId ?? ""), element, node, behind };
    behind = block.id;
    return [block];
  });
}

/**
 * The blocks that stay in their places, as many as possible: all others are written anew, since nothing moves within a
 * shared text. One that becomes something else, such as a heading, is written anew as well.
 */
function keepInPlace(blocks: readonly Block[], wanted: readonly (readonly [string, string])[]) {
  const places = new Map(wanted.map(([id, type], place) => [id, { place, type }]));
  const staying = blocks.filter(({ id, node }) => places.get(id)?.type === node.type);
  const rising = longestRising(staying.map(({ id }) => places.get(id)!.place));
  return new Map(rising.map((index) => [staying[index]!.id, staying[index]!]));
}

/** Where the longest part of these numbers stands that only rises, however many stand between. */
export function longestRising(numbers: readonly number[]): number[] {
  /** By length: where the one ends whose last number is the smallest. */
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
