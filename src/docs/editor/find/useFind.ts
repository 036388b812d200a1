/*
 * Runs the search behind the find bar. The words and whether the bar is open live in React state,
 * but the hits and the active index live in the plugin and are read back from there. Typing,
 * stepping and opening send new hits through `show`; while the bar is open, edits to the text
 * start a delayed new search.
 */
import type { Editor } from "@tiptap/core";
import { TextSelection } from "@tiptap/pm/state";
import { useEditorState } from "@tiptap/react";
import { type RefObject, useEffect, useEffectEvent, useState } from "react";
import { bringIntoSight } from "../bringIntoSight.ts";
import { usePaneActions } from "../paneActions.ts";
import { findKey, showFound } from "./findPlugin.ts";
import { type FindMatch, findTextMatches } from "./findTextMatches.ts";

/** How long after the last letter the hits follow a text that changes. */
const AFTER_TYPING_MS = 200;

/** What the find bar needs: looks for the words, goes from hit to hit and brings each into sight. */
export function useFind(editor: Editor, scrollerRef: RefObject<HTMLElement | null>) {
  const [open, setOpen] = useState(false);
  const [focusRequest, setFocusRequest] = useState(0);
  const [query, setQuery] = useState("");
  const { total, currentIndex } = useEditorState({
    editor,
    selector: () => {
      const found = findKey.getState(editor.state);
      return { total: found?.matches.length ?? 0, currentIndex: found?.activeIndex ?? 0 };
    },
  });

  const show = (matches: readonly FindMatch[], activeIndex: number) => {
    if (editor.isDestroyed) return;
    editor.view.dispatch(showFound(editor.state.tr, { matches, activeIndex }));
  };
  const lookFor = (words: string) => {
    const matches = findTextMatches(editor.state.doc, words);
    // from where the person is reading on
    const { from } = editor.state.selection;
    // With hits at 5, 40 and 90 and the selection at 50 this gives index 2. With the selection at
    // 100 it gives -1, which becomes 0, the first hit.
    const next = matches.findIndex((match) => match.from >= from);
    show(matches, Math.max(next, 0));
    if (matches.length > 0) bringIntoSight(editor, scrollerRef.current, matches[Math.max(next, 0)]!);
  };
  const step = (by: 1 | -1) => {
    const matches = findKey.getState(editor.state)?.matches ?? [];
    if (matches.length === 0) return;
    // Goes round at both ends: of 3 hits, a step back from 0 gives 2 and a step on from 2 gives 0.
    // Adding the length keeps the remainder from being negative.
    const index = (currentIndex + by + matches.length) % matches.length;
    show(matches, index);
    bringIntoSight(editor, scrollerRef.current, matches[index]!);
  };
  const openBar = () => {
    const { from, to } = editor.state.selection;
    const selected = editor.state.doc.textBetween(from, to, "\n").trim();
    // A selection over several blocks contains a line break and could match nothing, as hits stay
    // within one block. Then the former query stays, and it is searched again if the bar was
    // closed, because closing has emptied the hits.
    if (selected && !selected.includes("\n")) {
      setQuery(selected);
      lookFor(selected);
    } else if (!open) lookFor(query);
    setOpen(true);
    setFocusRequest((request) => request + 1);
  };
  const close = () => {
    const found = findKey.getState(editor.state);
    // Taken before `show` empties the hits; the text of this hit is selected below, so that
    // writing can go on there.
    const match = found?.matches[found.activeIndex];
    setOpen(false);
    show([], 0);
    const { tr, doc } = editor.state;
    if (match && match.to <= doc.content.size)
      editor.view.dispatch(
        tr.setSelection(TextSelection.between(doc.resolve(match.from), doc.resolve(match.to))),
      );
    editor.view.focus();
  };
  usePaneActions(editor, { find: openBar });

  const lookAgain = useEffectEvent(() => {
    const matches = findTextMatches(editor.state.doc, query);
    // Keeps the place in the row without scrolling: index 4 becomes 2 when 3 hits are left, and 0
    // when none are.
    show(matches, Math.min(currentIndex, Math.max(matches.length - 1, 0)));
  });
  useEffect(() => {
    if (!open) return undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const changed = ({ transaction }: { transaction: { docChanged: boolean } }) => {
      // Showing hits is a transaction too, but it leaves the document as it is, so it doesn't
      // start another search.
      if (!transaction.docChanged) return;
      clearTimeout(timer);
      timer = setTimeout(() => lookAgain(), AFTER_TYPING_MS);
    };
    editor.on("transaction", changed);
    return () => {
      clearTimeout(timer);
      editor.off("transaction", changed);
    };
  }, [editor, open]);

  return {
    open,
    focusRequest,
    query,
    currentIndex,
    total,
    onQueryChange(words: string) {
      setQuery(words);
      lookFor(words);
    },
    onClose: close,
    onNext: () => step(1),
    onPrevious: () => step(-1),
  };
}
