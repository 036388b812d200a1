/*
 * Builds the grid's props from a session, its rows and its fields. The grid asks by [column, row],
 * and each answer looks the record up at that moment, so no cell values are held here. Edits go
 * back to the session through editCells, while the other callbacks only add to one shared log. The
 * order of the spreads matters: the marks come last and replace the empty defaults set above them.
 */
import type { CellValue, TableField } from "#protocol/tables/model.ts";
import { editCells } from "#src/tables/data/changes.ts";
import type { TableSession, ViewRows } from "#src/tables/data/types.ts";
import type {
  CanvasTheme,
  CellAddress,
  CellEditor,
  GridCell,
  GridProps,
} from "#src/tables/grid/engine/types.ts";

/** A plain host of the grid: cells by the few kinds that it tells apart, and changes that go straight to the session. */
export function gridOf(
  table: TableSession,
  rows: ViewRows,
  fields: readonly TableField[],
  theme: CanvasTheme,
): GridProps {
  // Goes from row to record id to record to field. A record that isn't there gives undefined,
  // which cellOf and editorOf take for an empty cell; the column, however, must exist.
  const valueAt = ([column, row]: CellAddress) =>
    table.records.get(rows.idAt(row) ?? "")?.fields[fields[column]!.id];
  return {
    theme,
    columns: fields.map(({ id, name, width, is_primary, field_type }) => ({
      id,
      name,
      width: width ?? 150,
      icon: field_type,
      hasMenu: true,
      isPrimary: is_primary,
    })),
    rows,
    groupPoints: null,
    groupCollection: null,
    rowHeight: 32,
    freezeColumnCount: 1,
    getCellContent: (cell) => cellOf(fields[cell[0]]!, valueAt(cell), rows.idAt(cell[1])),
    getCellEditor: (cell) => editorOf(fields[cell[0]]!, valueAt(cell)),
    rowControls: [{ type: "Checkbox" }],
    rowIndexVisible: true,
    selectable: "All",
    draggable: "All",
    isMultiSelectionEnable: true,
    isRowAppendEnable: true,
    isColumnAppendEnable: true,
    isColumnResizable: true,
    isColumnFreezable: true,
    isColumnHeaderMenuVisible: true,
    columnStatistics: { total: {} },
    commentCountMap: {},
    collaborators: [],
    searchHits: new Set(),
    searchCursor: null,
    prefillingRowIndexes: new Set(),
    cellErrors: [],
    onCellDataChange: ([column, row], value, base) => {
      const field = fields[column]!;
      // An emptied cell is stored as null, as Number("") would make it 0. In a number field the
      // typed "12" becomes 12.
      const typed = value === "" ? null : field.field_type === "number" ? Number(value) : value;
      // Nothing waits for the edit here. A missing base goes along as null, just as editorOf
      // writes the base of an empty cell.
      void editCells(table, [
        {
          recordId: rows.idAt(row)!,
          fieldId: field.id,
          value: typed as CellValue | null,
          base: (base ?? null) as CellValue | null,
        },
      ]);
    },
    ...told,
    ...(new URLSearchParams(location.search).has("marks") && marksOf(fields, rows)),
  };
}

/** What floats over cells, with `&marks` in the address. */
function marksOf(fields: readonly TableField[], rows: ViewRows): Partial<GridProps> {
  // The marks need callbacks, but nothing has to happen when they are clicked.
  const nothing = () => undefined;
  // Places are fixed by index: the error belongs to whichever record is in row 2 when gridOf runs,
  // and to the fourth field, if there is one.
  return {
    prefillingRowIndexes: new Set([6]),
    prefilling: { isLoading: false, onCancel: nothing, onClickOutside: nothing },
    cellErrors: [
      {
        recordId: rows.idAt(2) ?? "",
        fieldId: fields[3]?.id ?? "",
        errorMsg: "“about 900” is no number.",
        onRetry: nothing,
        onDismiss: nothing,
      },
    ],
    cellLoadings: [[4, 3]],
    columnLoadings: [{ index: 4, progress: 0.4, onCancel: nothing }],
  };
}

