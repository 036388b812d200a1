import type { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { type BlockRange, blockAround } from "./moveBlocks.ts";

export interface BlockAnchor {
  nodePos: number;
  node: Node;
  anchorRect: Record<"top" | "left" | "bottom" | "right" | "width" | "height", number>;
}

/** The block that a control beside the text belongs to: it names the place itself, or stands left of the block. */
export function resolveBlockFromElement({ view, state }: Editor, element: HTMLElement): BlockAnchor | null {
  const { top, left, bottom, right, width, height } = element.getBoundingClientRect();
  const named = element.getAttribute("data-block-pos");
  const nodePos = named === null ? placeBeside(right + 1, (top + bottom) / 2) : readPlace(named);
  if (nodePos === null || nodePos < 0 || nodePos >= state.doc.content.size) return null;
  const node = state.doc.nodeAt(nodePos);
  return node && { nodePos, node, anchorRect: { top, left, bottom, right, width, height } };

  function placeBeside(x: number, y: number): number | null {
    const found = view.posAtCoords({ left: x, top: y });
    if (!found) return null;
    if (found.inside >= 0) return found.inside;
    const $place = state.doc.resolve(found.pos);
    return $place.depth > 0 ? $place.before() : found.pos;
  }
}

const readPlace = (text: string) => (/^\d+$/.test(text.trim()) ? Number(text) : null);

/** The block at a point, also from the margins beside the text. */
export function blockAtPoint({ view, state }: Editor, x: number, y: number): BlockRange | null {
  const { left, right, top, bottom } = view.dom.getBoundingClientRect();
  if (y < top || y > bottom) return null;
  const found = view.posAtCoords({ left: Math.min(Math.max(x, left + 2), right - 2), top: y });
  if (!found) return null;
  const { inside, pos } = found;
  // a picture or a table that is one piece has no place within it
  const node = inside >= 0 ? state.doc.nodeAt(inside) : null;
  return blockAround(state.doc.resolve(node?.isBlock && node.isAtom ? inside : pos));
}
