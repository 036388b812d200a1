import type { BulkAnswer, BulkUpdateRequest } from "#protocol/api/table.ts";
import { isSameCell } from "#protocol/tables/cells.ts";
import type { TableField, TableRecord } from "#protocol/tables/model.ts";
import { dropCopy, readCopyOf } from "#src/realtime/collabCopies.ts";
import { ApiError } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { memberNames } from "../members.ts";
import type { TableServer } from "../server.ts";
import { isSilence } from "../session/outbox.ts";
import type { LostCell } from "../types.ts";
import { forgetStructure, readStructure } from "./keptStructures.ts";
import { writtenIn } from "./leftEdits.ts";
import { overwrittenText, tellDeletedFields, tellNotTaken, tellRefused } from "./returnNotices.ts";
import { cellKey, judgeReturn, type LiveWrite, refusedOf } from "./unsentEdits.ts";

const log = createLogger("LiveTable");

interface LeftCopy {
  tableId: string;
  /** The name of the document in which the table was edited, and isn't any more. */
  documentName: string;
  userId: string;
}

/**
 * The table is too large by now to be edited in its document, or was closed to the person: what a window without a
 * connection has left in the copy goes by requests. Others' words stay where they have written since, and the person
 * finds their own in a notice. Throws when nobody answers.
 */
export async function bringLeft(
  requests: TableServer,
  { tableId, documentName, userId }: LeftCopy,
  onLost: (cells: readonly LostCell[], reason: string) => void,
): Promise<void> {
  const copy = await readCopyOf(documentName, userId).catch(() => undefined);
  if (!copy) return;
  const known = await readStructure(tableId).catch(() => undefined);
  const { fields: present } = await requests.fields();
  const isGone = ({ id }: TableField) => present.every((field) => field.id !== id);
  const fields = [...present, ...(known?.fields.filter(isGone) ?? [])];
  const writes = writtenIn(copy, fields);
  try {
    const { answers, records } = await sendUnlessChanged(requests, writes, present);
    const refused = refusedOf(writes, answers);
    const table = {
      has: (id: string) => records.has(id),
      cell: (id: string, fieldId: string) => records.get(id)?.fields[fieldId],
    };
    const outcome = judgeReturn(writes, table, present, new Set(refused.map(cellKey)));
    const message = overwrittenText();
    const overwritten = outcome.overwritten.map((cell) => ({ ...cell, message }));
    tellNotTaken([...refused, ...overwritten], fields, memberNames());
    tellDeletedFields(outcome.inDeletedFields, fields, memberNames());
    if (overwritten.length > 0) onLost(overwritten, message);
  } catch (error) {
    if (isSilence(error)) throw error;
    if (!(error instanceof ApiError) || error.status >= 500)
      return log.warn("edits of a table stay in the copy on this computer:", error);
    tellRefused(writes, fields, memberNames(), error.status === 403 ? undefined : error.message);
  }
  await dropCopy(documentName, userId);
  await forgetStructure(tableId);
}

/** Sends what is left, unless it was changed since, and answers the records as they stand then. */
async function sendUnlessChanged(
  server: TableServer,
  writes: readonly LiveWrite[],
  fields: readonly TableField[],
): Promise<{ answers: BulkAnswer[]; records: ReadonlyMap<string, TableRecord> }> {
  const answers: BulkAnswer[] = [];
  const records = new Map<string, TableRecord>();
  const fieldOf = new Map(fields.map((field) => [field.id, field]));
  for (const { kind, request } of writes)
    if (kind === "create") {
      const made = request.records.map(inPresentFields);
      const present = take(await server.create({ ...request, records: made }));
      // some may have stood already: a copy needn't know all that the server has
      const updates = made.map((cells, index) => ({ record_id: request.record_ids![index]!, fields: cells }));
      answers.push(await update({ ...request, updates }, present));
    } else if (kind === "update") {
      // changes nothing, and answers them
      const updates = request.updates.map(({ record_id }) => ({ record_id }));
      answers.push(await update(request, take(await server.update({ updates }))));
    } else answers.push(await server[kind](request as never));
  return { answers, records };

  function take(answer: BulkAnswer): BulkAnswer {
    for (const record of answer.records) records.set(record.id, record);
    return answer;
  }

  function inPresentFields(cells: Readonly<Record<string, unknown>>): Record<string, unknown> {
    return Object.fromEntries(Object.entries(cells).filter(([id]) => fieldOf.has(id)));
  }

  async function update(
    { updates, operation_group_id }: Pick<BulkUpdateRequest, "updates" | "operation_group_id">,
    present: BulkAnswer,
  ): Promise<BulkAnswer> {
    const due = updates.flatMap(({ record_id, fields: cells = {}, base_snapshot: base = {} }) => {
      const record = records.get(record_id);
      const own = Object.entries(inPresentFields(cells)).filter(([fieldId]) =>
        isSameCell(fieldOf.get(fieldId)!.field_type, base[fieldId], record?.fields[fieldId]),
      );
      return record && own.length > 0 ? [{ record_id, fields: Object.fromEntries(own) }] : [];
    });
    if (due.length === 0) return present;
    const answer = take(await server.update({ updates: due, operation_group_id }));
    return { ...answer, errors: [...present.errors, ...answer.errors] };
  }
}
