/*
 * Draws the bar of the grid. Its left side switches between the query controls of the view and the
 * actions for chosen rows, while search, undo and adding a record stay at the right. The bar
 * changes no records itself: clicks go to the grid body through its handle, to the chat or to the
 * undo command.
 */
import { MessageSquareShare, Plus, Redo2, Trash2, Undo2 } from "lucide-react";
import { type RefObject, use } from "react";
import { useTranslation } from "react-i18next";
import { PanePlace } from "#src/shell/panePlace.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import type { FoundCells } from "#src/tables/data/search.ts";
import { QueryBar } from "#src/tables/panels/queryBar.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import type { SelectionValue } from "../engine/types.ts";
import type { GridBodyHandle } from "./gridBody.tsx";
import { GridSearch } from "./gridSearch.tsx";
import { countRows, selectedRows } from "./selectedCells.ts";
import { sendToChat } from "./sendToChat.ts";
import { useTableUndo } from "./useTableUndo.ts";

interface GridBarProps {
  /**
   * Passed on to the search and the undo buttons, whose hooks need to know whether this pane is
   * the active one.
   */
  isPaneActive: boolean;
  selection: SelectionValue;
  /**
   * Null while no body is mounted. It is read only at the click and checked there, so a click
   * without a body does nothing.
   */
  bodyRef: RefObject<GridBodyHandle | null>;
  onFound: (found: FoundCells | null) => void;
}

/** What the view asks for, or what can be done with the chosen rows; at the right what concerns all of them. */
export function GridBar({ isPaneActive, selection, bodyRef, onFound }: GridBarProps) {
  const { t } = useTranslation("table");
  // Decides on adding, undoing and deleting. Search and sending to the chat do not need this
  // right.
  const mayChange = useTable(({ rights }) => rights.records);
  // A selection of rows can have no ranges left. It then counts as nothing chosen, and the query
  // controls come back.
  const hasRows = selection.type === "Rows" && selection.ranges.length > 0;
  return (
    <div className="@container/grid flex h-9 shrink-0 items-center gap-2 px-3 select-none">
      <div className="flex min-w-0 flex-1 items-center overflow-clip">
        {hasRows ? <SelectedRows selection={selection} bodyRef={bodyRef} /> : <QueryBar />}
      </div>
      <GridSearch isPaneActive={isPaneActive} onFound={onFound} />
      {mayChange && <UndoButtons isPaneActive={isPaneActive} />}
      {mayChange && (
        <Button
          variant="ghost"
          icon={<Plus size={16} />}
          aria-label={t("toolbar.addRecord", "添加记录")}
          onClick={() => bodyRef.current?.addRow()}
        >
          <span className="@max-[680px]/grid:hidden">{t("toolbar.addRecord", "添加记录")}</span>
        </Button>
      )}
    </div>
  );
}

/**
 * Offers what can be done with whole rows. Deleting only opens the question in the overlay, and
 * sending asks the body for its place at the click, so that it works on the grid as it shows then.
 */
function SelectedRows({ selection, bodyRef }: Pick<GridBarProps, "selection" | "bodyRef">) {
  const { t } = useTranslation("table");
  const { rows } = useTableSurface();
  const mayChange = useTable(({ rights }) => rights.records);
  // Null outside a pane. There is then no place to send from, and the button is left out.
  const pane = use(PanePlace);
  // Worked out against the present number of rows, so the count follows when rows come or go.
  const count = countRows(selectedRows(selection, rows.count));
  return (
    <>
      <span className="px-2 whitespace-nowrap text-muted">
        {t("toolbar.selectedRows", "已选 {{count}} 行", { count })}
      </span>
      {pane && (
        <Button
          variant="ghost"
          icon={<MessageSquareShare size={16} />}
          onClick={() => bodyRef.current && void sendToChat(bodyRef.current.place(), selection, pane)}
        >
          {t("menu.sendToChat", "添加到对话")}
        </Button>
      )}
      {mayChange && (
        <Button
          variant="ghost"
          icon={<Trash2 size={16} />}
          onClick={() => bodyRef.current?.open({ kind: "deleteRecords", selection })}
        >
          {t("common:delete", "删除")}
        </Button>
      )}
    </>
  );
}

/**
 * Takes its state from the table and not from the grid. Both buttons are disabled while a step is
 * running, so a second click cannot start another before the first is done.
 */
function UndoButtons({ isPaneActive }: { isPaneActive: boolean }) {
  const { t } = useTranslation("table");
  const { canUndo, canRedo, isBusy } = useTable((state) => state.undo);
  const go = useTableUndo(isPaneActive);
  return (
    <>
      <IconButton
        label={t("toolbar.undo", "撤销")}
        disabled={!canUndo || isBusy}
        onClick={() => void go("undo")}
      >
        <Undo2 size={16} />
      </IconButton>
      <IconButton
        label={t("toolbar.redo", "重做")}
        disabled={!canRedo || isBusy}
        onClick={() => void go("redo")}
      >
        <Redo2 size={16} />
      </IconButton>
    </>
  );
}
