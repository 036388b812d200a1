/*
 * Turns one table cell into a text field with a toolbar. The field starts from the cell's rich
 * text, or from paragraphs made of its plain text, and gets onSave for handing back HTML. Keys
 * that lead out of the cell end in onMove, so the caller decides which cell comes next. The
 * toolbar is anchored to the table, not to the cell.
 */
import { EditorContent } from "@tiptap/react";
import type { KeyboardEvent, ReactNode, RefObject } from "react";
import { useTranslation } from "react-i18next";
import type { SlideTableCell } from "#protocol/slides/model.ts";
import { readCellStyle } from "#protocol/slides/tables.ts";
import { typedKey } from "#src/ui/ime.ts";
import { TextToolbar } from "../../text/toolbar/textToolbar.tsx";
import { useEditorEvents, useTextEditing } from "../../text/useTextEditing.ts";
import { paragraphsOf } from "./structure.ts";

export interface CellEditorProps {
  cell: SlideTableCell;
  /** The table, above which the tools stand. */
  tableRef: RefObject<HTMLElement | null>;
  onSave: (html: string) => void;
  onMove: (direction: "right" | "left" | "down") => void;
  /** What can be done with the table around the cell. */
  tools: ReactNode;
}

const DEFAULT_SIZE = 14;

/** A cell in which somebody writes. Tab and Enter lead on, Shift+Enter begins a new line. */
export function CellEditor({ cell, tableRef, onSave, onMove, tools }: CellEditorProps) {
  const { t } = useTranslation("kivslide");
  const content = cell.richText ?? paragraphsOf(cell.text);
  // `isReplaced` holds where the words are exactly the translated heading with their own digits
  // put in. If that reads "Column {{index}}", "Column 2" matches and "Column 2b" does not.
  const editor = useTextEditing({
    content,
    initial: content,
    save: onSave,
    label: t("element.type.table"),
    isReplaced: cell.text === t("insert.table.heading", { index: cell.text.replaceAll(/\D/g, "") }),
  });
  const { fontName, fontSize = DEFAULT_SIZE, bold, align } = readCellStyle(cell);

  const events = useEditorEvents(editor);
  const lead = (event: KeyboardEvent) => {
    // The prop set after the spread replaces the handler of the same name in `events`, so it has
    // to be called from here.
    events.onKeyDownCapture(event);
    const key = typedKey(event);
    // In lists, Tab and Enter stay with the editor, which needs them for the items.
    const isInList = editor.isActive("listItem") || editor.isActive("taskItem");
    const leads = key === "Tab" || (key === "Enter" && !event.shiftKey);
    if (!leads || isInList || event.ctrlKey || event.metaKey || event.altKey) return;
    // Stopped while still on its way down, so that the editor doesn't also split the paragraph on
    // Enter and the browser doesn't move the focus on Tab.
    event.preventDefault();
    event.stopPropagation();
    onMove(key === "Enter" ? "down" : event.shiftKey ? "left" : "right");
  };
  return (
    <>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- around the field */}
      <div className="kivslide-cell-text" {...events} onKeyDownCapture={lead}>
        <EditorContent editor={editor} />
      </div>
      <TextToolbar
        editor={editor}
        anchorRef={tableRef}
        defaults={{ fontName, fontSize, isBold: bold ?? false, align }}
      >
        {tools}
      </TextToolbar>
    </>
  );
}
