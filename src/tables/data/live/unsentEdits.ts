import type { Doc, Map as SharedMap, YEvent } from "yjs";
import type {
  BulkAnswer,
  BulkCreateRequest,
  BulkDeleteRequest,
  BulkUpdateRequest,
  MoveRecordsRequest,
  RecordRefusal,
} from "#protocol/api/table.ts";
import { isSameCell } from "#protocol/tables/cells.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import { LIVE_RECORDS, liveKey } from "#protocol/tables/liveTable.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { CellValue, TableField } from "#protocol/tables/model.ts";
import { chunksOf } from "../listValues.ts";
import type { TableServer } from "../server.ts";
import type { LostCell } from "../types.ts";
import type { LiveTable } from "./liveTable.ts";

/** What the person has done in the document, as a request would say it. */
export type LiveWrite = (
  | { kind: "create"; request: Omit<BulkCreateRequest, "table_id"> }
  | { kind: "update"; request: BulkUpdateRequest }
  | { kind: "remove"; request: BulkDeleteRequest }
  | { kind: "move"; request: Omit<MoveRecordsRequest, "table_id"> }
) & {
  /** Whether the change comes from taking a step back, or doing it again: its words needn't be the person's. */
  isStep?: true;
};

/** What `work`, which takes a step back or does it again, changes in the document. */
export function writtenByStep(work: () => void, document: Doc, fields: readonly TableField[]): LiveWrite[] {
  const records = document.getMap<SharedMap<unknown>>(LIVE_RECORDS);
  const cellsIn = (id: string, isMeant: (key: string) => boolean) =>
    Object.fromEntries(
      fields.flatMap((field) => {
        const key = liveKey(field.id);
        const isOwn = !isSystemField(field.field_type) && isMeant(key);
        return isOwn ? [[field.id, records.get(id)!.get(key) ?? null]] : [];
      }),
    ) as Record<string, CellValue | null>;
  const updates: { record_id: string; fields: Record<string, CellValue | null> }[] = [];
  const created: string[] = [];
  const removed: string[] = [];
  const note = (events: readonly YEvent<SharedMap<unknown>>[]) => {
    for (const { target, path, keys } of events)
      if (target !== (records as SharedMap<unknown>)) {
        const record_id = String(path[0]);
        const changed = cellsIn(record_id, (key) => keys.has(key));
        // it may only stand elsewhere
        if (Object.keys(changed).length > 0) updates.push({ record_id, fields: changed });
      } else for (const id of keys.keys()) (records.has(id) ? created : removed).push(id);
  };
  records.observeDeep(note as never);
  try {
    work();
  } finally {
    records.unobserveDeep(note as never);
  }
  const isStep = true;
  return [
    ...inParts(created, (record_ids): LiveWrite => {
      const cells = record_ids.map((id) => cellsIn(id, () => true));
      return { kind: "create", request: { record_ids, records: cells }, isStep };
    }),
    ...inParts(updates, (part): LiveWrite => ({ kind: "update", request: { updates: part }, isStep })),
    ...inParts(removed, (record_ids): LiveWrite => ({ kind: "remove", request: { record_ids }, isStep })),
  ];
}

/** Changes in parts, as many at once as the server takes. */
export const inParts = <Item>(items: readonly Item[], write: (part: Item[]) => LiveWrite): LiveWrite[] =>
  chunksOf(items, TABLE_LIMITS.write).map((part) => write([...part]));

/**
 * The changes without the removal of records that came back afterwards: the server takes none back that it has let go.
 */
export function lasting(writes: readonly LiveWrite[]): LiveWrite[] {
  const made = new Set<string>();
  return writes
    .toReversed()
    .flatMap((write) => {
      if (write.kind === "create") write.request.record_ids?.forEach((id) => made.add(id));
      if (write.kind !== "remove") return write;
      const record_ids = write.request.record_ids.filter((id) => !made.has(id));
      return record_ids.length > 0 ? { ...write, request: { ...write.request, record_ids } } : [];
    })
    .toReversed();
}

