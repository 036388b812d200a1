import type { MoveRecordsRequest } from "#protocol/api/table.ts";
import type { LinkedRecord } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import { tableFailure } from "../failures.ts";
import type { StoredField } from "../fields.ts";
import { recordsTable } from "../physical.ts";
import { readRecords } from "../recordRows.ts";
import { type Admitted, fieldsFor } from "../rights.ts";
import type { Refusal } from "./checkCells.ts";
import { findGap, placeIn } from "./place.ts";
import { findParentField } from "./subRecords.ts";
import { type WrittenRecords, writeRecords } from "./writeRecords.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";

/**
 * Puts records beside another one, in the order in which they are named, and below another one where that is said.
 * All of them or none.
 */
export function moveRecords(
  backend: Backend,
  admitted: Admitted,
  request: MoveRecordsRequest,
): WrittenRecords {
  const { db } = backend;
  const { who, table } = admitted;
  const { anchor_record_id: anchorId, position = "after", parent_record_id: parentId } = request;
  return db.transaction(() => {
    const moving = standing(request.record_ids);
    if (parentId && standing([parentId]).length === 0) throw tableFailure("RECORD_GONE");
    const gap =
      anchorId === undefined
        ? { left: lastKey(moving), right: null }
        : findGap(db, table, anchorId, position, moving);
    if (!gap) throw tableFailure("RECORD_GONE");
    const { placed, spread } = placeIn(db, table, gap, moving);

    const field =
      parentId === undefined ? undefined : findParentField(backend, admitted, request.parent_field_id);
    const heads = new Set(field ? headsOf(field, moving) : []);
    const update = placed.map((one) => ({
      ...one,
      fields: field && heads.has(one.id) ? { [field.id]: parentId ?? null } : {},
    }));
    const written = writeRecords(
      backend,
      table,
      { update, spread },
      {
        who,
        fields: fieldsFor(backend, admitted),
        groupId: request.operation_group_id,
        via: "request",
        parentFieldId: field?.id,
      },
    );
    refuseBranches(written.refused);
    return written;
  });

  function standing(ids: readonly string[]): string[] {
    const rows = db.all<{ id: string }>`SELECT record_id AS id FROM record_places
      WHERE table_no = ${table.no} AND record_id IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;
    const known = new Set(rows.map(({ id }) => id));
    return [...new Set(ids)].filter((id) => known.has(id));
  }

  function lastKey(moving: readonly string[]): string | null {
    const [last] = db.query<{ position: string }>({
      text: `SELECT position FROM ${recordsTable(table.no)} WHERE id NOT IN (SELECT value FROM json_each(?))
        ORDER BY position DESC LIMIT 1`,
      values: [JSON.stringify(moving)],
    });
    return last?.position ?? null;
  }

  /** Those records that don't hang below another one that moves: the others stay below theirs. */
  function headsOf(field: StoredField, moving: readonly string[]): string[] {
    const rows = db.all<{ n: number }>`SELECT n FROM record_places
      WHERE record_id IN (SELECT value FROM json_each(${JSON.stringify(moving)}))`;
    const records = readRecords(
      db,
      table,
      [field],
      rows.map(({ n }) => n),
    );
    return records.flatMap(({ id, fields }) => {
      const [parent] = (fields[field.id] ?? []) as readonly LinkedRecord[];
      return parent && moving.includes(parent.id) ? [] : [id];
    });
  }
}

/** A record can't hang below itself, nor too deep: then nothing is written. To be called within the transaction. */
export function refuseBranches(refused: readonly Refusal[]) {
  for (const { code } of refused)
    if (code === "PARENT_CYCLE" || code === "PARENT_DEPTH")
      throw tableFailure(code, { values: { limit: TABLE_LIMITS.depth } });
}
