/*
 * Keeps the hits of a search in the editor's state and draws them as inline decorations, so the
 * document itself stays untouched. New hits arrive as metadata on a transaction made by
 * `showFound` and replace the former ones as a whole. Between searches an edit moves the
 * decorations along with the text, while the stored positions wait for the next search.
 */
import { Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Plugin, PluginKey, type Transaction } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";
import type { FindMatch } from "./findTextMatches.ts";

export interface FindState {
  matches: readonly FindMatch[];
  /** The one in question. */
  activeIndex: number;
  decorations: DecorationSet;
}

export type Found = Pick<FindState, "matches" | "activeIndex">;

const NOTHING: FindState = { matches: [], activeIndex: 0, decorations: DecorationSet.empty };

export const findKey = new PluginKey<FindState>("kivdocFind");

/** Marks what a search has found. What to search for, its owner decides. */
export const Find = Extension.create({
  name: "kivdocFind",
  addProseMirrorPlugins: () => [
    new Plugin<FindState>({
      key: findKey,
      state: {
        init: () => NOTHING,
        apply(tr, state) {
          const found = tr.getMeta(findKey) as Found | undefined;
          // Drawn on `tr.doc`, so the positions must belong to the document as this transaction
          // leaves it.
          if (found) return { ...found, decorations: markMatches(tr.doc, found) };
          if (!tr.docChanged || state.matches.length === 0) return state;
          // Moves the drawn marks only; `matches` keeps its old positions until somebody sends new
          // ones.
          return { ...state, decorations: state.decorations.map(tr.mapping, tr.doc) };
        },
      },
      props: { decorations: (state) => findKey.getState(state)?.decorations },
    }),
  ],
});

/**
 * Adds to the given transaction and leaves dispatching to the caller. An empty list of matches
 * removes the marks.
 */
export const showFound = (tr: Transaction, found: Found) =>
  tr.setMeta(findKey, found).setMeta("addToHistory", false);

function markMatches(doc: Node, { matches, activeIndex }: Found): DecorationSet {
  return DecorationSet.create(
    doc,
    matches.map(({ from, to }, index) =>
      Decoration.inline(from, to, {
        class: index === activeIndex ? "kivdoc-found is-active" : "kivdoc-found",
      }),
    ),
  );
}
