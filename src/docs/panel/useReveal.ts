import type { Editor } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { useEffect } from "react";
import { mayTakeFocus } from "#src/ui/focus.ts";
import { markRevealed } from "../editor/find/revealed.ts";
import { findTextMatches } from "../editor/find/findTextMatches.ts";
import { type DocumentReveal, useKivDocRevealStore } from "../useKivDocRevealStore.ts";

/** Shows the place to which a link or a hit of the search leads. */
export function useReveal(documentId: string, editor: Editor): void {
  const isAsked = useKivDocRevealStore(({ pending }) => pending[documentId] !== undefined);
  useEffect(() => {
    const reveal = isAsked && useKivDocRevealStore.getState().takePendingReveal(documentId);
    const place = reveal && findPlace(editor.state.doc, reveal);
    if (!place) return;
    editor.commands.setTextSelection(place.to);
    markRevealed(editor, place);
    if (reveal.takesKeyboard && mayTakeFocus()) editor.view.focus();
    const { node } = editor.view.domAtPos(place.from);
    const element = node instanceof Element ? node : node.parentElement;
    element?.scrollIntoView({ block: "center" });
  }, [documentId, editor, isAsked]);
}

/** The words, if possible within one of the blocks; else the first of these. */
function findPlace(doc: Node, { blockIds = [], fullText = "" }: DocumentReveal) {
  const blocks: { from: number; to: number }[] = [];
  doc.forEach((block, offset) => {
    if (blockIds.includes(block.attrs["blockId"]))
      blocks.push({ from: offset + 1, to: offset + block.nodeSize - 1 });
  });
  const matches = findTextMatches(doc, fullText);
  const within = matches.find(({ from }) => blocks.some((block) => from >= block.from && from <= block.to));
  return within ?? blocks[0] ?? matches[0];
}
