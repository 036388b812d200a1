import type { TableField } from "#protocol/tables/model.ts";
import { type DecimalSign, decimalSign } from "#protocol/tables/numberText.ts";

export type ExportFormat = "csv" | "excel" | "pdf" | "json";
/** What to export: what the view shows, the rows that are chosen in it, or everything. */
export type ExportRange = "view" | "selected" | "all";

/** What somebody has set in the export's sheet. */
export interface ExportState {
  format: ExportFormat;
  range: ExportRange;
  /** The fields as they were ticked; in their own order after all were ticked at once. */
  selectedFields: readonly string[];
  /** Whether all fields are chosen, new ones, too. */
  selectAllFields: boolean;
  includeHeaders: boolean;
  sheetName: string;
  /** The decimal sign of a CSV: which separator goes with it, the server knows. */
  decimalSign: DecimalSign;
  orientation: "portrait" | "landscape";
  title: string;
}

type Fields = readonly Pick<TableField, "id">[];

export type ExportAction =
  | { type: "SET_RANGE"; range: ExportRange }
  | { type: "SET_FORMAT"; format: ExportFormat }
  | { type: "SYNC_FIELDS"; fields: Fields }
  | { type: "TOGGLE_FIELD"; fieldId: string; fieldCount: number }
  | { type: "SET_ALL_FIELDS"; checked: boolean; fields: Fields }
  | { type: "SET_INCLUDE_HEADERS"; value: boolean }
  | { type: "SET_SHEET_NAME"; value: string }
  | { type: "SET_DECIMAL_SIGN"; value: DecimalSign }
  | { type: "SET_ORIENTATION"; value: ExportState["orientation"] }
  | { type: "SET_TITLE"; value: string };

export const exportStateFor = (
  range: ExportRange,
  fields: Fields,
  ticked: Fields,
  title: string,
): ExportState => ({
  format: "excel",
  range,
  selectedFields: idsOf(ticked),
  selectAllFields: ticked.length === fields.length,
  includeHeaders: true,
  sheetName: sheetNameOf(title),
  decimalSign: ownDecimalSign(),
  orientation: "landscape",
  title,
});

export function reduceExport(state: ExportState, action: ExportAction): ExportState {
  switch (action.type) {
    case "SET_RANGE":
      return { ...state, range: action.range };
    case "SET_FORMAT":
      return { ...state, format: action.format };
    case "SYNC_FIELDS": {
      const ids = idsOf(action.fields);
      if (state.selectAllFields) return { ...state, selectedFields: ids };
      const kept = state.selectedFields.filter((id) => ids.includes(id));
      return { ...state, selectedFields: kept, selectAllFields: kept.length === ids.length };
    }
    case "TOGGLE_FIELD": {
      const { selectedFields: before } = state;
      const { fieldId, fieldCount } = action;
      const selectedFields = before.includes(fieldId)
        ? before.filter((id) => id !== fieldId)
        : [...before, fieldId];
      return { ...state, selectedFields, selectAllFields: selectedFields.length === fieldCount };
    }
    case "SET_ALL_FIELDS":
      return {
        ...state,
        selectAllFields: action.checked,
        selectedFields: action.checked ? idsOf(action.fields) : [],
      };
    case "SET_INCLUDE_HEADERS":
      return { ...state, includeHeaders: action.value };
    case "SET_SHEET_NAME":
      return { ...state, sheetName: sheetNameOf(action.value) };
    case "SET_DECIMAL_SIGN":
      return { ...state, decimalSign: action.value };
    case "SET_ORIENTATION":
      return { ...state, orientation: action.value };
    case "SET_TITLE":
      return { ...state, title: action.value };
  }
}

/** Spreadsheets go by the region of their computer, whichever language Norvane speaks. */
export const ownDecimalSign = (): DecimalSign => decimalSign(navigator.language);

const idsOf = (fields: Fields) => fields.map(({ id }) => id);

/** A name as spreadsheets take it for a sheet. */
const sheetNameOf = (name: string) => name.replace(/[\\/*?:[\]]/g, "_").slice(0, 31);

const EXTENSIONS: Record<ExportFormat, string> = { csv: "csv", excel: "xlsx", pdf: "pdf", json: "json" };

/** The name of an exported file with the moment, so that a later export never takes the place of this one. */
export function generateFilename(base: string, format: ExportFormat, now = new Date()): string {
  const name = base.replace(/[\\/:*?"<>|\p{Cc}]/gu, "_");
  return `${name}_${now.toISOString().slice(0, 19).replaceAll(":", "-")}.${EXTENSIONS[format]}`;
}
