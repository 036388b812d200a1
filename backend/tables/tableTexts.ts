import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import type { ViewRecordsResponse } from "#protocol/api/table.ts";
import type { Language } from "#protocol/language.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import type { CellValue, TableRecord } from "#protocol/tables/model.ts";
import { shownText } from "#protocol/tables/shownText.ts";
import type { Backend } from "../core/backend.ts";
import type { Actor } from "../core/resourceDesk.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { viewsOf } from "./catalog/viewRows.ts";
import type { StoredField } from "./fields.ts";
import type { ViewQuestion } from "./query/asked.ts";
import { resolveDisplayedFields } from "#protocol/tables/displayedFields.ts";
import { fieldsFor, roleFor } from "./rights.ts";
import { findTable } from "./schema.ts";

/** A table as people read it, from its first row on. */
export interface TableText {
  name: string;
  columns: string[];
  rows: string[][];
  /** The number of all rows, also of those that are left out. */
  total: number;
}

interface Wanted {
  tableId: string;
  /** The table's first one, where there is none with this id. */
  viewId?: unknown;
  /** The document that shows the table: whoever reads it reads its tables, too. */
  documentId: string;
  rows: number;
  language: Language;
}

/** Reads a table for texts in which it stands. Null where it is gone, or not for this person. */
export async function readTableText(
  backend: Backend,
  who: Actor,
  { tableId, viewId, documentId, rows, language }: Wanted,
): Promise<TableText | null> {
  const table = findTable(backend.db, tableId);
  if (!table || table.trashed_at) return null;
  const isInDocument = () => backend.resources.readsWithin(who.userId, documentId, "kivdata", tableId);
  const role = roleFor(backend, who, table) ?? (isInDocument() ? "viewer" : null);
  const views = viewsOf(backend.db, tableId);
  const view = views.find(({ id }) => id === viewId) ?? views[0];
  if (!role || !view) return null;
  const fields = resolveDisplayedFields(fieldsFor(backend, { table, role }), view);
  const { records, total } = await askForRecords(backend, {
    tableId,
    // also a board or a calendar is a list here
    view: { ...view, view_type: "grid", config: {}, groups: [] },
    role,
    query: { fields: fields.map(({ id }) => id), page_size: rows, page: 1 },
  });
  const textOf = createCellTexts(backend, table.organization_id, fields, records, language);
  return {
    name: table.name,
    columns: fields.map(({ name }) => name),
    rows: records.map(({ fields: cells }) => fields.map((field) => textOf(field, cells[field.id]))),
    total,
  };
}

export async function askForRecords({ reader }: Pick<Backend, "reader">, question: ViewQuestion) {
  const answer = new TextDecoder().decode(await reader("tables").ask("viewRecords", question));
  const { records, total } = (JSON.parse(answer) as ApiEnvelope<ViewRecordsResponse>).data!;
  return { records: records as TableRecord[], total };
}

/** People show by the names that they have in the organisation. */
export function createCellTexts(
  { db }: Pick<Backend, "db">,
  organizationId: string,
  fields: readonly StoredField[],
  records: readonly TableRecord[],
  language: Language,
): (field: StoredField, value: CellValue | undefined) => string {
  const people = fields.filter(({ field_type }) => classOfField(field_type) === "user");
  const ids = records.flatMap(({ fields: cells }) => people.flatMap(({ id }) => listOf(cells[id])));
  const profiles = profilesIn(db, organizationId, [...new Set(ids)]);
  const names = new Map(profiles.map(({ id, nickname }) => [id, nickname]));
  return (field, value) =>
    people.includes(field)
      ? listOf(value)
          .map((id) => names.get(id) ?? "")
          .join(", ")
      : shownText(field, value, language);
}

export const listOf = (value: CellValue | undefined) =>
  [value ?? []].flat().filter((item) => typeof item === "string");
