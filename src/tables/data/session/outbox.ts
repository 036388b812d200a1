import type { BulkAnswer, RecordRefusal } from "#protocol/api/table.ts";
import type { CellValue, TableRecord } from "#protocol/tables/model.ts";
import { ApiError } from "#src/services/api.ts";
import { chunksOf } from "../listValues.ts";
import type {
  CellEdit,
  CellProblem,
  ChangeAnswer,
  LostCell,
  NewRecord,
  PendingChanges,
  RecordPlace,
} from "../types.ts";

/**
 * What the person has changed and the server hasn't taken yet. Each request is one write; of those that touch the same
 * record one is under way at a time. What finds no answer stays and is sent again.
 */
export interface Outbox extends PendingChanges {
  edit(edits: readonly CellEdit[], groupId: string): Promise<ChangeAnswer>;
  /** `isHeld`: a draft, which waits until `release`. */
  create(
    records: readonly NewRecord[],
    place: RecordPlace | undefined,
    groupId: string,
    isHeld?: boolean,
  ): Promise<ChangeAnswer>;
  remove(ids: readonly string[], groupId: string): Promise<ChangeAnswer>;
  /** Removed records may be back: whoever takes them away now is somebody else. */
  forgetRemoved(): void;
  move(ids: readonly string[], place: MovePlace, groupId: string): Promise<ChangeAnswer>;
  /** A draft that is complete; nothing for one that has gone out already. */
  release(recordId: string): void;
  /** Ends a draft that the person has left: it goes out when something was typed, else it goes. */
  leave(recordId: string): void;
  /** All drafts in which something was typed. */
  releaseAll(): void;
  /** The person doesn't want these new records. False for those that the server may have. */
  discard(recordId: string): boolean;

  /** The record as the person has changed it. */
  overlay(id: string, stored?: TableRecord): TableRecord | undefined;
  /** Records that came, went or moved here, until the rows that were read know of it. */
  readonly placements: readonly Placement[];
  /** Forgets places of records up to this version: rows that show know everything up to it. */
  forgetPlacements(version: number): void;
  /**
   * Notes that another answers for the table from now on, and counts otherwise: what it says next knows of all that is
   * settled.
   */
  recountPlacements(version: number): void;
  /** Every change that would be lost with the window. */
  writes(): Write[];
  /** What an earlier window had not sent, or sent without hearing an answer. */
  restore(writes: readonly Write[]): Promise<ChangeAnswer>;
  /** Sends what waits. */
  flush(): void;
  /** Settles when no change is under way. */
  idle(): Promise<void>;
  discardAll(): void;
  /** Rejects cells that were written, and didn't last: each keeps a sign with what had stood there. */
  reject(cells: readonly LostCell[], message: string): void;
}

export interface MovePlace extends RecordPlace {
  /** The record below which it goes. Null: below none. Missing: below the same as before. */
  parentId?: string | null;
  parentFieldId?: string;
}

export interface Placement {
  kind: "create" | "remove" | "move";
  ids: readonly string[];
  place?: MovePlace | undefined;
  /** The version of the table when the server had taken the change; null until then. */
  version: number | null;
}

/** One request that waits to be sent to the table's server. */
export interface Write extends Omit<Placement, "kind"> {
  kind: "create" | "remove" | "move" | "update";
  /** The changed cells by record, then by field. */
  cells: Map<string, Map<string, PendingCell>>;
  groupId: string;
}

interface PendingCell {
  value: CellValue | null;
  base?: CellValue | null;
}

interface Operation extends Write {
  status: "held" | "waiting" | "sending";
  /** A draft may begin with cells that nobody has typed. */
  isTyped?: boolean;
  /** Whether the operation found no answer: the server may have it all the same. */
  mayStand?: boolean;
  answer: PromiseWithResolvers<ChangeAnswer>;
}

