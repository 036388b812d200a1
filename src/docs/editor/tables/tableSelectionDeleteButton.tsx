/*
 * Offers a delete button in the toolbar while whole rows or whole columns are selected, but not
 * the whole table. `deletableLines` decides this from the editor's state, both for showing the
 * button and again at the click. The preview is just a class on the editor's element, switched
 * outside React, so it has to be taken off by hand whenever the button goes.
 */
import type { Editor } from "@tiptap/core";
import type { Selection } from "@tiptap/pm/state";
import { CellSelection, selectedRect } from "@tiptap/pm/tables";
import { useEditorState } from "@tiptap/react";
import { Trash2 } from "lucide-react";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { ToolbarItem, ToolbarLine } from "#src/ui/toolbar.tsx";
import type { TableLine } from "./insertion.ts";

export interface TableSelectionDeleteButtonProps {
  editor: Editor;
  active?: boolean;
}

const PREVIEW = "kivdoc-table-delete-preview";

/** Deletes the rows or columns that are selected as a whole. Under the pointer it shows in the table what would go. */
export function TableSelectionDeleteButton({ editor, active = true }: TableSelectionDeleteButtonProps) {
  const { t } = useTranslation("kivdoc");
  const kind = useEditorState({
    editor,
    // Gives a plain string or null, so the button is rendered anew only when the answer changes,
    // not on each step of a selection.
    selector: () => (active && editor.isEditable ? deletableLines(editor) : null),
  });
  const preview = (isShown: boolean) => editor.view.dom.classList.toggle(PREVIEW, isShown);
  // A button that vanishes under the pointer gets no mouse leave event, so the cleanup takes the
  // preview off when `kind` changes or the component goes. A destroyed editor has no view left to
  // clean up.
  useEffect(() => {
    if (!kind) return undefined;
    return () => {
      if (!editor.isDestroyed) editor.view.dom.classList.remove(PREVIEW);
    };
  }, [editor, kind]);
  if (!kind) return null;
  const label =
    kind === "col" ? t("tableChrome.deleteColumn", "删除此列") : t("tableChrome.deleteRow", "删除此行");
  return (
    <>
      <ToolbarLine />
      <ToolbarItem>
        <IconButton
          label={label}
          title={label}
          data-testid="kivdoc-table-selection-delete"
          className="kivdoc-table-selection-delete hover:text-danger"
          onMouseDown={(event) => event.preventDefault()}
          onMouseEnter={() => preview(true)}
          onMouseLeave={() => preview(false)}
          onClick={() => {
            const lines = deletableLines(editor);
            const chain = editor.chain().focus();
            // The preview stays if nothing could be deleted, as the pointer is still on the
            // button.
            const isDone = lines && (lines === "col" ? chain.deleteColumn() : chain.deleteRow()).run();
            if (isDone) preview(false);
          }}
        >
          <Trash2 size={16} />
        </IconButton>
      </ToolbarItem>
    </>
  );
}

/** Which lines are selected from end to end; nothing when no others would be left. */
function deletableLines({ state }: Editor): TableLine | null {
  const kind = selectedLines(state.selection);
  if (!kind) return null;
  const { map, top, bottom, left, right } = selectedRect(state);
  // `right` and `bottom` lie one past the last selected line: columns 0 and 1 of 3 give 2 - 0 = 2,
  // so one column would be left and deleting is offered.
  const isAll = kind === "col" ? right - left === map.width : bottom - top === map.height;
  return isAll ? null : kind;
}

function selectedLines(selection: Selection): TableLine | null {
  if (!(selection instanceof CellSelection)) return null;
  // A selection that reaches from end to end both ways is the whole table and counts as neither
  // rows nor columns.
  if (selection.isColSelection()) return selection.isRowSelection() ? null : "col";
  return selection.isRowSelection() ? "row" : null;
}
