import { createDocument } from "@tiptap/core";
import { Selection } from "@tiptap/extensions";
import type { Node } from "@tiptap/pm/model";
import { type Editor, useEditor } from "@tiptap/react";
import { type KeyboardEvent, type SyntheticEvent, useEffect, useEffectEvent, useRef } from "react";
import { takeTypedAhead } from "#src/ui/typedAhead.ts";
import { useDeck } from "../store/deckScope.tsx";
import { goThroughSteps } from "../store/editInStep.ts";
import { FLUSH_TEXT_EVENT } from "./flushEvent.ts";
import { mergeTexts, turnInto } from "./mergeTexts.ts";
import { buildSlideRichTextExtensions } from "./richTextExtensions.ts";
import { storedHtml } from "./storedHtml.ts";

const QUIET_MS = 600;

export interface TextEditingOptions {
  /** What the deck has. */
  content: string;
  /** The text with which the editor begins. */
  initial: string;
  /** Puts the words into the deck; they are a step to undo already. */
  save: (html: string) => void;
  /** What is written there, as screen readers say it. */
  label: string;
  /** Whether the first letter takes the place of all that stands there. */
  isReplaced?: boolean;
  /**
   * Called after each change, also of others. What is written into the deck for it by `follow` goes back with the
   * words.
   */
  onChanged?: ((follow: (write: () => void) => void) => void) | undefined;
}

/**
 * The one editor for words on a page: in boxes, shapes and cells. They get into the deck when the person pauses, at
 * `FLUSH_TEXT_EVENT`, and when the editor goes. What gets there from elsewhere meanwhile is put together with them.
 */
export function useTextEditing({
  content,
  initial,
  save,
  label,
  isReplaced = false,
  onChanged,
}: TextEditingOptions): Editor {
  const { store, history } = useDeck();
  /** What is known to be in the deck, and what was typed last. */
  const committed = useRef(content);
  const pending = useRef<string>(undefined);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  /** The text that both the deck and this editor had last. */
  const common = useRef<Node>(undefined);
  /** Whether something that follows from the words is in the deck before them. */
  const hasBegun = useRef(false);
  /** Whether the deck has other words, which wait until an input method has ended its own. */
  const isBehind = useRef(false);

  const editor = useEditor({
    extensions: [
      ...buildSlideRichTextExtensions(),
      // while the keyboard is in a menu of the toolbar
      Selection.configure({ className: "kivslide-selection" }),
    ],
    content: initial,
    shouldRerenderOnTransaction: false,
    editorProps: {
      attributes: {
        class: "kivslide-text-editor",
        role: "textbox",
        "aria-multiline": "true",
        "aria-label": label,
      },
    },
  });

  const begin = () => {
    const { presentation } = store.getState();
    if (hasBegun.current) history.getState().joinStep();
    else if (presentation) history.getState().pushSnapshot(presentation.pages);
  };
  const follow = (write: () => void) => {
    begin();
    hasBegun.current = true;
    write();
  };
  const takeIn = useEffectEvent(() => {
    isBehind.current = false;
    const { state, schema, options } = editor;
    const theirs = createDocument(initial, schema, options.parseOptions);
    const merged = mergeTexts(common.current ?? theirs, theirs, state.doc);
    committed.current = content;
    common.current = theirs;
    if (!merged.eq(state.doc)) {
      // the person takes back only what they have written here
      const change = turnInto(state.tr, merged).setMeta("addToHistory", false).setMeta("preventUpdate", true);
      editor.view.dispatch(change);
      onChanged?.(follow);
    }
    if (pending.current !== undefined) pending.current = storedHtml(editor.state.doc);
  });
  const commit = useEffectEvent((isPause = false) => {
    clearTimeout(timer.current);
    timer.current = undefined;
    if (isBehind.current && !editor.isDestroyed) {
      if (isPause && editor.view.composing) return;
      takeIn();
    }
    const typed = pending.current;
    pending.current = undefined;
    const isSame = typed === undefined || typed === committed.current;
    if (!isSame) begin();
    hasBegun.current = false;
    if (isSame) return;
    committed.current = typed;
    common.current = editor.state.doc;
    save(typed);
  });
  const pause = useEffectEvent(() => {
    clearTimeout(timer.current);
    timer.current = setTimeout(() => commit(true), QUIET_MS);
  });
  const changed = useEffectEvent(() => {
    pending.current = storedHtml(editor.state.doc);
    pause();
    onChanged?.(follow);
  });
  useEffect(() => {
    common.current ??= editor.state.doc;
    const hear = () => changed();
    const flush = () => commit();
    const endWord = () => isBehind.current && pause();
    const { dom } = editor.view;
    editor.on("update", hear);
    dom.addEventListener("compositionend", endWord);
    window.addEventListener(FLUSH_TEXT_EVENT, flush);
    return () => {
      editor.off("update", hear);
      dom.removeEventListener("compositionend", endWord);
      window.removeEventListener(FLUSH_TEXT_EVENT, flush);
      commit();
    };
  }, [editor]);

  const caret = useRef<"all" | "end">(isReplaced ? "all" : "end");
  useEffect(() => {
    const focus = () => {
      if (editor.isDestroyed || editor.isFocused) return;
      editor.commands.focus(caret.current, { scrollIntoView: false });
      caret.current = "end";
      // the command waits for the next frame
      editor.view.focus();
    };
    // at once, so that no letter gets lost that follows the key by which the person came
    focus();
    const typed = takeTypedAhead();
    if (typed) editor.view.dispatch(editor.state.tr.insertText(typed));
    const frame = requestAnimationFrame(focus);
    // once more, after whatever the press that began it does with the focus
    const again = setTimeout(focus);
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(again);
    };
  }, [editor]);

  useEffect(() => {
    if (content === committed.current || editor.isDestroyed) return;
    if (editor.view.composing) isBehind.current = true;
    else takeIn();
  }, [content, editor]);

  return editor;
}

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** Handles events of the element around an editor: what happens in it is no gesture on the page. */
export function useEditorEvents(editor: Editor) {
  const deck = useDeck();
  return {
    "data-canvas-ui": "true",
    onMouseDown: stop,
    onPointerDown: stop,
    onClick: stop,
    onDoubleClick: stop,
    onKeyDownCapture(event: KeyboardEvent) {
      const way = wayOf(event);
      if (!way || editor.can()[way]()) return;
      // nothing is left to take back in the text: what was done before on the page comes next
      event.preventDefault();
      event.stopPropagation();
      deck.store.getState().setEditing(null);
      goThroughSteps(deck, way);
    },
    onKeyDown(event: KeyboardEvent) {
      if (event.key !== "Escape" && !wayOf(event)) event.stopPropagation();
    },
  };
}

function wayOf({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent): "undo" | "redo" | undefined {
  if (!ctrlKey && !metaKey) return undefined;
  if (/^z$/i.test(key)) return shiftKey ? "redo" : "undo";
  return /^y$/i.test(key) ? "redo" : undefined;
}