interface OutboxOptions {
  tableId: string;
  userId(): string;
  send(write: Write): Promise<BulkAnswer>;
  /** Called before the change leaves the list, so that no cell shows its old value in between. */
  onAnswer(answer: BulkAnswer, write: Write): void;
  /** Tells that these records look different now. */
  onTouch(ids: ReadonlySet<string>): void;
  onRefusal(error: unknown): void;
  /** Called when nothing was judged: somebody should call `flush` later. */
  onSilence(error: unknown): void;
}

/** Most records in each request. */
const CHUNK = 1_000;
const AT_ONCE = 4;

export function createOutbox({
  tableId,
  userId,
  send,
  onAnswer,
  onTouch,
  onRefusal,
  onSilence,
}: OutboxOptions): Outbox {
  let operations: Operation[] = [];
  let placements: Placement[] = [];
  const byRecord = new Map<string, Operation[]>();
  const refused = new Map<string, Pick<CellProblem, "recordId" | "fieldId" | "message" | "value">>();
  let problems: readonly CellProblem[] | undefined;
  const removed = new Set<string>();
  const listeners = new Set<() => void>();
  let idle: PromiseWithResolvers<void> | undefined;

  function tell(ids: Iterable<string>): void {
    problems = undefined;
    onTouch(new Set(ids));
    for (const listener of listeners) listener();
  }

  function add(
    kind: Write["kind"],
    ids: readonly string[],
    rest: Partial<Pick<Operation, "cells" | "place" | "status" | "mayStand">> & { groupId: string },
  ): Promise<ChangeAnswer> {
    const operation: Operation = {
      kind,
      ids,
      cells: new Map(),
      version: null,
      status: "waiting",
      answer: Promise.withResolvers(),
      ...rest,
    };
    // who started it may no longer be there to hear
    operation.answer.promise.catch(() => undefined);
    operations.push(operation);
    for (const id of ids) byRecord.set(id, [...(byRecord.get(id) ?? []), operation]);
    if (kind !== "update") placements = [...placements, operation as Placement];
    return operation.answer.promise;
  }

  function drop(operation: Operation, keepsPlace = false): void {
    operations = operations.filter((other) => other !== operation);
    for (const id of operation.ids) {
      const left = byRecord.get(id)?.filter((other) => other !== operation) ?? [];
      if (left.length > 0) byRecord.set(id, left);
      else byRecord.delete(id);
    }
    if (!keepsPlace) placements = placements.filter((placement) => placement !== operation);
  }

  /** The new record's creation, if it is still here, so that others can be added to it. */
  const unsentCreation = (id: string) =>
    byRecord
      .get(id)
      ?.find(({ kind, status, mayStand }) => kind === "create" && status !== "sending" && !mayStand);

  /**
   * Replaces a cell's change that waits. Of several values only the last one goes; it counts from what the first one
   * counted from.
   */
  function supersede(id: string, fieldId: string, cell: PendingCell): PendingCell {
    for (const operation of byRecord.get(id) ?? []) {
      if (operation.kind !== "update" || operation.status !== "waiting") continue;
      const older = operation.cells.get(id)?.get(fieldId);
      if (!older) continue;
      operation.cells.get(id)!.delete(fieldId);
      if ("base" in older) cell = { value: cell.value, base: older.base! };
    }
    return cell;
  }

  /** Writes whose cells have all got a newer value end with that one. */
  function endEmptied(newer: Promise<ChangeAnswer>): void {
    for (const operation of operations) {
      if (operation.kind !== "update" || operation.status !== "waiting") continue;
      if ([...operation.cells.values()].some((cells) => cells.size > 0)) continue;
      drop(operation);
      operation.answer.resolve(newer);
    }
  }

  function edit(edits: readonly CellEdit[], groupId: string): Promise<ChangeAnswer> {
    const touched = new Set<string>();
    const parts: Promise<ChangeAnswer>[] = [];
    let cells = new Map<string, Map<string, PendingCell>>();
    const close = () => {
      if (cells.size > 0) parts.push(add("update", [...cells.keys()], { cells, groupId }));
      cells = new Map();
    };
    for (const { recordId, fieldId, ...rest } of edits) {
      touched.add(recordId);
      refused.delete(keyOf(recordId, fieldId));
      const creation = unsentCreation(recordId);
      if (creation) {
        creation.cells.get(recordId)!.set(fieldId, { value: rest.value });
        creation.isTyped = true;
        if (creation.status !== "held") parts.push(creation.answer.promise);
        continue;
      }
      if (!cells.has(recordId) && cells.size >= CHUNK) close();
      const cell = supersede(recordId, fieldId, rest);
      if (!cells.has(recordId)) cells.set(recordId, new Map());
      cells.get(recordId)!.set(fieldId, cell);
    }
    close();
    if (parts.length > 0) endEmptied(parts.at(-1)!);
    tell(touched);
    flush();
    return together(parts);
  }

  function create(
    records: readonly NewRecord[],
    place: RecordPlace | undefined,
    groupId: string,
    isHeld = false,
  ): Promise<ChangeAnswer> {
    let next = place;
    const parts = chunksOf(records, CHUNK).map((chunk) => {
      const ids = chunk.map(({ id }) => id);
      const cells = new Map(
        chunk.map(({ id, fields }) => [id, cellsOf({ ...place?.groupValues, ...fields })]),
      );
      const part = add("create", ids, { cells, place: next, groupId, status: isHeld ? "held" : "waiting" });
      next = { ...place, anchorId: ids.at(-1)!, position: "after" };
      return part;
    });
    tell(records.map(({ id }) => id));
    flush();
    return together(parts);
  }

  function remove(ids: readonly string[], groupId: string): Promise<ChangeAnswer> {
    for (const id of ids) removed.add(id);
    // what the server doesn't know yet simply goes
    const known = ids.filter((id) => !discard(id));
    const parts = chunksOf(known, CHUNK).map((chunk) => add("remove", chunk, { groupId }));
    tell(ids);
    flush();
    return together(parts);
  }

  function move(ids: readonly string[], place: MovePlace, groupId: string): Promise<ChangeAnswer> {
    let next = place;
    const parts = chunksOf(ids, CHUNK).map((chunk) => {
      const part = add("move", chunk, { place: next, groupId });
      next = { ...place, anchorId: chunk.at(-1)!, position: "after" };
      return part;
    });
    tell(ids);
    flush();
    return together(parts);
  }

  function discard(recordId: string): boolean {
    const creation = unsentCreation(recordId);
    if (!creation) return false;
    creation.cells.delete(recordId);
    const ids = creation.ids.filter((id) => id !== recordId);
    const isLast = ids.length === 0;
    if (isLast) {
      drop(creation);
      creation.answer.resolve(NOTHING);
    } else {
      creation.ids = ids;
      placements = [...placements];
      byRecord.delete(recordId);
    }
    for (const [key, { recordId: id }] of refused) if (id === recordId) refused.delete(key);
    tell([recordId]);
    return true;
  }

  function flush(): void {
    const busy = new Set<string>();
    const unmade = new Set<string>();
    let underWay = operations.filter(({ status }) => status === "sending").length;
    for (const operation of operations) {
      const { kind, status, ids, place } = operation;
      // a record has to be there before others stand beside it
      const isBlocked = ids.some((id) => busy.has(id)) || (place?.anchorId && unmade.has(place.anchorId));
      for (const id of ids) busy.add(id);
      if (kind === "create") for (const id of ids) unmade.add(id);
      if (status !== "waiting" || isBlocked || underWay >= AT_ONCE) continue;
      underWay++;
      operation.status = "sending";
      void deliver(operation);
    }
    if (underWay > 0) return;
    idle?.resolve();
    idle = undefined;
  }

  async function deliver(operation: Operation): Promise<void> {
    try {
      const answer = await send(operation);
      if (!operations.includes(operation)) return;
      settle(operation, answer);
    } catch (error) {
      if (!operations.includes(operation)) return;
      if (isSilence(error)) {
        operation.status = "waiting";
        operation.mayStand = true;
        for (const listener of listeners) listener();
        onSilence(error);
        // whoever waits for the end learns that it isn't saved
        if (!operations.some(({ status }) => status === "sending")) {
          idle?.resolve();
          idle = undefined;
        }
        return;
      }
      onRefusal(error);
      refuse(operation, error);
    }
    flush();
  }

  function settle(operation: Operation, answer: BulkAnswer): void {
    onAnswer(answer, operation);
    const isWritten = new Set(operation.ids);
    for (const { record_id, field_id, message } of answer.errors) {
      if (!record_id) continue;
      isWritten.delete(record_id);
      note(operation, record_id, message, field_id);
    }
    drop(operation, true);
    if (operation.kind !== "update") {
      const done = { ...operation, ids: operation.ids.filter((id) => isWritten.has(id)) } as Placement;
      done.version = answer.latest_version;
      placements = placements.map((placement) => (placement === operation ? done : placement));
    }
    operation.answer.resolve({
      records: answer.records,
      refused: answer.errors,
      conflicts: answer.conflicts.filter(isRealConflict),
    });
    tell(operation.ids);
  }

  /** Ends a change of which nothing was written. */
  function refuse(operation: Operation, error: unknown): void {
    const message = error instanceof Error ? error.message : String(error);
    const [first] = operation.ids;
    const isDraft = operation.kind === "create" && operation.ids.length === 1;
    if (isDraft && operation.cells.get(first!)!.size > 0) {
      // what was typed into a new record stays in sight, until the person tries again or drops it
      operation.status = "held";
      operation.isTyped = true;
      operation.mayStand = false;
      const answer = operation.answer;
      operation.answer = Promise.withResolvers();
      operation.answer.promise.catch(() => undefined);
      answer.reject(error);
      note(operation, first!, message);
    } else {
      if (operation.kind === "update") for (const id of operation.ids) note(operation, id, message);
      drop(operation);
      operation.answer.reject(error);
    }
    tell(operation.ids);
  }

  function note(operation: Operation, recordId: string, message: string, fieldId?: string): void {
    for (const [id, { value }] of operation.cells.get(recordId) ?? [])
      if (!fieldId || id === fieldId || operation.kind === "update")
        refused.set(keyOf(recordId, id), { recordId, fieldId: id, message, value });
  }

  function listProblems(): readonly CellProblem[] {
    return (problems ??= [...refused].map(([key, problem]) => ({
      ...problem,
      retry() {
        const { recordId, fieldId, value } = problem;
        refused.delete(key);
        if (unsentCreation(recordId)) outbox.release(recordId);
        else void edit([{ recordId, fieldId, value }], crypto.randomUUID()).catch(() => undefined);
      },
      dismiss() {
        refused.delete(key);
        tell([problem.recordId]);
      },
    })));
  }

  const unsent = () => operations.filter((one) => one.status !== "held" || isBegun(one));

  const outbox: Outbox = {
    get count() {
      return unsent().length;
    },
    get placements() {
      return placements;
    },
    problems: listProblems,
    isNew: (id) => byRecord.get(id)?.some(({ kind }) => kind === "create") ?? false,
    isBlank(id) {
      const creation = unsentCreation(id);
      return creation?.status === "held" && !isBegun(creation);
    },
    wasRemoved: (id) => removed.has(id),
    forgetRemoved: () => removed.clear(),
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    edit,
    create,
    remove,
    move,
    discard,
    release(recordId) {
      const creation = unsentCreation(recordId);
      if (creation?.status !== "held") return;
      creation.status = "waiting";
      for (const [key, { recordId: id }] of refused) if (id === recordId) refused.delete(key);
      tell([recordId]);
      flush();
    },
    leave(recordId) {
      const creation = unsentCreation(recordId);
      if (creation && isBegun(creation)) outbox.release(recordId);
      else discard(recordId);
    },
    releaseAll() {
      for (const operation of operations)
        if (operation.status === "held" && isBegun(operation))
          for (const id of operation.ids) outbox.release(id);
    },
    overlay(id, stored) {
      const own = byRecord.get(id);
      if (!own) return stored;
      let record = stored;
      for (const { kind, cells } of own) {
        if (kind === "create") record ??= newRecord(id);
        const changes = cells.get(id);
        if (record && changes && changes.size > 0)
          record = { ...record, fields: withCells(record.fields, changes) };
      }
      return record;
    },
    forgetPlacements(version) {
      const left = placements.filter(
        (placement) => placement.version === null || placement.version > version,
      );
      if (left.length < placements.length) placements = left;
    },
    recountPlacements(version) {
      placements = placements.map((placement) =>
        placement.version === null ? placement : { ...placement, version },
      );
    },
    writes: () =>
      unsent().map(({ kind, ids, cells, place, groupId }) => ({
        kind,
        ids,
        cells,
        place,
        groupId,
        version: null,
      })),
    restore(writes) {
      const parts = writes.map(({ kind, ids, cells, place, groupId }) =>
        add(kind, ids, { cells, place, groupId, mayStand: true }),
      );
      tell(writes.flatMap(({ ids }) => ids));
      flush();
      return together(parts);
    },
    flush,
    async idle() {
      if (!operations.some(({ status }) => status === "sending")) return;
      idle ??= Promise.withResolvers();
      await idle.promise;
    },
    reject(cells, message) {
      for (const cell of cells) refused.set(keyOf(cell.recordId, cell.fieldId), { ...cell, message });
      tell(cells.map(({ recordId }) => recordId));
    },
    discardAll() {
      const ids = operations.flatMap((operation) => operation.ids);
      for (const { answer } of operations) answer.resolve(NOTHING);
      operations = [];
      placements = [];
      byRecord.clear();
      refused.clear();
      tell(ids);
    },
  };
  return outbox;

  function newRecord(id: string): TableRecord {
    const now = new Date().toISOString();
    const user = userId();
    return {
      id,
      table_id: tableId,
      fields: {},
      order: 0,
      version: 0,
      created_at: now,
      updated_at: now,
      created_by_id: user,
      updated_by_id: user,
    };
  }
}

