import type { Context } from "hono";
import { z } from "zod";
import { type BulkAnswer, type FieldKeyType, RECORD, UNDO_REDO } from "#protocol/api/table.ts";
import { languageFrom } from "#protocol/language.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { TableRecord } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import { failure, invalid } from "../../core/failure.ts";
import { answer, languageOf, pathId, readBody, route } from "../../core/http.ts";
import { tableFailure } from "../failures.ts";
import { readRecords } from "../recordRows.ts";
import { type Admitted, admitReader, admitToTable, fieldsFor } from "../rights.ts";
import { FILE_CONTEXT, findRecord } from "../schema.ts";
import { findNamed } from "./findNamed.ts";
import { goneRecords } from "./history.ts";
import { moveRecords, refuseBranches } from "./moveRecords.ts";
import { namedCells } from "./names.ts";
import { inEitherSpelling } from "../keyType.ts";
import { lastBelow } from "./parents.ts";
import { placeNew } from "./place.ts";
import { explained } from "./refusals.ts";
import { addParentField, findParentField } from "./subRecords.ts";
import { takeBackLast, undoStacks } from "./undo.ts";
import { takeHalfChangesBack } from "./wholeWork.ts";
import { type RecordChanges, type WrittenRecords, writeRecords } from "./writeRecords.ts";

/** How large a request may be: 1,000 records with long texts. */
const MAX_BYTES = 50 * 1024 * 1024;

const cells = z.record(z.string(), z.unknown());
const keyType = z.enum(["id", "name"]).default("id");
const groupId = z.string().max(100).optional();
const isTrial = z.boolean().optional();
const orderContext = z
  .object({
    anchor_record_id: z.string().optional(),
    position: z.enum(["before", "after"]).default("after"),
    group_values: cells.optional(),
  })
  .optional();
const most = <Item extends z.ZodType>(item: Item) => z.array(item).max(TABLE_LIMITS.write);

const requests = {
  create: z.object({
    table_id: z.string(),
    id: z.uuid().optional(),
    fields: cells.optional(),
    data: cells.optional(),
    fieldKeyType: keyType,
    order_context: orderContext,
    operation_group_id: groupId,
  }),
  bulkCreate: z.object({
    table_id: z.string(),
    records: most(cells),
    record_ids: most(z.uuid()).optional(),
    fieldKeyType: keyType,
    order_context: orderContext,
    operation_group_id: groupId,
    is_trial: isTrial,
  }),
  bulkUpdate: z.object({
    table_id: z.string().optional(),
    updates: most(
      z.object({
        record_id: z.string(),
        fields: cells.optional(),
        data: cells.optional(),
        base_snapshot: cells.optional(),
      }),
    ),
    field_key_type: keyType,
    operation_group_id: groupId,
    is_trial: isTrial,
  }),
  move: z.object({
    table_id: z.string(),
    record_ids: most(z.string()),
    anchor_record_id: z.string().optional(),
    position: z.enum(["before", "after"]).optional(),
    parent_record_id: z.string().nullish(),
    parent_field_id: z.string().optional(),
    operation_group_id: groupId,
  }),
  subRecord: z.object({
    table_id: z.string(),
    parent_record_id: z.string(),
    parent_field_id: z.string().optional(),
    id: z.uuid().optional(),
    fields: cells.optional(),
    data: cells.optional(),
    fieldKeyType: keyType,
    operation_group_id: groupId,
  }),
  undo: z.object({ operation_group_id: groupId }),
  bulkDelete: z.object({
    table_id: z.string().optional(),
    record_ids: most(z.string()),
    operation_group_id: groupId,
    is_trial: isTrial,
  }),
};

