import type { TableField, TableRecord, TableView } from "#protocol/tables/model.ts";
import type { OperationGroup } from "#src/tables/data/changeLog.ts";
import { type CellWords, formatCellDisplayText } from "#src/tables/data/cellDisplay.ts";

/** What each preview of a version gets. */
export interface PreviewProps {
  /** The fields as they were then. */
  fields: readonly TableField[];
  rows: readonly TableRecord[];
  /** Which of `rows` were deleted then. */
  deletedIds: ReadonlySet<string>;
  view: TableView;
  group: OperationGroup | undefined;
  words: CellWords;
}

export const isChanged = (record: TableRecord, group: OperationGroup | undefined) =>
  group?.recordIds.includes(record.id) ?? false;

/** The field that the view's settings name, else the one that serves as well. */
export function fieldNamed(
  fields: readonly TableField[],
  id: unknown,
  otherwise: (field: TableField) => boolean,
): TableField | undefined {
  return fields.find((field) => field.id === id) ?? fields.find(otherwise);
}

/** What a card is called; by its place where it has no title. */
export const cardTitle = (
  record: TableRecord,
  title: TableField | undefined,
  position: number,
  words: CellWords,
): string => (title && formatCellDisplayText(record.fields[title.id], title, words)) || `#${position + 1}`;
