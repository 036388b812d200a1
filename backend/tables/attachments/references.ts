import type { StoredFileRecord } from "#protocol/api/storage.ts";
import type { AttachmentReference } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { fromColumn } from "../columns.ts";
import { tableFailure } from "../failures.ts";
import type { StoredField } from "../fields.ts";
import { column, recordsTable } from "../physical.ts";
import { type Admitted, fieldsFor } from "../rights.ts";
import type { TableRow } from "../schema.ts";
import { writeRecords } from "../records/writeRecords.ts";

/** A field of files, and the record whose cell is meant; without one, the page writes the cell. */
export interface AttachmentPlace {
  field: StoredField;
  recordId?: string | undefined;
}

const fileOf = (referenceId: string) => referenceId.split(".")[0]!;

export function referenceTo(
  file: StoredFileRecord,
  { field, recordId }: AttachmentPlace,
  reference_id = file.file_id,
): AttachmentReference {
  return {
    reference_id,
    file_id: file.file_id,
    table_id: field.table_id,
    field_id: field.id,
    ...(recordId && { record_id: recordId }),
    name: file.file_name,
    size: file.file_size,
    mime_type: file.content_type,
    url: file.access_url,
  };
}

/** Puts files into a cell, behind those that it has; one that is in it already stays where it is. */
export function putIntoCell(
  backend: Backend,
  { who, table }: Admitted,
  field: StoredField,
  recordId: string,
  reference: AttachmentReference,
) {
  const now = cellOf(backend, table, field, recordId);
  if (now.some(({ reference_id }) => reference_id === reference.reference_id)) return;
  writeCell(backend, who, table, field, recordId, [...now, reference]);
}

/** Out of whichever cell it is in; one that never got into any is deleted with its file. */
export function removeReference(backend: Backend, admitted: Admitted, referenceId: string) {
  const { who, table } = admitted;
  for (const field of fieldsFor(backend, admitted).filter(isOfFiles)) {
    const name = column(field.slot!);
    const rows = backend.db.query<{ id: string }>({
      text: `SELECT id FROM ${recordsTable(table.no)} WHERE instr(${name}, ?)`,
      values: [JSON.stringify({ reference_id: referenceId }).slice(1, -1)],
    });
    for (const { id } of rows) {
      const rest = cellOf(backend, table, field, id).filter(
        ({ reference_id }) => reference_id !== referenceId,
      );
      writeCell(backend, who, table, field, id, rest);
    }
  }
  backend.storage.discard([fileOf(referenceId)], who.userId);
}

export const isOfFiles = ({ field_type }: StoredField) => field_type === "attachment";

/** The table that has the file of this reference, or for which it was uploaded. */
export function tableOfReference({ storage }: Backend, referenceId: string, context: string): string {
  const owner = storage.ownerOf(fileOf(referenceId));
  if (owner?.context !== context) throw failure("NOT_FOUND");
  return owner.contextId;
}

function cellOf(
  { db }: Backend,
  table: TableRow,
  field: StoredField,
  recordId: string,
): readonly AttachmentReference[] {
  const [row] = db.query<{ value: unknown }>({
    text: `SELECT ${column(field.slot!)} AS value FROM ${recordsTable(table.no)} WHERE id = ?`,
    values: [recordId],
  });
  if (!row) throw tableFailure("RECORD_GONE");
  return (fromColumn(field, row.value) ?? []) as AttachmentReference[];
}

function writeCell(
  backend: Backend,
  who: Actor,
  table: TableRow,
  field: StoredField,
  id: string,
  files: readonly AttachmentReference[],
) {
  const update = [{ id, fields: { [field.id]: files } }];
  const { refused } = writeRecords(backend, table, { update }, { who, via: "request" });
  if (refused.length > 0) throw failure("VALIDATION_ERROR", { data: { errors: refused } });
}
