import type { Editor } from "@tiptap/core";
import { Selection } from "@tiptap/pm/state";
import { type KeyboardEvent, type RefObject, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { useStore } from "zustand";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { typedKey } from "#src/ui/ime.ts";
import { toast } from "#src/ui/toast.tsx";
import type { DocumentSession } from "../session/session.ts";

export interface DocumentTitleProps {
  session: DocumentSession;
  canEdit: boolean;
  titleRef: RefObject<HTMLTextAreaElement | null>;
}

const SAVE_AFTER_MS = 600;

/** What the document is called. It is saved while the person writes, but never in the middle of a word's letters. */
export function DocumentTitle({ session, canEdit, titleRef }: DocumentTitleProps) {
  const { t } = useTranslation("kivdoc");
  const saved = useStore(session.store, ({ document }) => document?.title ?? "");
  /** What the person writes as title; what others call the document meanwhile comes afterwards. */
  const [written, setWritten] = useState<string | null>(null);
  const [saver] = useState(() => createTitleSaver(session));
  useEffect(() => saver.flush, [saver]);
  const change = (text: string, isComposing: boolean) => {
    // a name has one line
    const title = text.replace(/\s*\n\s*/g, " ");
    setWritten(title);
    saver.change(title, isComposing);
  };
  const goOn = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    const { selectionStart, value } = event.currentTarget;
    const key = typedKey(event);
    if (key !== "Enter" && !(key === "ArrowDown" && selectionStart === value.length)) return;
    event.preventDefault();
    const { state, view, isEditable } = session.editor;
    const { tr, doc, schema } = state;
    // nobody can write in a formula or a page that stands there first
    const needsLine = key === "Enter" && isEditable && doc.firstChild?.isLeaf;
    if (needsLine) tr.insert(0, schema.nodes["paragraph"]!.create());
    view.dispatch(tr.setSelection(Selection.atStart(tr.doc)).scrollIntoView());
    // at once: `commands.focus` would leave the next letters to the title
    view.focus();
  };

  return (
    <textarea
      ref={titleRef}
      rows={1}
      maxLength={255}
      readOnly={!canEdit}
      aria-label={t("title", "标题")}
      placeholder={t("untitledDocument", "未命名文档")}
      value={written ?? saved}
      onChange={({ target, nativeEvent }) =>
        change(target.value, (nativeEvent as InputEvent).isComposing === true)
      }
      onCompositionEnd={({ currentTarget }) => change(currentTarget.value, false)}
      onBlur={() => {
        saver.flush();
        setWritten(null);
      }}
      onKeyDown={goOn}
      className="block field-sizing-content w-full resize-none bg-transparent text-[30px] leading-[38px] font-semibold text-pretty outline-none [unicode-bidi:plaintext] placeholder:text-faint"
    />
  );
}

function createTitleSaver(session: DocumentSession) {
  let waiting: string | undefined;
  let timer: ReturnType<typeof setTimeout>;
  const flush = () => {
    clearTimeout(timer);
    const title = waiting?.trim();
    waiting = undefined;
    if (title === undefined || title === session.store.getState().document?.title) return;
    session
      .update({ title })
      .catch((error: unknown) =>
        toast.error(failureText(error, i18n.t("kivdoc:renameFailed", "重命名失败"))),
      );
  };
  return {
    change(title: string, isComposing: boolean) {
      clearTimeout(timer);
      waiting = title;
      if (!isComposing) timer = setTimeout(flush, SAVE_AFTER_MS);
    },
    flush,
  };
}

/** Leads up from the first line of the text to the title, as if both were one. */
export function useWayToTitle(editor: Editor, titleRef: RefObject<HTMLTextAreaElement | null>): void {
  useEffect(() => {
    const { dom } = editor.view;
    const goUp = (event: globalThis.KeyboardEvent) => {
      const { $from, empty } = editor.state.selection;
      const isFirst = empty && $from.depth > 0 && $from.index(0) === 0;
      if (event.key !== "ArrowUp" || event.isComposing || event.defaultPrevented || !isFirst) return;
      if (!editor.view.endOfTextblock("up")) return;
      event.preventDefault();
      titleRef.current?.focus();
    };
    dom.addEventListener("keydown", goUp);
    return () => dom.removeEventListener("keydown", goUp);
  }, [editor, titleRef]);
}
