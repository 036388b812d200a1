/*
 * Translates between the shared Yjs body and plain document nodes, and compares such nodes.
 * Reading walks the fragment recursively and leaves out empty attributes, marks and content.
 * Comparison and canonical JSON both treat null attributes as absent and ignore the order of
 * marks, while the order of children counts.
 */
import { isDeepStrictEqual } from "node:util";
import { type Doc, XmlElement, XmlText } from "yjs";
import { readSharedName, sharedName } from "#protocol/collab.ts";
import { type DocumentNode, SHARED_BODY } from "#protocol/docs/nodes.ts";

/**
 * The organization is part of the name, so followEdits can refuse a name that has the right id but
 * differs from this one.
 */
export const nameOf = ({ id, organization_id }: { id: string; organization_id: string }) =>
  sharedName(organization_id, "doc", id);

/** The document whose text is edited under this name; nothing for names of other things. */
export function documentIn(name: string): string | undefined {
  const named = readSharedName(name);
  return named?.type === "doc" ? named.id : undefined;
}

/**
 * Asking for the fragment also gives the root its type, which followEdits relies on when a
 * document is opened.
 */
export const bodyOf = (document: Doc) => document.getXmlFragment(SHARED_BODY);

/** The text as it is now. No schema judges it: what a newer window wrote stays in it. */
export const readBody = (document: Doc): DocumentNode => ({
  type: "doc",
  content: bodyOf(document).toArray().flatMap(nodesOf),
});

/**
 * Returns a list because one XmlText yields a node for each stretch of equal formatting: plain "a"
 * before bold "b" gives two, an empty text none.
 */
export function nodesOf(part: unknown): DocumentNode[] {
  if (part instanceof XmlText) return part.toDelta().map(textNode);
  if (!(part instanceof XmlElement)) return [];
  const attrs = part.getAttributes() as Record<string, unknown>;
  const content = part.toArray().flatMap(nodesOf);
  return [
    {
      type: part.nodeName,
      ...(Object.keys(attrs).length > 0 && { attrs }),
      ...(content.length > 0 && { content }),
    },
  ];
}

function textNode({ insert, attributes }: { insert: string; attributes?: Record<string, object> }) {
  const marks = Object.entries(attributes ?? {}).map(([type, attrs]) => ({
    type,
    ...(Object.keys(attrs).length > 0 && { attrs: attrs as Record<string, unknown> }),
  }));
  return { type: "text", text: insert, ...(marks.length > 0 && { marks }) };
}

/**
 * Blocks without an id all get "", so callers must not take that for a real id; fitText leaves it
 * out of its taken ids.
 */
export const idOf = (block: DocumentNode) => String(block.attrs?.blockId ?? "");

/** Whether two blocks are equal. What is null isn't there; marks have no order. */
export function isSameNode(one: DocumentNode, other: DocumentNode): boolean {
  // Spares the deep walk where the very same object is passed on, as fitText does with standing
  // blocks.
  if (one === other) return true;
  const [marks = [], otherMarks = []] = [one.marks, other.marks];
  const [content = [], otherContent = []] = [one.content, other.content];
  // The lengths are compared before the children, so every index into otherContent exists.
  return (
    one.type === other.type &&
    one.text === other.text &&
    marks.length === otherMarks.length &&
    content.length === otherContent.length &&
    hasSameAttributes(one.attrs, other.attrs) &&
    marks.every((mark) => otherMarks.some((otherMark) => isSameNode(mark, otherMark))) &&
    content.every((child, index) => isSameNode(child, otherContent[index]!))
  );
}

function hasSameAttributes(one: DocumentNode["attrs"] = {}, other: DocumentNode["attrs"] = {}): boolean {
  const isSame = (name: string) => {
    const [value, otherValue] = [one[name] ?? null, other[name] ?? null];
    return value === otherValue || (typeof value === "object" && isDeepStrictEqual(value, otherValue));
  };
  // Both sides are checked, since a name may stand on one only: { level: 1, x: null } equals {
  // level: 1 }, but { level: 1, x: 2 } doesn't.
  return Object.keys(one).every(isSame) && Object.keys(other).every((name) => name in one || isSame(name));
}

/** The JSON of a block; one text for equal blocks, in whatever order their parts were written. */
export const canonical = (node: DocumentNode): string => JSON.stringify(ordered(node));

function ordered({ type, text, attrs, marks, content }: DocumentNode): DocumentNode {
  // Drops null and undefined but keeps 0, false and "", which are values of their own.
  const given = Object.entries(attrs ?? {}).filter(([, value]) => value != null);
  return {
    type,
    ...(text !== undefined && { text }),
    ...(given.length > 0 && { attrs: Object.fromEntries(given.toSorted(byName)) }),
    ...(marks?.length && { marks: marks.map(ordered).toSorted((a, b) => (a.type < b.type ? -1 : 1)) }),
    ...(content?.length && { content: content.map(ordered) }),
  };
}

/**
 * Names within one object are distinct, so a tie needs no answer.
 */
const byName = ([one]: [string, unknown], [other]: [string, unknown]) => (one < other ? -1 : 1);
