/*
 * Carries the chosen cells of a grid to the clipboard and back, and empties them. Copying builds
 * the text and HTML for the chosen rectangle, at once if its records are loaded, else after
 * reading them. Pasting reads the clipboard into rows of cells, gives them files and links that
 * belong here, repeats them over the chosen area, and has planPaste split them into edits of the
 * rows that show and new records. Both parts go out under one step, so that one undo takes back
 * the whole paste. What could not be pasted is counted and told in notices.
 */
import { newId } from "#protocol/ids.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { TableField, TableRecord } from "#protocol/tables/model.ts";
import { decimalSign } from "#protocol/tables/numberText.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createRecords, editCells } from "#src/tables/data/changes.ts";
import { cellsOfNewRecord } from "#src/tables/data/cellsOfNewRecord.ts";
import { readRecords } from "#src/tables/data/readRecords.ts";
import type { CellEdit, ChangeAnswer } from "#src/tables/data/types.ts";
import { toast } from "#src/ui/toast.tsx";
import type { SelectionValue } from "../../engine/types.ts";
import { type GridPlace, recordAt } from "../gridPlace.ts";
import { tellChange } from "#src/tables/data/notices.ts";
import { putFilesInto } from "#src/tables/records/cellFiles.ts";
import { tellFiltered } from "../hiddenRecord.ts";
import { placeBeside } from "../rowCommands.ts";
import { selectedCells, selectedFields, selectedRows } from "../selectedCells.ts";
import { copiedCells, joinedChoices, wasCut } from "./copyCells.ts";
import { withLinkedNames } from "./linkedNames.ts";
import { withOwnFiles } from "./ownFiles.ts";
import { planPaste } from "./planPaste.ts";
import { type PastedRows, readPaste } from "#src/services/pastedRows.ts";

/** More freezes this program and the one that it is pasted into. */
const MOST_CELLS = 500_000;
/**
 * Rows beyond this are not made; planPaste counts them as skipped and a warning gives their
 * number.
 */
const MOST_NEW_ROWS = 10_000;
/** How many unknown names a notice lists. */
const MOST_NAMES = 5;

/**
 * Both pairs are first and last index, inclusive. With no rows in the table, a paste from here
 * meets no records and can only make new ones.
 */
const FIRST_CELL = { rows: [0, 0], columns: [0, 0] } as const;

/**
 * Copies what is chosen, for this table and for other programs. Settles when all of it is there; nothing without cells.
 */
export function copySelection(
  place: GridPlace,
  selection: SelectionValue,
  event: ClipboardEvent,
  isCut = false,
): Promise<void> | undefined {
  const { surface, fields } = place;
  const size = { rowCount: surface.rows.count, columnCount: fields.length };
  const cells = selectedCells(selection, size);
  if (!cells) return undefined;
  // Called only once there are cells, so that otherwise the browser's own copying goes on. Without
  // it, the browser would ignore what setData puts in below.
  event.preventDefault();
  // Both ends are inclusive, hence each + 1 below: rows [2, 4] are three rows.
  const [top, bottom] = cells.rows;
  const chosen = fields.slice(cells.columns[0], cells.columns[1] + 1);
  // Counted before any record is read: 100,000 rows of 6 columns are 600,000 cells and are
  // refused.
  if ((bottom - top + 1) * chosen.length > MOST_CELLS) {
    toast.error(i18n.t("table:clipboard.tooMuch", "选中的单元格过多，无法复制"));
    return undefined;
  }
  // Both ways of copying go through this, so they give the same contents for the same records.
  const contentsOf = (records: readonly TableRecord[]) =>
    copiedCells({
      fields: chosen,
      records,
      hasHeader: cells.isWhole,
      isCut,
      textOf: (field, record) => copiedText(place, field, record),
    });
  const records = Array.from({ length: bottom - top + 1 }, (_, index) => recordAt(place, top + index));
  // The event's clipboard data can be written only while the event is being handled, so this way
  // is open only if not one record has to be waited for.
  if (!records.includes(undefined)) {
    const { text, html } = contentsOf(records as TableRecord[]);
    event.clipboardData?.setData("text/plain", text);
    event.clipboardData?.setData("text/html", html);
    return Promise.resolve();
  }
  // rows that nobody has scrolled to are read first
  const read = readRecords(surface, top, bottom).then(contentsOf);
  // The clipboard item takes promises, so that writing begins while the key press or click still
  // counts as the person's, not after the rows have arrived.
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
  // This is the write itself, not what follows the notices: it still rejects for the caller after
  // the notice of a failure.
  return written;
}

