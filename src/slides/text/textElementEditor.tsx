/*
 * Shows a Tiptap editor in a text box of a slide, with its toolbar. Written words go through
 * useTextEditing to saveWords, while its onChanged callback measures the box and, where needed,
 * writes a new length to the store. The length is the height, or the width for vertical text.
 */
import { EditorContent } from "@tiptap/react";
import { useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { SlideTextElement } from "#protocol/slides/model.ts";
import { isUnwritten } from "#protocol/slides/unwritten.ts";
import { keepInColumns, useKeptColumns } from "../elements/text/columns.ts";
import { boxWithLength, naturalLength } from "../elements/text/fit.ts";
import { getTextBoxStyle } from "../elements/text/textBoxStyle.ts";
import { useDeck } from "../store/deckScope.tsx";
import { normalizeTextContentHtml } from "./looseText.ts";
import { TextToolbar } from "./toolbar/textToolbar.tsx";
import { useSavedWords } from "./useSavedWords.ts";
import { useEditorEvents, useTextEditing } from "./useTextEditing.ts";

export interface TextElementEditorProps {
  element: SlideTextElement;
}

/**
 * Differences in length up to this are ignored, so that tiny deviations in measuring don't write
 * to the deck.
 */
const NOTICED_PX = 1;

/** A text box in which somebody writes. */
export function TextElementEditor({ element }: TextElementEditorProps) {
  const { t } = useTranslation("kivslide");
  const { store } = useDeck();
  const box = useRef<HTMLDivElement>(null);
  const { id, content, autoFit, columns, vertical = false } = element;
  const side = vertical ? "width" : "height";
  // The length that the next measurement is compared with; a new element from the store sets it
  // again, for instance after a resize.
  const known = useRef(element[side]);
  useEffect(() => void (known.current = element[side]), [element, side]);

  useKeptColumns(box, columns !== undefined && !autoFit, vertical);
  const saveWords = useSavedWords(element);

  /** The box grows and shrinks with its words; one of a fixed size only grows, where some would be cut off. */
  const fit = (follow: (write: () => void) => void) => {
    // Shrinking text adapts to its box, so the box keeps its length.
    if (autoFit === "shrink" || !box.current) return;
    if (columns && !autoFit && !keepInColumns(box.current, vertical)) return;
    const length = naturalLength(box.current, vertical);
    const more = length - known.current;
    // With a known length of 100, a measured 90 gives -10: a box that fits itself is written, one
    // of a fixed size is not. At 112 both are.
    if ((autoFit ? Math.abs(more) : more) <= NOTICED_PX) return;
    // Set before the write, so that a call before the next render doesn't ask for the same length
    // again.
    known.current = length;
    // The write is handed over and not run here; the caller of fit decides when it happens.
    follow(() => store.getState().updateElement(id, boxWithLength(element, length)));
  };
  const editor = useTextEditing({
    content,
    initial: normalizeTextContentHtml(content) ?? "",
    label: t("element.type.text"),
    isReplaced: isUnwritten(content),
    save: (html) => saveWords({ content: html }),
    onChanged: fit,
  });

  return (
    <>
      <div
        ref={box}
        id={`kivslide-text-${id}`}
        {...useEditorEvents(editor)}
        style={getTextBoxStyle(element, true)}
      >
        <EditorContent editor={editor} />
      </div>
      <TextToolbar
        editor={editor}
        anchorRef={box}
        defaults={{
          fontName: element.defaultFontName,
          fontSize: element.defaultFontSize,
          isBold: element.defaultFontWeight === "bold",
          align: element.defaultTextAlign,
        }}
      />
    </>
  );
}