/** What else the grid has said, for tests and for whoever looks into the console. */
export const gridEvents: [name: string, ...told: unknown[]][] = [];
/**
 * `satisfies` lets the type check reject a name that is no prop of the grid, while `as const`
 * keeps the names literal.
 */
const EVENTS = [
  "onRowAppend",
  "onColumnAppend",
  "onRowExpand",
  "onHeaderMenuClick",
  "onColumnStatisticClick",
  "onReadonlyCellOpen",
  "onCellPreview",
  "onColumnsDrop",
  "onRowsDrop",
  "onColumnWidthChange",
  "onFreezeCountChange",
  "onSelectionChanged",
  "onGridContextMenu",
  "onFill",
  "onCopy",
  "onCut",
  "onPaste",
  "onClear",
] as const satisfies readonly (keyof GridProps)[];
/**
 * Makes one handler for each name. A call of onCopy with x leaves ["onCopy", x] in gridEvents, and
 * the handler returns undefined. Nothing in here empties the log.
 */
const told: Partial<GridProps> = Object.fromEntries(
  EVENTS.map((name) => [name, (...what: unknown[]) => void gridEvents.push([name, ...what])]),
);

function cellOf(field: TableField, value: unknown, recordId?: string): GridCell {
  // Made of record and field rather than of the row's index, so a cell keeps its id when its row
  // moves.
  const id = `${recordId}-${field.id}`;
  // Brings none, one and many into one form: null becomes [], "a" becomes ["a"], and ["a", "b"]
  // stays as it is.
  const list = [value ?? []].flat() as string[];
  switch (field.field_type) {
    case "checkbox":
      return { type: "Boolean", id, data: value === true };
    case "rating":
      return { type: "Rating", id, data: Number(value ?? 0), icon: "star", max: 5 };
    case "number":
    case "currency":
    case "percent":
      // Only a real number becomes data; any other value is still shown as text. So 0 gives 0 and
      // "0", while a missing value gives null and an empty text.
      return {
        type: "Number",
        id,
        data: typeof value === "number" ? value : null,
        displayData: String(value ?? ""),
      };
    case "select":
    case "single_select":
    case "multi_select":
      return { type: "Select", id, data: list, displayData: list };
    case "user":
      return {
        type: "User",
        id,
        data: list.map((user) => ({ id: user, name: user })),
        displayData: list.join(", "),
      };
    default: {
      const text = typeof value === "object" ? JSON.stringify(value) : String(value ?? "");
      return { type: "Text", id, data: text, displayData: text, isWrap: field.field_type === "long_text" };
    }
  }
}

/**
 * Mirrors cellOf for editing, but answers null for field types that have no case. Each editor
 * carries the untouched value as its base, next to the form that it edits.
 */
function editorOf(field: TableField, value: unknown): CellEditor | null {
  const base = value ?? null;
  const list = [value ?? []].flat() as string[];
  switch (field.field_type) {
    case "checkbox":
      return { kind: "boolean", value: value === true, base };
    case "rating":
      return { kind: "rating", value: Number(value ?? 0), max: 5, base };
    case "select":
    case "single_select":
    case "multi_select":
      // Only multi_select takes several choices, yet the value is a list for all three types.
      return {
        kind: "select",
        base,
        value: list,
        choices: field.options.choices ?? [],
        isMultiple: field.field_type === "multi_select",
      };
    case "user":
      // Names serve as ids here, which fits cellOf: it shows a user's id as the name.
      return {
        kind: "user",
        base,
        value: list,
        isMultiple: field.options.multiple === true,
        members: ["Mira Santos", "Tom Okafor", "林小雨"].map((name) => ({ id: name, name })),
      };
    case "date":
      // The options come last, so a key that they share with the ones before them wins.
      return { kind: "date", base, value: typeof value === "string" ? value : null, ...field.options };
    case "text":
    case "long_text":
    case "email":
    case "phone":
    case "url":
    case "number":
    case "currency":
    case "percent":
      // Alignment follows the value, not the field: an empty number field gets no `align` at all,
      // as spreading false adds nothing.
      return {
        kind: "text",
        base,
        text: String(value ?? ""),
        isMultiline: field.field_type === "long_text",
        ...(typeof value === "number" && { align: "right" as const }),
      };
    default:
      return null;
  }
}