const NOTHING: ChangeAnswer = { records: [], refused: [], conflicts: [] };

/** Settles with all its requests; fails when none of them has written anything. */
async function together(parts: readonly Promise<ChangeAnswer>[]): Promise<ChangeAnswer> {
  const outcomes = await Promise.allSettled(new Set(parts));
  const answers = outcomes.flatMap((outcome) => (outcome.status === "fulfilled" ? [outcome.value] : []));
  const failure = outcomes.find((outcome) => outcome.status === "rejected");
  if (failure && answers.length === 0) throw failure.reason;
  return {
    records: answers.flatMap(({ records }) => records),
    refused: answers.flatMap((answer): readonly RecordRefusal[] => answer.refused),
    conflicts: answers.flatMap(({ conflicts }) => conflicts),
  };
}

/** The server may come back, or find room on its disk again; it has judged nothing. */
export const isSilence = (error: unknown): boolean =>
  error instanceof ApiError && [0, 408, 429, 502, 503, 504, 507].includes(error.status);

/** A write that was sent twice meets itself. */
export const isRealConflict = ({ current, written }: ChangeAnswer["conflicts"][number]) =>
  JSON.stringify(current) !== JSON.stringify(written);

/** Something was typed into a draft, and not all of it taken back. */
const isBegun = ({ isTyped, cells }: Operation) =>
  isTyped === true &&
  [...cells.values()].some((fields) => [...fields.values()].some(({ value }) => value !== null));

const keyOf = (recordId: string, fieldId: string) => `${recordId}-${fieldId}`;

const cellsOf = (fields: NewRecord["fields"]) =>
  new Map(Object.entries(fields).map(([fieldId, value]): [string, PendingCell] => [fieldId, { value }]));

function withCells(fields: TableRecord["fields"], changes: ReadonlyMap<string, PendingCell>) {
  const next: Record<string, CellValue> = { ...fields };
  for (const [fieldId, { value }] of changes)
    if (value === null) delete next[fieldId];
    else next[fieldId] = value;
  return next;
}
