/*
 * Shows a Tiptap editor inside the text box of a shape, with the text toolbar anchored to it.
 * Written words come from useTextEditing to the save callback, which joins them with the shape's
 * newest text in the store and passes the result to saveWords. Editing ends when focus moves to an
 * element that is neither in the box nor in the canvas controls.
 */
import { EditorContent } from "@tiptap/react";
import { type FocusEvent, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { SlideShapeElement, SlideShapeText } from "#protocol/slides/model.ts";
import { pointsOf } from "#protocol/slides/units.ts";
import { ShapeTextBox } from "../elements/shapes/shapeText.tsx";
import { useDeck } from "../store/deckScope.tsx";
import { normalizeTextContentHtml } from "./looseText.ts";
import { TextToolbar } from "./toolbar/textToolbar.tsx";
import { useSavedWords } from "./useSavedWords.ts";
import { useEditorEvents, useTextEditing } from "./useTextEditing.ts";

export interface ShapeTextEditorProps {
  element: SlideShapeElement;
  text: SlideShapeText;
}

/** The words of a shape, in which somebody writes. */
export function ShapeTextEditor({ element, text }: ShapeTextEditorProps) {
  const { t } = useTranslation("kivslide");
  const { store } = useDeck();
  const box = useRef<HTMLDivElement>(null);
  const { id } = element;
  const saveWords = useSavedWords(element);
  const editor = useTextEditing({
    content: text.content,
    initial: normalizeTextContentHtml(text.content) ?? "",
    label: t("property.style.shapeText.title"),
    save(content) {
      const shape = store
        .getState()
        .currentPage()
        ?.elements.find((each) => each.id === id);
      // others may have changed how it looks
      const current = shape?.type === "shape" ? shape.text : undefined;
      // Later spreads win: if the prop says align "left" and the store "center", "center" is saved
      // with the new words. Without a shape of this id on the current page, the prop's values are
      // used.
      saveWords({ text: { ...text, ...current, content } });
    },
  });
  // Blur bubbles in React, so moves inside the box arrive here as well. With no relatedTarget, as
  // when the window loses focus, editing goes on.
  const leave = ({ currentTarget, relatedTarget }: FocusEvent) => {
    const isElsewhere =
      relatedTarget instanceof Element &&
      !currentTarget.contains(relatedTarget) &&
      !relatedTarget.closest("[data-canvas-ui], [data-radix-popper-content-wrapper]");
    // Another element may be in editing by now, and clearing without this check would end that
    // one.
    if (isElsewhere && store.getState().editingElementId === id) store.getState().setEditing(null);
  };

  return (
    <>
      <div ref={box} {...useEditorEvents(editor)} onBlur={leave} style={{ position: "absolute", inset: 0 }}>
        <ShapeTextBox element={element} text={text}>
          <div className={`kivslide-shape-text kivslide-shape-text-${id}`}>
            <EditorContent editor={editor} />
          </div>
        </ShapeTextBox>
      </div>
      <TextToolbar
        editor={editor}
        anchorRef={box}
        defaults={{ fontName: text.defaultFontName, fontSize: pointsOf(element), align: text.align }}
      />
    </>
  );
}
