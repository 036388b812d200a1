import { type Editor, Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { type EditorState, Plugin, PluginKey, type Transaction } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";
import type { CommentThreadRecord } from "#protocol/api/document.ts";
import i18n from "#src/services/i18n.ts";
import { paneAction } from "../editor/paneActions.ts";
import { resolveCommentAnchor } from "./resolveAnchor.ts";
import type { TextRange } from "./textRange.ts";

/** As much of a thread as its mark in the text needs. */
export type MarkedThread = Pick<CommentThreadRecord, "id" | "scope" | "status" | "anchor">;

interface CommentMarks {
  threads: readonly MarkedThread[];
  /** The thread whose words are marked also when it is resolved. */
  activeId: string | null;
  /** Where those stand that have a place; they move along with what is written. */
  ranges: ReadonlyMap<string, TextRange>;
  decorations: DecorationSet;
}

const NOTHING: CommentMarks = {
  threads: [],
  activeId: null,
  ranges: new Map(),
  decorations: DecorationSet.empty,
};

const key = new PluginKey<CommentMarks>("kivdocComments");

/** Marks in the text what people have commented on. */
export const commentMarks = Extension.create({
  name: "commentMarks",
  addProseMirrorPlugins() {
    const { editor } = this;
    return [
      new Plugin<CommentMarks>({
        key,
        state: {
          init: () => NOTHING,
          apply(tr, marks, state) {
            const change = tr.getMeta(key) as Partial<CommentMarks> | undefined;
            if (change) return withMarks(tr.doc, { ...marks, ...change }, state);
            return tr.docChanged && marks.ranges.size > 0 ? moved(tr, marks) : marks;
          },
        },
        props: {
          decorations: (state) => key.getState(state)?.decorations,
          handleDOMEvents: {
            click(view, { target, ctrlKey, metaKey }) {
              const mark = target instanceof Element ? target.closest<HTMLElement>(MARK) : null;
              const id = mark?.dataset["commentThreadId"];
              // a link in it opens as it does elsewhere
              if (!id || ctrlKey || metaKey || id === key.getState(view.state)?.activeId) return false;
              paneAction(editor, "openComment")?.(id);
              return true;
            },
          },
        },
      }),
    ];
  },
});

/** Finds the marks in the page. */
export const MARK = "[data-comment-thread-id]";

/** Shows these threads in the place of those that were shown before. */
export const setCommentDecorationThreads = (
  editor: Editor,
  threads: readonly MarkedThread[],
  activeId: string | null,
) => change(editor, { threads, activeId });

/** Looks once more for those threads whose words were gone. */
export function showAgain(editor: Editor): void {
  const { threads, ranges } = key.getState(editor.state) ?? NOTHING;
  if (threads.some(({ id, scope }) => scope !== "document" && !ranges.has(id))) change(editor, {});
}

const change = (editor: Editor, marks: Partial<CommentMarks>) =>
  editor.view.dispatch(editor.state.tr.setMeta(key, marks).setMeta("addToHistory", false));

/** Those threads that have a place in the text, with the anchors by which it was found. */
export const markedThreads = (state: EditorState): (MarkedThread & { range: TextRange })[] => {
  const { threads, ranges } = key.getState(state) ?? NOTHING;
  return threads.flatMap((thread) => {
    const range = ranges.get(thread.id);
    return range ? [{ ...thread, range }] : [];
  });
};

/** Where a thread's words stand; nothing for one on the whole document, and for one whose words are gone. */
export const placeOfThread = (state: EditorState, threadId: string): TextRange | undefined =>
  key.getState(state)?.ranges.get(threadId);

/** The threads that have a place, from top to bottom. */
export const threadsInOrder = (state: EditorState): string[] =>
  [...(key.getState(state)?.ranges ?? [])]
    .sort(([, one], [, other]) => one.from - other.from || one.to - other.to)
    .map(([id]) => id);

/** The thread at a place in the text; of several the one with the fewest words. */
export function threadAt(state: EditorState, place: number): string | undefined {
  const marks = key.getState(state) ?? NOTHING;
  const around = [...marks.ranges].filter(([, { from, to }]) => from <= place && place <= to);
  return around.sort(([, one], [, other]) => one.to - one.from - (other.to - other.from))[0]?.[0];
}

/** The marks in the text. Nothing is looked for anew that stands where it stood. */
function withMarks(doc: Node, marks: CommentMarks, state: EditorState): CommentMarks {
  const before = new Map(key.getState(state)?.threads.map(({ id, anchor }) => [id, JSON.stringify(anchor)]));
  const ranges = new Map<string, TextRange>();
  for (const { id, scope, anchor } of marks.threads) {
    if (scope === "document") continue;
    const known = before.get(id) === JSON.stringify(anchor) ? marks.ranges.get(id) : undefined;
    const range = known ?? resolveCommentAnchor(doc, anchor, state);
    if (range) ranges.set(id, range);
  }
  return { ...marks, ranges, decorations: draw(doc, marks, ranges) };
}

function moved(tr: Transaction, marks: CommentMarks): CommentMarks {
  const { doc, mapping } = tr;
  const ranges = new Map<string, TextRange>();
  let isRedrawn = false;
  for (const { id, scope, anchor } of marks.threads) {
    const before = marks.ranges.get(id);
    if (!before) continue;
    // what is written right beside the words doesn't belong to them
    const after = { from: mapping.map(before.from, 1), to: mapping.map(before.to, -1) };
    const isStill =
      scope === "block" ? after.to - after.from === before.to - before.from : after.from < after.to;
    const range = isStill ? after : resolveCommentAnchor(doc, anchor);
    if (range) ranges.set(id, range);
    isRedrawn ||= !isStill;
  }
  const decorations = isRedrawn ? draw(doc, marks, ranges) : marks.decorations.map(mapping, doc);
  return { ...marks, ranges, decorations };
}

function draw(
  doc: Node,
  { threads, activeId }: CommentMarks,
  ranges: ReadonlyMap<string, TextRange>,
): DecorationSet {
  const marks = threads.flatMap(({ id, scope, status }) => {
    const range = ranges.get(id);
    if (!range || (status === "resolved" && id !== activeId)) return [];
    const look = { class: id === activeId ? "kivdoc-comment is-active" : "kivdoc-comment", [ATTRIBUTE]: id };
    const { from, to } = range;
    if (scope !== "block") return Decoration.inline(from, to, look);
    const node = Decoration.node(from, to, look);
    if (doc.nodeAt(from)?.isInline) return node;
    return [node, Decoration.widget(from, () => drawBadge(id), { side: -1, key: `comment-badge-${id}` })];
  });
  return DecorationSet.create(doc, marks);
}

const ATTRIBUTE = "data-comment-thread-id";

function drawBadge(threadId: string): HTMLElement {
  const badge = document.createElement("span");
  badge.className = "kivdoc-comment-badge";
  badge.contentEditable = "false";
  badge.setAttribute(ATTRIBUTE, threadId);
  badge.textContent = i18n.t("record:comments.title", "评论");
  return badge;
}
