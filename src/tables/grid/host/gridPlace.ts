import type { TableField, TableRecord } from "#protocol/tables/model.ts";
import type { TableSurface } from "#src/tables/data/types.ts";
import type { GridCell } from "../engine/types.ts";
import type { PersonNamed } from "#src/tables/data/readCellText.ts";

/** What commands of the grid work on, as it shows at that moment. */
export interface GridPlace {
  surface: TableSurface;
  /** The columns. */
  fields: readonly TableField[];
  contentOf(record: TableRecord, field: TableField): GridCell;
  personNamed: PersonNamed;
}

export function recordAt({ surface: { rows, session } }: GridPlace, row: number): TableRecord | undefined {
  const id = rows.idAt(row);
  return id === undefined ? undefined : session.records.get(id);
}