/**
 * Goes by the content that the cell shows, not by the field's type; only percent needs the field
 * as well. A percent of 0.125 becomes "12.5%", or "12,5%" where the language has a decimal comma.
 */
function copiedText({ contentOf }: GridPlace, field: TableField, record: TableRecord): string {
  const cell = contentOf(record, field);
  switch (cell.type) {
    case "Number":
      // Compared with null, as 0 is a number to copy; a rating of 0 below counts as empty.
      if (cell.data === null) return "";
      return (
        field.field_type === "percent" ? `${Number((cell.data * 100).toFixed(2))}%` : String(cell.data)
      ).replace(".", decimalSign(i18n.language));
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

interface PasteInto {
  /** A record that was just made for it: both take one step to undo. */
  made: { id: string; step: string } | null;
  /** Gives a record the keyboard. */
  show: (id: string) => void;
  /** Tells that these fields are about to change where the keyboard is. */
  hold: (fieldIds: readonly string[]) => void;
}

/**
 * Pastes from the first chosen cell on: over the rows that show, then as new ones. Where more cells are chosen, it
 * fills them again and again. All of it is one step to undo.
 */
export function pasteOver(
  place: GridPlace,
  selection: SelectionValue,
  event: Pick<ClipboardEvent, "clipboardData">,
  { made, ...into }: PasteInto,
): void {
  const { surface, fields } = place;
  const size = { rowCount: surface.rows.count, columnCount: fields.length };
  // an empty table has no cell that could be chosen
  const cells = size.rowCount === 0 ? FIRST_CELL : selectedCells(selection, size);
  const data = event.clipboardData;
  // With no fields there is no column to paste into; past this line, fields[column] can be relied
  // on.
  if (!data || !cells || size.columnCount === 0) return;
  const [column, row] = [cells.columns[0], cells.rows[0]];
  const [record, field] = [recordAt(place, row), fields[column]!];
  // Files go straight into the cell only if it is an attachment cell of a loaded record. Files
  // that come with text fall through, and the text is pasted; files alone are told as skipped.
  if (data.files.length > 0 && field.field_type === "attachment" && record)
    return putFilesInto(surface.session, { recordId: record.id, fieldId: field.id }, data);
  const content = { text: data.getData("text/plain"), html: data.getData("text/html") };
  if (data.files.length > 0 && !content.text) return tellSkippedCells(data.files.length);
  // Whole rows or columns count as a target of one cell, so what was copied goes in once and
  // doesn't fill them.
  const isRepeated = selection.type === "Cells";
  const target = {
    column,
    row,
    width: isRepeated ? cells.columns[1] - column + 1 : 1,
    height: isRepeated ? cells.rows[1] - row + 1 : 1,
  };
  // The new record's step is taken up only if the paste begins in that record's row. Otherwise it
  // stays undefined, and paste makes a step of its own.
  const step = surface.rows.idAt(row) === made?.id ? made?.step : undefined;
  void paste(place, target, content, { step, ...into }).catch((error: unknown) =>
    toast.error(failureText(error, i18n.t("table:clipboard.pasteFailed", "粘贴失败"))),
  );
}

async function paste(
  place: GridPlace,
  { column, row, ...size }: { column: number; row: number; width: number; height: number },
  content: { text: string; html: string },
  { step = newId(), show, hold }: Omit<PasteInto, "made"> & { step?: string | undefined },
): Promise<void> {
  const { surface, fields, personNamed } = place;
  const { session, rows } = surface;
  const read = readPaste(content, fields[column]!.field_type === "long_text");
  // The number of rows is known before files are copied and names looked up, as both keep every
  // row and cell in its place.
  const { length } = repeated(read, size);
  if (length === 0) return;
  // The last row that is overwritten. Five rows pasted at row 8 of 10 give 9: rows 8 and 9 change,
  // three rows are new. In an empty table it is -1, so nothing is read.
  const last = Math.min(row + length, rows.count) - 1;
  const into = fields.slice(column);
  const [{ rows: own, ...names }, records] = await Promise.all([
    withOwnFiles(read, into).then((cells) => withLinkedNames(cells, into)),
    // those that stand there now: while files are copied, others may move them
    last >= row ? readRecords(surface, row, last) : [],
  ]);
  // Repeating comes only now, so that each file is copied and each name looked up once, however
  // large the area. Links that belong to one record may move here if they were cut, or if a single
  // column goes in without being repeated downward; repeated, one link would be claimed by several
  // rows.
  const { updates, creates, skipped } = planPaste({
    rows: repeated(own, size),
    mayTakeLinks:
      wasCut(content.html) || (read.every((cells) => cells.length === 1) && length === read.length),
    fields: into,
    records,
    maxCreates: MOST_NEW_ROWS,
    personNamed,
  });

  // Has to come before the edits, as it announces them. It is left out when new records are made.
  if (creates.length === 0) hold(updates.map(({ fieldId }) => fieldId));
  const parts: Promise<ChangeAnswer>[] = [];
  if (updates.length > 0) parts.push(editCells(session, updates, step));
  if (creates.length > 0) {
    const anchorId = rows.idAt(rows.count - 1);
    // in its group: those behind it are folded
    const at = anchorId === undefined ? {} : placeBeside(surface, anchorId, "after");
    // What a new record in this place begins with; pasted cells are spread after it and win.
    const begun = cellsOfNewRecord(surface, at.groupValues);
    // The ids are made here, so tellFiltered can work with the records without waiting for an
    // answer.
    const made = creates.map((cells) => ({ id: newId(), fields: { ...begun, ...cells } }));
    parts.push(createRecords(session, made, at, step));
    tellFiltered(surface, made, show);
  }
  for (const part of parts) tellChange(part);
  const left = skipped.invalid + skipped.readonly;
  if (left > 0) tellSkippedCells(left, names);
  if (skipped.rows > 0)
    toast.warning(i18n.t("table:clipboard.skippedRows", "未粘贴的行：{{count}}", { count: skipped.rows }));
}

/**
 * Says why as exactly as it can: names that led to no single record come first, then the failure
 * of the lookup, then the general reason.
 */
function tellSkippedCells(
  count: number,
  { unknown = [], failure }: { unknown?: readonly string[]; failure?: unknown } = {},
): void {
  const misfit = i18n.t("table:clipboard.skippedCellsDesc", "这些内容不符合字段类型，或字段不可编辑");
  toast.warning(i18n.t("table:clipboard.skippedCells", "未粘贴的单元格：{{count}}", { count }), {
    description:
      unknown.length > 0
        ? i18n.t("table:clipboard.unknownRecords", "关联的表格中没有这些记录，或有多条同名：{{names}}", {
            names: new Intl.ListFormat(i18n.language).format(unknown.slice(0, MOST_NAMES)),
          })
        : failure
          ? failureText(failure, misfit)
          : misfit,
  });
}

/** The copied rows as often as they fit into the chosen cells without a rest; once where they don't. */
function repeated(rows: PastedRows, { height, width }: { height: number; width: number }): PastedRows {
  // At least 1, so that the division below has no zero even for empty rows.
  const own = rows.reduce((widest, row) => Math.max(widest, row.length), 1);
  const isEven = rows.every((row) => row.length === own);
  // Two rows of one cell fill an area of 4 rows by 3 columns: 3 across, 2 down. Five rows are no
  // multiple of two, so down would be 1. Rows of unequal length are not repeated across, as their
  // columns would shift.
  const across = isEven && width % own === 0 ? width / own : 1;
  const down = rows.length > 0 && height % rows.length === 0 ? height / rows.length : 1;
  // An area that would get too many cells is not filled; the rows go in once.
  if (across * down === 1 || rows.length * own * across * down > MOST_CELLS) return rows;
  const wide = rows.map((row) => Array.from({ length: across }, () => row).flat());
  return Array.from({ length: down }, () => wide).flat();
}

/** Empties what is chosen; what the table fills itself stays. */
export async function clearSelection(place: GridPlace, selection: SelectionValue): Promise<void> {
  const { surface, fields } = place;
  const { count } = surface.rows;
  const cells = selectedCells(selection, { rowCount: count, columnCount: fields.length });
  if (!cells) return;
  const chosen = selectedFields(selection, fields);
  // Chosen rows may lie apart and give several ranges; any other selection is one block.
  const ranges = selection.type === "Rows" ? selectedRows(selection, count) : [cells.rows];
  const records = (await Promise.all(ranges.map((range) => readRecords(surface, ...range)))).flat();
  const edits = records.flatMap((record) =>
    chosen.flatMap(({ id: fieldId, field_type }): CellEdit[] => {
      const base = record.fields[fieldId];
      // A cell without a value needs no edit, so clearing empty cells sends nothing.
      if (base === undefined || isSystemField(field_type)) return [];
      return [{ recordId: record.id, fieldId, value: null, base }];
    }),
  );
  if (edits.length > 0) tellChange(editCells(surface.session, edits));
}