/** The document is closed: sends them the other way, in their order. */
export async function sendByRequests(
  server: Pick<TableServer, "create" | "update" | "remove" | "move">,
  writes: readonly LiveWrite[],
): Promise<BulkAnswer[]> {
  const answers = [];
  for (const { kind, request } of writes) answers.push(await server[kind](request as never));
  return answers;
}

/** What the server didn't take of some changes, for its reason. */
export function refusedOf(
  writes: readonly LiveWrite[],
  answers: readonly BulkAnswer[],
): (LostCell & Pick<RecordRefusal, "message">)[] {
  return answers.flatMap(({ errors }, place) =>
    errors.flatMap(({ record_id, message }) =>
      cellsOf(writes[place]!)
        .filter(({ recordId }) => recordId === record_id)
        .map((cell) => ({ ...cell, message })),
    ),
  );
}

/** What the server has taken out of the document again, as the person wrote it last. */
export function takenOut(
  writes: readonly LiveWrite[],
  errors: readonly Omit<RecordRefusal, "index">[],
): (LostCell & Pick<RecordRefusal, "message" | "code">)[] {
  const cells = [...lastCells(writes).values()];
  return errors.flatMap(({ record_id, field_id, code, message }) =>
    cells
      .filter(({ recordId, fieldId }) => recordId === record_id && isOfField(fieldId, field_id))
      .map((cell) => ({ ...cell, code, message })),
  );
}

/** A field that was deleted meanwhile is known by its key alone. */
const isOfField = (fieldId: string, refused: string | undefined) =>
  refused === undefined || liveKey(fieldId) === liveKey(refused);

/** What the person wrote last into each cell, unless they have taken it back. */
function lastCells(writes: readonly LiveWrite[]): Map<string, LostCell> {
  const last = new Map<string, LostCell>();
  const own = new Set<string>();
  for (const write of writes)
    for (const cell of cellsOf(write)) {
      const key = cellKey(cell);
      const words = `${key} ${JSON.stringify(cell.value)}`;
      if (!write.isStep) own.add(words);
      if (own.has(words)) last.set(key, cell);
      else last.delete(key);
    }
  return last;
}

export const cellKey = ({ recordId, fieldId }: Omit<LostCell, "value">) => `${recordId} ${fieldId}`;

function cellsOf({ kind, request }: LiveWrite): LostCell[] {
  const records =
    kind === "create"
      ? request.records.map((cells, index) => [request.record_ids![index]!, cells] as const)
      : kind === "update"
        ? request.updates.map(({ record_id, fields = {} }) => [record_id, fields] as const)
        : [];
  return records.flatMap(([recordId, cells]) =>
    Object.entries(cells).map(([fieldId, value]) => ({
      recordId,
      fieldId,
      value: value as CellValue | null,
    })),
  );
}

export interface ReturnOutcome {
  /** Cells in which somebody else's value stands now. */
  overwritten: LostCell[];
  /** How many cells are as the person left them. */
  kept: number;
  inDeletedRecords: LostCell[];
  inDeletedFields: LostCell[];
}

/**
 * What has become of edits that were made without a connection, once everybody's are together. Of those that are `told`
 * (by `cellKey`) the person has heard already.
 */
export function judgeReturn(
  writes: readonly LiveWrite[],
  table: Pick<LiveTable, "has" | "cell">,
  fields: readonly TableField[],
  told: ReadonlySet<string> = new Set(),
): ReturnOutcome {
  const removed = new Set(
    lasting(writes).flatMap(({ kind, request }) => (kind === "remove" ? request.record_ids : [])),
  );

  const outcome: ReturnOutcome = { overwritten: [], kept: 0, inDeletedRecords: [], inDeletedFields: [] };
  for (const [key, cell] of lastCells(writes)) {
    const { recordId, fieldId, value } = cell;
    if (removed.has(recordId) || told.has(key)) continue;
    const field = fields.find(({ id }) => id === fieldId);
    if (!table.has(recordId)) outcome.inDeletedRecords.push(cell);
    else if (!field) outcome.inDeletedFields.push(cell);
    else if (isSameCell(field.field_type, value, table.cell(recordId, fieldId))) outcome.kept++;
    else outcome.overwritten.push(cell);
  }
  return outcome;
}
