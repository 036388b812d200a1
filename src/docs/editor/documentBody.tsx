import type { Editor } from "@tiptap/core";
import { useEditorState } from "@tiptap/react";
import { type ReactNode, type RefObject, use, useEffect, useLayoutEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { LinkContext } from "#src/ui/linkContext.ts";
import { followWithinText, WHOLE_TEXT } from "#src/ui/markdown.tsx";
import { BlockHandle } from "./blocks/blockHandle.tsx";
import { CodeLanguage } from "./codeLanguage.tsx";
import "./document.css";
import { FormulaEditor } from "./formulas/formulaEditor.tsx";
import { usePaneActions } from "./paneActions.ts";
import { ImageBubbleMenu } from "./selection/docBubbleMenu.tsx";
import { ReaderMenu, SelectionMenu } from "./selection/selectionMenu.tsx";
import { SlashMenu } from "./slash/slashMenu.tsx";
import { TableChrome } from "./tables/tableChrome.tsx";

export interface DocumentBodyProps {
  editor: Editor;
  /** The editor's own, which lives longer than this pane. */
  element: HTMLElement;
  /** What scrolls and has a position: cover, title and text. The handles follow the pointer in all of it. */
  scrollerRef: RefObject<HTMLElement | null>;
  /** Tools for selected words, after their marks: `ToolbarItem`s. */
  selectionTools?: ReactNode;
  /** Tools for the selected picture. */
  imageTools?: ReactNode;
}

/** The text of a document, with all that appears at its words and blocks. It is as wide as its column. */
export function DocumentBody({
  editor,
  element,
  scrollerRef,
  selectionTools,
  imageTools,
}: DocumentBodyProps) {
  const { t } = useTranslation("kivdoc");
  const openElsewhere = use(LinkContext);
  const column = useRef<HTMLDivElement>(null);
  const place = useRef<HTMLDivElement>(null);
  const openLink = (address: string, isOutside?: boolean) =>
    address.startsWith("#")
      ? followWithinText(place.current!, address.slice(1))
      : openElsewhere(address, isOutside);
  const isEditable = useEditorState({ editor, selector: () => editor.isEditable });
  usePaneActions(editor, { openLink });
  useLayoutEffect(() => {
    // never taken out again: frames and tables in it would load anew
    if (element.parentElement !== place.current) place.current!.append(element);
  }, [element]);
  const [name, hint] = [t("documentText", "文档正文"), t("editorPlaceholder", "输入 '/' 触发命令...")];
  useEffect(() => {
    editor.view.dom.setAttribute("aria-label", name);
    editor.view.dom.style.setProperty("--hint", JSON.stringify(hint));
  }, [editor, name, hint]);

  const tools = { editor, boundaryRef: scrollerRef };
  return (
    <LinkContext value={openLink}>
      <div ref={column} className="relative">
        <div ref={place} {...WHOLE_TEXT} />
        {!isEditable && selectionTools && <ReaderMenu {...tools}>{selectionTools}</ReaderMenu>}
        {isEditable && (
          <>
            <BlockHandle {...tools} columnRef={column} />
            <TableChrome {...tools} columnRef={column} />
            <CodeLanguage editor={editor} columnRef={column} />
            <SlashMenu editor={editor} columnRef={column} />
            <SelectionMenu {...tools}>{selectionTools}</SelectionMenu>
            {imageTools && <ImageBubbleMenu {...tools}>{imageTools}</ImageBubbleMenu>}
            <FormulaEditor editor={editor} />
          </>
        )}
      </div>
    </LinkContext>
  );
}
