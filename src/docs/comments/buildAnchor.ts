import type { Node } from "@tiptap/pm/model";
import type { EditorState, Selection } from "@tiptap/pm/state";
import { CellSelection } from "@tiptap/pm/tables";
import type { CommentAnchor, CommentScope } from "#protocol/api/document.ts";
import { encodeRange } from "./relativePositions.ts";
import {
  blocksWithin,
  describeNode,
  idOf,
  offsetIn,
  type PlacedBlock,
  plainWords,
  type TextRange,
} from "./textRange.ts";

/** What a new thread is about. */
export interface CommentPlace {
  scope: CommentScope;
  anchor: CommentAnchor;
  selected_text: string;
}

/** Letters around a passage, by which it is found again among equal ones. */
export const CONTEXT = 80;
/** How many characters of a passage are kept: of a longer one, its beginning tells enough. */
const LONGEST_QUOTE = 1_000;
const MOST_BLOCKS = 50;

/** The anchor for the selected words, picture or block; nothing when nothing is selected. */
export function buildCommentAnchorFromSelection(state: EditorState): CommentPlace | null {
  const range = rangeOf(state.selection);
  return range.from < range.to ? buildCommentAnchor(state, range) : null;
}

/**
 * The words that a selection covers. Of selected cells, from the first to the last one; of all of them, their table.
 */
export function rangeOf(selection: Selection): TextRange {
  const { ranges } = selection;
  if (selection instanceof CellSelection && selection.isRowSelection() && selection.isColSelection()) {
    const { $anchorCell } = selection;
    const depth = $anchorCell.depth - 1;
    return { from: $anchorCell.before(depth), to: $anchorCell.after(depth) };
  }
  return {
    from: Math.min(...ranges.map(({ $from }) => $from.pos)),
    to: Math.max(...ranges.map(({ $to }) => $to.pos)),
  };
}

export function buildCommentAnchor(state: EditorState, range: TextRange): CommentPlace {
  const { doc } = state;
  const { from, to } = range;
  const blocks = blocksWithin(doc, range);
  const block_ids = idsOf(blocks);
  const node = detectBlockSelection(doc, range);
  const selected_text = quoteOf(doc, range);
  const anchor: CommentAnchor = {
    version: 1,
    ...(block_ids.length > 0 && { block_ids }),
    selected_text,
    ...encodeRange(state, range),
  };
  if (node) {
    const start = blocks[0]!.position;
    const id = idOf(node);
    Object.assign(anchor, {
      block_type: node.type.name,
      ...(from > start && {
        node_offset: from - start,
        node_size: node.nodeSize,
        ...(id && { node_id: id }),
      }),
    });
    return { scope: "block", anchor, selected_text };
  }
  const before = plainWords(doc.textBetween(Math.max(0, from - CONTEXT), from, " "));
  const after = plainWords(doc.textBetween(to, Math.min(doc.content.size, to + CONTEXT), " "));
  Object.assign(anchor, {
    start_offset: offsetIn(blocks[0]!, from),
    end_offset: offsetIn(blocks.at(-1)!, to),
    ...(before && { prefix_text: before.toWellFormed() }),
    ...(after && { suffix_text: after.toWellFormed() }),
  });
  return { scope: "text_range", anchor, selected_text };
}

/** Whether an anchor still names the blocks of its range, and the words of a passage. */
export const isWhereItWas = (
  doc: Node,
  range: TextRange,
  { block_ids = [], block_type, selected_text }: CommentAnchor,
) =>
  idsOf(blocksWithin(doc, range)).join() === block_ids.join() &&
  (block_type !== undefined || quoteOf(doc, range) === selected_text);

/** The ids of blocks; of very many the first and the last one. */
function idsOf(blocks: readonly PlacedBlock[]): string[] {
  const ids = blocks.flatMap(({ block }) => idOf(block) ?? []);
  return ids.length > MOST_BLOCKS ? [ids[0]!, ids.at(-1)!] : ids;
}

export function quoteOf(doc: Node, { from, to }: TextRange): string {
  const node = detectBlockSelection(doc, { from, to });
  // a letter takes a place at least
  const text = node
    ? describeNode(node)
    : doc.textBetween(from, Math.min(to, from + 2 * LONGEST_QUOTE), "\n");
  return text.slice(0, LONGEST_QUOTE).toWellFormed();
}

/** The block, or the picture or formula in one, that is selected as a whole; nothing for words. */
function detectBlockSelection(doc: Node, { from, to }: TextRange): Node | null {
  const $from = doc.resolve(from);
  const node = $from.nodeAfter;
  const isWhole = node !== null && !node.isText && from + node.nodeSize === to;
  return isWhole && ($from.depth === 0 || node.isAtom) ? node : null;
}
