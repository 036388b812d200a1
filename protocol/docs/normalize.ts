/*
 * Turns a tree of unknown shape into one that fits the rules of NODES. Directive paragraphs are
 * repaired first, then nodes are fitted, and ids come last, because fitting makes and splits
 * blocks that then need one. blocksOf and fitBlock call each other down the tree with a depth
 * count, wordsOf handles runs of inline nodes, and attributesOf and marksOf filter what hangs on a
 * node. The functions that place nodes return arrays, as one node may become none, one or several.
 */
import { newId } from "../ids.ts";
import { isColor, isImageSource, isLinkTarget } from "./addresses.ts";
import {
  type DocumentMark,
  type DocumentNode,
  EMPTY_DOCUMENT,
  MARKS,
  type MarkRule,
  NODES,
  type NodeRule,
} from "./nodes.ts";
import { normalizeMathNodes, repairDirectiveParagraphs } from "./repairs.ts";

/**
 * Makes a document of whatever was stored, sent or read from a file: one that the schema takes as it is, in which each
 * block at the top has an id of its own. Nothing that people can read is dropped.
 */
export function normalizeForEditor(document: unknown): DocumentNode {
  const fitted = fitToSchema(repairDirectiveParagraphs(document).pmJson);
  // Fitting can leave nothing, for example when the only node is an unknown one without content,
  // but the schema asks for at least one block.
  const content = fitted.content!.length > 0 ? fitted.content : [{ type: "paragraph" }];
  return withBlockIds({ ...fitted, content: content! });
}

/** Gives an id to each block at the top, and to each picture, that has none or one that stands there already. */
function withBlockIds(document: DocumentNode): DocumentNode {
  // Ids seen so far in the whole document, shared by blocks and pictures, so that the two can't
  // have the same one either.
  const known = new Set<unknown>();
  const visit = (node: DocumentNode, isAtTop: boolean): DocumentNode => {
    const { blockId, ...attrs } = node.attrs ?? {};
    // Children come before their parent's id is chosen: if a picture and the block around it both
    // have "a", the picture keeps it.
    const content = node.content?.map((child) => visit(child, false));
    const isNamed = isAtTop || node.type === "image";
    const id = isNamed ? (blockId && !known.has(blockId) ? blockId : newId()) : undefined;
    if (isNamed) known.add(id);
    // A node in which nothing changed is returned as the same object. An id on a node that may not
    // have one differs from undefined here, and so is removed below.
    if (id === blockId && !content?.some((child, place) => child !== node.content![place])) return node;
    return { ...node, attrs: isNamed ? { ...attrs, blockId: id } : attrs, ...(content && { content }) };
  };
  return { ...document, content: (document.content ?? []).map((block) => visit(block, true)) };
}

/** Puts each node where the schema allows it. The content may come from anywhere. */
export function fitToSchema(document: DocumentNode): DocumentNode {
  const content = childrenOf(document);
  return content.length > 0 ? { type: "doc", content: blocksOf(content, 0) } : EMPTY_DOCUMENT;
}

/** How deep blocks may lie in each other; what lies deeper keeps its words only. */
const MAX_DEPTH = 100;

/**
 * A Map, as types come from outside: a type such as "constructor" would find something on a plain
 * object.
 */
const RULES = new Map<string, NodeRule>(Object.entries(NODES));
const isInline = ({ type }: DocumentNode) => RULES.get(type)?.group === "inline";
/**
 * Lists count too, as their group is "block list". Items, rows and cells have no group and are
 * neither block nor inline.
 */
const isBlock = ({ type }: DocumentNode) => RULES.get(type)?.group?.startsWith("block") === true;
const isFormula = ({ type }: DocumentNode) => type === "math" || type === "mathematics";
const childrenOf = (node: DocumentNode) =>
  Array.isArray(node.content) ? node.content.filter((child) => child && typeof child === "object") : [];

/** Words among blocks get a paragraph around them; what no schema knows gives its content. */
function blocksOf(nodes: DocumentNode[], depth: number): DocumentNode[] {
  const blocks: DocumentNode[] = [];
  let words: DocumentNode[] = [];
  // Starts a new array instead of emptying the old one, which the pushed paragraph now holds.
  const endParagraph = () => {
    if (words.length > 0) blocks.push({ type: "paragraph", content: words });
    words = [];
  };
  for (const node of nodes) {
    // Must come before the inline check: a displayed formula becomes a block here, and would
    // otherwise end up in a paragraph.
    const known = isFormula(node) ? normalizeMathNodes(node, "doc").node : node;
    if (isInline(known)) words.push(...wordsOf([known]));
    else {
      endParagraph();
      blocks.push(...fitBlock(known, depth));
    }
  }
  endParagraph();
  return blocks;
}

const atLeastOne = (blocks: DocumentNode[]): DocumentNode[] =>
  blocks.length > 0 ? blocks : [{ type: "paragraph" }];

