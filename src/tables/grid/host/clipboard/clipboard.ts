import { newId } from "#protocol/ids.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { TableField, TableRecord } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createRecords, editCells } from "#src/tables/data/changes.ts";
import { readRecords } from "#src/tables/data/readRecords.ts";
import type { CellEdit, ChangeAnswer } from "#src/tables/data/types.ts";
import { toast } from "#src/ui/toast.tsx";
import type { SelectionValue } from "../../engine/types.ts";
import { type GridPlace, recordAt } from "../gridPlace.ts";
import { tellChange } from "#src/tables/data/notices.ts";
import { selectedCells } from "../selectedCells.ts";
import { copiedCells, joinedChoices } from "./copyCells.ts";
import { planPaste } from "./planPaste.ts";
import { readPaste } from "./readPaste.ts";

/** More freezes this program and the one that it is pasted into. */
const MOST_CELLS = 500_000;
const MOST_NEW_ROWS = 10_000;

/** What is chosen, for this table and for other programs. Settles when all of it is there; nothing without cells. */
export function copySelection(
  place: GridPlace,
  selection: SelectionValue,
  event: ClipboardEvent,
): Promise<void> | undefined {
  const { surface, fields } = place;
  const size = { rowCount: surface.rows.count, columnCount: fields.length };
  const cells = selectedCells(selection, size);
  if (!cells) return undefined;
  event.preventDefault();
  const [top, bottom] = cells.rows;
  const chosen = fields.slice(cells.columns[0], cells.columns[1] + 1);
  if ((bottom - top + 1) * chosen.length > MOST_CELLS) {
    toast.error(i18n.t("table:clipboard.tooMuch", "选中的单元格过多，无法复制"));
    return undefined;
  }
  const contentsOf = (records: readonly TableRecord[]) =>
    copiedCells({
      fields: chosen,
      records,
      hasHeader: cells.isWhole,
      textOf: (field, record) => copiedText(place, field, record),
    });
  const records = Array.from({ length: bottom - top + 1 }, (_, index) => recordAt(place, top + index));
  if (!records.includes(undefined)) {
    const { text, html } = contentsOf(records as TableRecord[]);
    event.clipboardData?.setData("text/plain", text);
    event.clipboardData?.setData("text/html", html);
    return Promise.resolve();
  }
  // rows that nobody has scrolled to are read first
  const read = readRecords(surface, top, bottom).then(contentsOf);
  const blob = (type: string, content: "text" | "html") =>
    read.then((contents) => new Blob([contents[content]], { type }));
  const item = new ClipboardItem({
    "text/plain": blob("text/plain", "text"),
    "text/html": blob("text/html", "html"),
  });
  const written = navigator.clipboard.write([item]);
  written.then(
    () => toast.success(i18n.t("table:actions.copiedToClipboard", "已复制到剪贴板")),
    (error: unknown) => toast.error(failureText(error, i18n.t("table:clipboard.copyFailed", "复制失败"))),
  );
  return written;
}

function copiedText({ contentOf }: GridPlace, field: TableField, record: TableRecord): string {
  const cell = contentOf(record, field);
  switch (cell.type) {
    case "Number":
      if (cell.data === null) return "";
      return field.field_type === "percent" ? `${Number((cell.data * 100).toFixed(2))}%` : String(cell.data);
    case "Boolean":
      return String(cell.data === true);
    case "Rating":
      return cell.data ? String(cell.data) : "";
    case "Select":
      return cell.isMultiple ? joinedChoices(cell.displayData) : (cell.displayData[0] ?? "");
    case "Attachment":
      return cell.data.map(({ name }) => name).join(", ");
    case "Chart":
      return "";
    default:
      return cell.displayData;
  }
}

/** From the active cell on: over the rows that show, then as new ones. All of it is one step to undo. */
export function pasteAt(
  place: GridPlace,
  [column, row]: readonly [number, number],
  event: Pick<ClipboardEvent, "clipboardData">,
  step = newId(),
): void {
  const data = event.clipboardData;
  const target = place.fields[column];
  if (!data || !target) return;
  const text = data.getData("text/plain");
  const html = data.getData("text/html");
  void paste(place, { text, html, column, row }, step).catch((error: unknown) =>
    toast.error(failureText(error, i18n.t("table:clipboard.pasteFailed", "粘贴失败"))),
  );
}

async function paste(
  place: GridPlace,
  { column, row, ...content }: { text: string; html: string; column: number; row: number },
  step: string,
): Promise<void> {
  const { surface, fields, personNamed } = place;
  const { session, rows } = surface;
  const pasted = readPaste(content, fields[column]!.field_type === "long_text");
  if (pasted.length === 0) return;
  const last = Math.min(row + pasted.length, rows.count) - 1;
  const records = last >= row ? await readRecords(surface, row, last) : [];
  const { updates, creates, skipped } = planPaste({
    rows: pasted,
    fields: fields.slice(column),
    records,
    maxCreates: MOST_NEW_ROWS,
    personNamed,
  });

  const parts: Promise<ChangeAnswer>[] = [];
  if (updates.length > 0) parts.push(editCells(session, updates, step));
  if (creates.length > 0) {
    const anchorId = rows.idAt(rows.count - 1);
    const groupValues = rows.groups?.nodes.at(-1)?.values;
    const made = creates.map((cells) => ({ id: newId(), fields: cells }));
    const at = { ...(anchorId && { anchorId }), ...(groupValues && { groupValues }) };
    parts.push(createRecords(session, made, at, step));
  }
  for (const part of parts) tellChange(part);
  const left = skipped.invalid + skipped.readonly;
  if (left > 0)
    toast.warning(i18n.t("table:clipboard.skippedCells", "未粘贴的单元格：{{count}}", { count: left }), {
      description: i18n.t("table:clipboard.skippedCellsDesc", "这些内容不符合字段类型，或字段不可编辑"),
    });
  if (skipped.rows > 0)
    toast.warning(i18n.t("table:clipboard.skippedRows", "未粘贴的行：{{count}}", { count: skipped.rows }));
}

/** Empties what is chosen; what the table fills itself stays. */
export async function clearSelection(place: GridPlace, selection: SelectionValue): Promise<void> {
  const { surface, fields } = place;
  const cells = selectedCells(selection, { rowCount: surface.rows.count, columnCount: fields.length });
  if (!cells) return;
  const chosen = fields.slice(cells.columns[0], cells.columns[1] + 1);
  const records = await readRecords(surface, ...cells.rows);
  const edits = records.flatMap((record) =>
    chosen.flatMap(({ id: fieldId, field_type }): CellEdit[] => {
      const base = record.fields[fieldId];
      if (base === undefined || isSystemField(field_type)) return [];
      return [{ recordId: record.id, fieldId, value: null, base }];
    }),
  );
  if (edits.length > 0) tellChange(editCells(surface.session, edits));
}