export function recordRoutes(backend: Backend) {
  const { api, db } = backend;
  takeHalfChangesBack(backend);

  api.get(route(RECORD.DETAIL, "id"), (c) => {
    const id = pathId(c, "id");
    const admitted = admitReader(backend, c, findRecord(db, id)?.table.id);
    return answer<typeof RECORD.DETAIL>(c, recordsOf(admitted, [id])[0]!);
  });

  api.post(RECORD.CREATE, async (c) => {
    const request = await readBody(c, inEitherSpelling(requests.create), MAX_BYTES);
    const { id, fieldKeyType, order_context, operation_group_id } = request;
    const admitted = admitToTable(backend, c, request.table_id, "editor");
    const sent = [{ id, fields: request.fields ?? request.data ?? {} }];
    const changes = placeNew(db, admitted.table, named(admitted, sent, fieldKeyType), order_context);
    const written = write(admitted, changes, operation_group_id);
    return answer<typeof RECORD.CREATE>(c, {
      ...theOnlyOne(c, admitted, written),
      ...versionsOf(written),
    });
  });

  api.post(RECORD.CREATE_SUB_RECORD, async (c) => {
    const request = await readBody(c, inEitherSpelling(requests.subRecord), MAX_BYTES);
    const { id, parent_record_id: parent, fieldKeyType, operation_group_id: group } = request;
    const admitted = admitToTable(backend, c, request.table_id, "editor");
    if (findRecord(db, parent)?.table.id !== admitted.table.id) throw tableFailure("RECORD_GONE");
    const sent = [{ id, fields: request.fields ?? request.data ?? {} }];
    const [first] = named(admitted, sent, fieldKeyType);
    return db.transaction(() => {
      const field =
        findParentField(backend, admitted, request.parent_field_id) ??
        addParentField(backend, admitted, languageFrom(languageOf(c)));
      const record = { ...first!, fields: { ...first!.fields, [field.id]: parent } };
      const anchor_record_id = lastBelow(db, admitted.table, field, parent) ?? parent;
      const changes = placeNew(db, admitted.table, [record], { anchor_record_id });
      const written = write(admitted, changes, group, field.id);
      refuseBranches(written.refused);
      return answer<typeof RECORD.CREATE_SUB_RECORD>(c, {
        record: theOnlyOne(c, admitted, written),
        parent_field_id: field.id,
        ...versionsOf(written),
      });
    });
  });

  api.post(RECORD.MOVE, async (c) => {
    const request = await readBody(c, requests.move);
    const admitted = admitToTable(backend, c, request.table_id, "editor");
    const written = moveRecords(backend, admitted, request);
    return answer<typeof RECORD.MOVE>(c, {
      ...bulkAnswer(c, admitted, written, written.updated),
      failed_record_ids: request.record_ids.filter((id) => !written.updated.includes(id)),
    });
  });

  api.delete(route(RECORD.DELETE, "id"), (c) => {
    const id = pathId(c, "id");
    const admitted = admitToTable(backend, c, findRecord(db, id)?.table.id, "editor");
    return answer<typeof RECORD.DELETE>(c, versionsOf(write(admitted, { remove: [id] })));
  });

  api.post(RECORD.BULK_CREATE, async (c) => {
    const { records, record_ids, is_trial, ...request } = await readBody(
      c,
      inEitherSpelling(requests.bulkCreate),
      MAX_BYTES,
    );
    const admitted = admitToTable(backend, c, request.table_id, "editor");
    const sent = records.map((fields, index) => ({ id: record_ids?.[index], fields }));
    const made = named(admitted, sent, request.fieldKeyType);
    const changes = placeNew(db, admitted.table, made, request.order_context);
    const done = perhaps(is_trial, () => {
      const written = write(admitted, changes, request.operation_group_id);
      return bulkAnswer(c, admitted, written, written.created);
    });
    return answer<typeof RECORD.BULK_CREATE>(c, done);
  });

  api.post(RECORD.BULK_UPDATE, async (c) => {
    const request = await readBody(c, inEitherSpelling(requests.bulkUpdate), MAX_BYTES);
    const { updates, field_key_type, operation_group_id, table_id, is_trial } = request;
    const admitted = admitAll(
      c,
      updates.map(({ record_id }) => record_id),
    );
    if (!admitted || (table_id ?? admitted.table.id) !== admitted.table.id) throw failure("NOT_FOUND");
    const sent = updates.map(({ record_id: id, fields, data, base_snapshot: base }) => ({
      id,
      fields: fields ?? data ?? {},
      base,
    }));
    const update = named(admitted, sent, field_key_type);
    const done = perhaps(is_trial, () => {
      const written = write(admitted, { update }, operation_group_id);
      return bulkAnswer(c, admitted, written, written.updated);
    });
    return answer<typeof RECORD.BULK_UPDATE>(c, done);
  });

  api.post(RECORD.BULK_DELETE, async (c) => {
    const { record_ids, operation_group_id, table_id, is_trial } = await readBody(c, requests.bulkDelete);
    const admitted = admitAll(c, record_ids);
    if (!admitted || (table_id ?? admitted.table.id) !== admitted.table.id) throw failure("NOT_FOUND");
    const done = perhaps(is_trial, () => {
      const written = write(admitted, { remove: record_ids }, operation_group_id);
      // sent again because the answer got lost, or by two people at once: gone is gone
      const deleted = goneRecords(db, record_ids).flatMap(({ id, table_id }) =>
        table_id === admitted.table.id ? [id] : [],
      );
      return {
        ...bulkAnswer(c, admitted, written, []),
        success_count: deleted.length,
        deleted_record_ids: deleted,
        failed_record_ids: record_ids.filter((id) => !deleted.includes(id)),
      };
    });
    return answer<typeof RECORD.BULK_DELETE>(c, done);
  });

  api.post(route(UNDO_REDO.UNDO, "id"), async (c) => {
    const admitted = admitToTable(backend, c, pathId(c, "id"), "editor");
    const { operation_group_id } = await readBody(c, requests.undo);
    return answer<typeof UNDO_REDO.UNDO>(
      c,
      await takeBackLast(backend, admitted, "undo", operation_group_id),
    );
  });

  api.post(route(UNDO_REDO.REDO, "id"), async (c) => {
    const admitted = admitToTable(backend, c, pathId(c, "id"), "editor");
    const { operation_group_id } = await readBody(c, requests.undo);
    return answer<typeof UNDO_REDO.REDO>(
      c,
      await takeBackLast(backend, admitted, "redo", operation_group_id),
    );
  });

  api.get(route(UNDO_REDO.STACKS, "id"), (c) =>
    answer<typeof UNDO_REDO.STACKS>(c, undoStacks(backend, admitReader(backend, c, pathId(c, "id")))),
  );

  const perhaps = <Result>(isTrial: boolean | undefined, work: () => Result): Result =>
    isTrial ? db.rehearse(work) : work();

  /** The table of records that are all in one, or were until they were deleted. */
  function admitAll(c: Context, recordIds: readonly string[]): Admitted | undefined {
    const [first, ...others] = db.all<{ id: string }>`SELECT DISTINCT tables.id FROM record_places
      JOIN tables ON tables.no = table_no
      WHERE record_id IN (SELECT value FROM json_each(${JSON.stringify(recordIds)}))`;
    if (others.length > 0) throw invalid("record_ids", "these records are of several tables");
    const tableId = first?.id ?? goneRecords(db, recordIds)[0]?.table_id;
    return tableId === undefined ? undefined : admitToTable(backend, c, tableId, "editor");
  }

  function named<Sent extends { fields: Record<string, unknown> }>(
    admitted: Admitted,
    sent: readonly Sent[],
    keyType: FieldKeyType,
  ): readonly Sent[] {
    const fields = fieldsFor(backend, admitted);
    const records = namedCells(fields, sent, keyType);
    return keyType === "id" ? records : findNamed(backend, admitted, fields, records);
  }

  const write = (admitted: Admitted, changes: RecordChanges, groupId?: string, parentFieldId?: string) =>
    writeRecords(backend, admitted.table, changes, {
      who: admitted.who,
      fields: fieldsFor(backend, admitted),
      groupId,
      via: "request",
      parentFieldId,
    });

  function theOnlyOne(c: Context, admitted: Admitted, { created, refused }: WrittenRecords): TableRecord {
    const errors = explained(refused, fieldsFor(backend, admitted), languageOf(c));
    if (errors.length > 0) throw failure("VALIDATION_ERROR", { data: { errors } });
    return recordsOf(admitted, created)[0]!;
  }

  function recordsOf(admitted: Admitted, ids: readonly string[]): TableRecord[] {
    const rows = db.all<{ record_id: string; n: number }>`SELECT record_id, n FROM record_places
      WHERE record_id IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;
    const numbers = new Map(rows.map(({ record_id, n }) => [record_id, n]));
    const ns = ids.flatMap((id) => numbers.get(id) ?? []);
    const files = backend.storage.addressesOf(FILE_CONTEXT, admitted.table.id);
    return readRecords(db, admitted.table, fieldsFor(backend, admitted), ns, files);
  }

  function bulkAnswer(
    c: Context,
    admitted: Admitted,
    written: WrittenRecords,
    ids: readonly string[],
  ): BulkAnswer {
    return {
      ...versionsOf(written),
      success_count: ids.length + written.removed.length,
      errors: explained(written.refused, fieldsFor(backend, admitted), languageOf(c)),
      records: recordsOf(admitted, ids),
      conflicts: written.conflicts,
      deleted_record_ids: written.removed,
      failed_record_ids: [],
    };
  }
}

const versionsOf = ({ version, previousVersion }: WrittenRecords) => ({
  latest_version: version,
  previous_version: previousVersion,
});