function fitBlock(node: DocumentNode, depth: number): DocumentNode[] {
  const { type } = node;
  const children = childrenOf(node);
  // Lists add two levels each, so the one at depth 100 is still fitted and the next, at 102,
  // becomes a single paragraph.
  if (depth > MAX_DEPTH) return [{ type: "paragraph", content: plainWords(node) }];
  // An unknown node vanishes and adds no depth. A callout with a paragraph "a" and the bare text
  // "b" gives two paragraphs.
  if (!isBlock(node)) return blocksOf(children, depth);

  const fitted = { type, ...attributesOf(node) };
  switch (type) {
    case "paragraph":
    case "heading":
      return fitTextBlock(fitted, children, depth);
    case "codeBlock": {
      // Code holds unmarked text only, so marks go and hard breaks become line breaks.
      const content = plainWords(node);
      return [content.length > 0 ? { ...fitted, content } : fitted];
    }
    case "blockquote":
      return [{ ...fitted, content: atLeastOne(blocksOf(children, depth + 1)) }];
    case "bulletList":
    case "orderedList":
    case "taskList":
      return fitList(fitted, children, depth);
    case "table":
      return fitTable(fitted, children, depth);
    default:
      return [fitted];
  }
}

/** Blocks within it come to stand behind it. */
function fitTextBlock(block: DocumentNode, children: DocumentNode[], depth: number): DocumentNode[] {
  // An unknown node with content also ends the words, since blocks may lie in it. For "a" followed
  // by a paragraph "b", the heading keeps "a" and the paragraph follows it.
  const firstBlock = children.findIndex((child) => isBlock(child) || (child.content && !isInline(child)));
  const words = wordsOf(firstBlock < 0 ? children : children.slice(0, firstBlock));
  const others = firstBlock < 0 ? [] : blocksOf(children.slice(firstBlock), depth + 1);
  // A block that held nothing but other blocks gives way to them, so no empty line is left in
  // front.
  if (words.length === 0) return others.length > 0 ? others : [block];
  return [{ ...block, content: words }, ...others];
}

// ---- Lists

/** A list holds points or tasks; where both stand in one, each kind gets its own. */
function fitList(list: DocumentNode, children: DocumentNode[], depth: number): DocumentNode[] {
  const lists: DocumentNode[] = [];
  for (const child of children) {
    // A child that is no item at all takes the kind of the list in which it stands.
    const isTask = child.type === "taskItem" || (child.type !== "listItem" && list.type === "taskList");
    const plain = list.type === "taskList" ? "bulletList" : list.type;
    const type = isTask ? "taskList" : plain;
    const isItem = child.type === "taskItem" || child.type === "listItem";
    const blocks = blocksOf(isItem ? childrenOf(child) : [child], depth + 2);
    // An item must begin with a paragraph, so one that starts with code gets an empty one in
    // front.
    const item: DocumentNode = {
      type: isTask ? "taskItem" : "listItem",
      ...(isTask && { attrs: { checked: child.attrs?.checked === true } }),
      content: blocks[0]?.type === "paragraph" ? blocks : [{ type: "paragraph" }, ...blocks],
    };
    const last = lists.at(-1);
    // Only neighbours of one kind share a list, which keeps the order. The original attributes go
    // to the first list at most, so that its id isn't repeated.
    if (last?.type === type) last.content!.push(item);
    else lists.push({ ...(type === list.type && lists.length === 0 ? list : { type }), content: [item] });
  }
  return lists;
}

// ---- Tables

/** The most columns of a table, as wider ones stop an editor. */
const MAX_COLUMNS = 1000;

function fitTable(table: DocumentNode, children: DocumentNode[], depth: number): DocumentNode[] {
  const rows = children.filter(({ type }) => type === "tableRow").map(childrenOf);
  const content = rows.map((cells, place) => {
    // Columns left for spans once each cell has its one. With two cells that is 998: a first
    // colspan of 1e9 becomes 999, and the second cell gets 1.
    let room = MAX_COLUMNS - cells.length;
    return cells.map((cell): DocumentNode => {
      const isCell = cell.type === "tableCell" || cell.type === "tableHeader";
      const colspan = spanOf(cell, "colspan", room + 1);
      // A cell can't reach below the last row. Empty rows count and are kept, because a cell from
      // above may cover them.
      const rowspan = spanOf(cell, "rowspan", rows.length - place);
      room -= colspan - 1;
      return {
        type: cell.type === "tableHeader" ? "tableHeader" : "tableCell",
        attrs: { ...attributesOf(cell).attrs, colspan, rowspan },
        content: atLeastOne(blocksOf(isCell ? childrenOf(cell) : [cell], depth + 3)),
      };
    });
  });
  const filled = content.filter((cells) => cells.length > 0);
  const others = blocksOf(
    children.filter(({ type }) => type !== "tableRow"),
    depth + 1,
  );
  if (filled.length === 0) return others;
  return [{ ...table, content: content.map((cells) => ({ type: "tableRow", content: cells })) }, ...others];
}

