/*
 * Draws the context menu of the chosen rows and hands each entry on to the command or callback
 * that does the work. The selection is first turned into row ranges and a count: entries for one
 * record need a count of exactly one, while sending to chat and deleting also work for many.
 * Rights, the viewer role, the pane and the state of the record then decide which entries remain.
 * Inserting has its own kind of entry, with an input for the number of rows.
 */
import {
  ArrowDownToLine,
  ArrowUpToLine,
  Copy,
  CornerDownRight,
  Expand,
  History,
  Link,
  MessageSquare,
  MessageSquareShare,
  Trash2,
} from "lucide-react";
import { type ReactNode, use, useState } from "react";
import { useTranslation } from "react-i18next";
import { serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { labelled } from "#src/services/phrases.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { useTable } from "#src/tables/data/scope.tsx";
import { openRecord } from "#src/tables/records/openRecord.ts";
import { ContextMenu, useContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import type { SelectionValue } from "../../engine/types.ts";
import type { OverlayProps } from "../gridOverlay.tsx";
import { recordAt } from "../gridPlace.ts";
import { copyRecordLink, duplicateRecord, insertRecords, placeBeside } from "../rowCommands.ts";
import { countRows, selectedRows } from "../selectedCells.ts";
import { sendToChat } from "../sendToChat.ts";

interface RecordMenuProps extends OverlayProps {
  selection: SelectionValue;
  at: { x: number; y: number };
}

/** What can be done with the chosen records. */
export function RecordMenu({
  place,
  selection,
  at,
  onOpen,
  onClose,
  onShowRecord,
  onAddRecord,
  onAddSubRecord,
}: RecordMenuProps) {
  const { t } = useTranslation("table");
  const mayChange = useTable(({ rights }) => rights.records);
  // False until the table is there, and for viewers after that.
  const hasHistory = useTable(({ table }) => table !== null && table.current_user_role !== "viewer");
  const pane = use(PanePlace);
  const { surface } = place;
  const ranges = selectedRows(selection, surface.rows.count);
  const count = countRows(ranges);
  // Set for exactly one chosen row, so further down its presence also means "one" and its absence
  // "several".
  const record = count === 1 ? recordAt(place, ranges[0]![0]) : undefined;
  // Nothing to act on: no rows are chosen, or the single row has no record to be found.
  if (count === 0 || (count === 1 && !record)) return null;

  const insert = (position: "before" | "after", rows: number) => {
    // The assertion holds because the insert entries are drawn only when there is a record.
    const beside = placeBeside(surface, record!.id, position);
    // A single row is left to the caller's onAddRecord; several are created here at once, beside
    // the same record.
    if (rows === 1) onAddRecord(beside);
    else insertRecords(surface, beside, rows, onShowRecord);
  };
  const { tableId, parentDocumentId, pending } = surface.session;
  // a row that is only begun is no record yet, and goes when it is left
  const known = record && !pending.isBlank(record.id) ? record : undefined;
  // who reads a table only within a document sees neither
  const single = parentDocumentId === null ? known : undefined;
  // Entries whose condition fails come out as a falsy value in the list, so their order here is
  // the order in the menu.
  return (
    <ContextMenu open onClose={onClose} anchorPosition={at} aria-label={t("menu.record", "记录")}>
      {record && mayChange && (
        <>
          <InsertRowsMenuItem
            icon={<ArrowUpToLine size={16} />}
            label={t("menu.insertRecordAbove", "在上方插入")}
            onInsert={(rows) => insert("before", rows)}
          />
          <InsertRowsMenuItem
            icon={<ArrowDownToLine size={16} />}
            label={t("menu.insertRecordBelow", "在下方插入")}
            onInsert={(rows) => insert("after", rows)}
          />
        </>
      )}
      <ContextMenuEntries
        entries={[
          record && {
            label: t("menu.openRecord", "打开记录"),
            icon: <Expand size={16} />,
            onSelect: () => openRecord(surface, record.id),
          },
          known &&
            mayChange && {
              label: t("menu.addSubRecord", "添加子记录"),
              icon: <CornerDownRight size={16} />,
              // Needs a known record: one that is only begun can't be a parent yet.
              onSelect: () => onAddSubRecord(known.id),
            },
          record &&
            mayChange && {
              label: t("menu.duplicateRecord", "复制记录"),
              icon: <Copy size={16} />,
              // The copy gets its id at once, so it can be shown without waiting for the server.
              onSelect: () => onShowRecord(duplicateRecord(surface, record)),
            },
          known && {
            label: t("menu.copyRecordLink", "复制链接"),
            icon: <Link size={16} />,
            onSelect: () =>
              void copyRecordLink(
                serializeSelfFormat({ type: "table", id: tableId, meta: { recordId: known.id } }),
              ),
          },
          "separator",
          single && {
            label: t("menu.comment", "评论"),
            icon: <MessageSquare size={16} />,
            onSelect: () => openRecord(surface, single.id, { withComments: true }),
          },
          single &&
            hasHistory && {
              label: t("record.history.open", "查看记录历史"),
              icon: <History size={16} />,
              onSelect: () => openRecord(surface, single.id, { withHistory: true }),
            },
          pane &&
            (count > 1 || known) && {
              label: record
                ? t("menu.sendToChat", "添加到对话")
                : t("menu.sendMultipleToChat", "将所选记录添加到对话"),
              icon: <MessageSquareShare size={16} />,
              // Gets the whole selection, not the single record, so one entry serves both cases.
              onSelect: () => void sendToChat(place, selection, pane),
            },
          "separator",
          mayChange && {
            label: record
              ? t("menu.deleteRecord", "删除记录")
              : t("menu.deleteAllSelectedRecords", "删除所选记录"),
            icon: <Trash2 size={16} />,
            danger: true,
            // Passes the selection on instead of ids; the question that opens resolves the rows
            // itself.
            onSelect: () => onOpen({ kind: "deleteRecords", selection }),
          },
        ]}
      />
    </ContextMenu>
  );
}

/**
 * The largest number of rows that can be inserted in one go.
 */
const MOST_ROWS = 1_000;

interface InsertRowsMenuItemProps {
  icon: ReactNode;
  label: string;
  onInsert: (count: number) => void;
}

/** An entry with a number in it: so many rows at once. */
function InsertRowsMenuItem({ icon, label, onInsert }: InsertRowsMenuItemProps) {
  const { t } = useTranslation("table");
  const menu = useContextMenu();
  // Kept as text, so that the input may be empty for a moment while a new number is typed.
  const [typed, setTyped] = useState("1");
  // Closes the menu first, then inserts. What can't be read as a number, and 0, count as 1: ""
  // gives 1, "2.5" gives 3, and "1.2.3" is NaN and gives 1.
  const run = () => {
    menu?.onClose();
    onInsert(Math.round(Number(typed)) || 1);
  };
  const unit = t("menu.recordRowUnit", "行");
  return (
    <div
      role="menuitem"
      tabIndex={0}
      className="flex h-8 cursor-default items-center gap-2 rounded-control px-2 outline-none hover:bg-hover focus:bg-hover"
      onClick={run}
      onKeyDown={(event) => {
        // A div has no keyboard behaviour of its own, so Enter and Space are made to act like a
        // click. An Enter from the input inside arrives here as well.
        if (event.key !== "Enter" && event.key !== " ") return;
        // Keeps Space from scrolling the page.
        event.preventDefault();
        event.stopPropagation();
        run();
      }}
    >
      <span className="text-muted">{icon}</span>
      <span className="flex-1">{label}</span>
      <input
        aria-label={labelled(label, unit)}
        inputMode="numeric"
        value={typed}
        className="h-6 w-11 rounded-control border border-line bg-surface px-1 text-right tabular-nums"
        onChange={({ target }) => {
          // NFKC turns full-width digits into plain ones, so "１２" becomes "12"; the signs left
          // over are then dropped, which also rules out negative numbers.
          const text = target.value.normalize("NFKC").replaceAll(/[^\d.]/g, "");
          // Caps while typing: "5000" becomes "1000" at once. A text that is no number, like
          // "1.2.3", compares as false and stays until the input is left.
          setTyped(Number(text) > MOST_ROWS ? String(MOST_ROWS) : text);
        }}
        onBlur={() => setTyped(String(Math.round(Number(typed)) || 1))}
        onClick={(event) => event.stopPropagation()}
        onKeyDown={(event) => {
          // Enter goes on to the entry and runs it; Escape and Tab go on to whatever handles them
          // further out. Other keys stop here, so a Space in the input doesn't insert rows.
          if (event.key !== "Enter" && event.key !== "Escape" && event.key !== "Tab") event.stopPropagation();
        }}
      />
      <span className="text-muted">{unit}</span>
    </div>
  );
}
