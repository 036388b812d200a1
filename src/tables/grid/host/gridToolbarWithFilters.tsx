/*
 * Renders the toolbar above the grid: the search field, the button to add a row and, once whole
 * rows are chosen, what can be done with them. The toolbar holds no rows itself. It reads the
 * selection passed in and reaches the grid through `bodyRef`, whose handle adds a row, gives the
 * current place or opens the dialog for deleting. `GridToolbarWithFilters` decides whether
 * `SelectedRows` is there at all; `SelectedRows` then offers only what the pane and the person's
 * rights allow.
 */
import { MessageSquareShare, Trash2 } from "lucide-react";
import { type RefObject, use } from "react";
import { useTranslation } from "react-i18next";
import { PanePlace } from "#src/shell/panePlace.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import type { FoundCells } from "#src/tables/data/search.ts";
import { Button } from "#src/ui/button.tsx";
import type { SelectionValue } from "../engine/types.ts";
import { TableToolbar } from "../tableToolbar.tsx";
import type { GridViewBodyHandle } from "./gridViewBody.tsx";
import { GridSearch } from "./gridSearch.tsx";
import { countRows, selectedRows } from "./selectedCells.ts";
import { sendToChat } from "./sendToChat.ts";

interface GridToolbarWithFiltersProps {
  isPaneActive: boolean;
  selection: SelectionValue;
  /**
   * Null until the body is mounted, so each click checks it and does nothing without a body.
   */
  bodyRef: RefObject<GridViewBodyHandle | null>;
  onFound: (found: FoundCells | null) => void;
}

/** What the view asks for, or what can be done with the chosen rows; at the right what concerns all of them. */
export function GridToolbarWithFilters({
  isPaneActive,
  selection,
  bodyRef,
  onFound,
}: GridToolbarWithFiltersProps) {
  // "all" of a table whose groups are folded are none
  const hasRows = selection.type === "Rows" && selection.ranges.some(([from, to]) => from <= to);
  // Ranges include both ends: [3, 3] is one row, while [0, -1] is none and leaves the actions
  // away.
  return (
    <TableToolbar
      isPaneActive={isPaneActive}
      searchField={<GridSearch isPaneActive={isPaneActive} onFound={onFound} />}
      onAdd={() => bodyRef.current?.addRow()}
    >
      {hasRows && <SelectedRows selection={selection} bodyRef={bodyRef} />}
    </TableToolbar>
  );
}

/** Hides words in a narrow bar. Screen readers go on hearing them. */
const SAID_BY_ICON = "@max-[480px]/grid:sr-only";

function SelectedRows({ selection, bodyRef }: Pick<GridToolbarWithFiltersProps, "selection" | "bodyRef">) {
  const { t } = useTranslation("table");
  const { rows } = useTableSurface();
  const mayChange = useTable(({ rights }) => rights.records);
  // Null outside a pane, which leaves out the chat button, as `sendToChat` needs a pane to send
  // to.
  const pane = use(PanePlace);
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
          title={t("menu.sendToChat", "添加到对话")}
          onClick={() => bodyRef.current && void sendToChat(bodyRef.current.place(), selection, pane)}
        >
          <span className={SAID_BY_ICON}>{t("menu.sendToChat", "添加到对话")}</span>
        </Button>
      )}
      {mayChange && (
        <Button
          variant="ghost"
          icon={<Trash2 size={16} />}
          title={t("common:delete", "删除")}
          onClick={() => bodyRef.current?.open({ kind: "deleteRecords", selection })}
        >
          <span className={SAID_BY_ICON}>{t("common:delete", "删除")}</span>
        </Button>
      )}
    </>
  );
}