function spanOf(cell: DocumentNode, name: string, most: number): number {
  // What is no number becomes NaN, fails the comparison and gives 1.
  const span = Math.trunc(Number(cell.attrs?.[name] ?? 1));
  return span > 1 ? Math.max(1, Math.min(span, most)) : 1;
}

// ---- Words

function wordsOf(nodes: DocumentNode[]): DocumentNode[] {
  return nodes.flatMap((child): DocumentNode[] => {
    // With a paragraph as its parent, a formula stays inline even if it is to be displayed.
    const node = isFormula(child) ? normalizeMathNodes(child, "paragraph").node : child;
    const marks = marksOf(node.marks);
    if (node.type === "text") {
      // Half a surrogate pair becomes U+FFFD and null characters go. Text left empty is dropped,
      // as ProseMirror allows no empty text node.
      const text = typeof node.text === "string" ? node.text.toWellFormed().replaceAll("\0", "") : "";
      return text ? [{ type: "text", text, ...marks }] : [];
    }
    if (isInline(node)) return [{ type: node.type, ...attributesOf(node), ...marks }];
    return wordsOf(childrenOf(node));
  });
}

/** The plain words in a block of any depth. */
function plainWords(node: DocumentNode): DocumentNode[] {
  // A stack of its own instead of recursion, so that very deep content can't exhaust the call
  // stack. Children go on in reverse, to be popped in reading order.
  const waiting = [node];
  let text = "";
  while (waiting.length > 0) {
    const next = waiting.pop()!;
    if (next.type === "hardBreak") text += "\n";
    if (typeof next.text === "string") text += next.text;
    waiting.push(...childrenOf(next).toReversed());
  }
  return text ? [{ type: "text", text: text.toWellFormed().replaceAll("\0", "") }] : [];
}

const MARK_ALIASES: Record<string, string> = { strong: "bold", em: "italic" };

/** A node's marks in the order in which an editor keeps them, each once. */
function marksOf(marks: unknown): { marks?: DocumentMark[] } {
  if (!Array.isArray(marks) || marks.length === 0) return {};
  const given = marks as DocumentMark[];
  // Walking MARKS, not the given marks, sets the order, drops unknown ones and takes the first of
  // each kind.
  const kept = Object.entries(MARKS).flatMap(([type, { attributes = {} }]: [string, MarkRule]) => {
    const mark = given.find((one) => (MARK_ALIASES[one?.type] ?? one?.type) === type);
    if (!mark || !isAllowed(type, mark.attrs)) return [];
    const attrs = Object.keys(attributes).map((name) => {
      const value = mark.attrs?.[name] ?? null;
      return [name, name === "color" && !isColor(value) ? null : value];
    });
    return [{ type, ...(attrs.length > 0 && { attrs: Object.fromEntries(attrs) }) }];
  });
  return kept.length > 0 ? { marks: kept } : {};
}

function isAllowed(type: string, attrs: DocumentMark["attrs"]): boolean {
  // A refused link loses its mark, but its words stay. A text style is pointless without a colour,
  // whereas a highlight may stand without one.
  if (type === "link") return isLinkTarget(attrs?.href);
  return type !== "textStyle" || isColor(attrs?.color);
}

// ---- Attributes

/** The attributes that a node has, where their values are of the kind that it expects. */
function attributesOf({ type, attrs }: DocumentNode): { attrs?: Record<string, unknown> } {
  const known: Readonly<Record<string, unknown>> = RULES.get(type)?.attributes ?? {};
  // A default of null tells no type, so plain values and arrays pass, such as column widths.
  // Otherwise types must match: a height of "480" is dropped and the schema's default applies.
  const given = Object.entries(attrs ?? {}).filter(([name, value]) => {
    if (name === "blockId") return typeof value === "string" && value !== "";
    const isAny = known[name] === null && (typeof value !== "object" || Array.isArray(value));
    return name in known && value != null && (isAny || typeof known[name] === typeof value);
  });
  const kept = Object.fromEntries(given);
  // Reads the given value again, as the filter drops a level stored as text: "2" becomes 2, 99
  // becomes 6, and 0 becomes 1.
  if (type === "heading") kept.level = Math.min(6, Math.max(1, Math.trunc(Number(attrs?.level ?? 1)) || 1));
  if ("src" in kept && type === "image" && kept.src !== "" && !isImageSource(kept.src)) delete kept.src;
  if ("src" in kept && type === "youtube" && !isLinkTarget(kept.src)) delete kept.src;
  return Object.keys(kept).length > 0 ? { attrs: kept } : {};
}
