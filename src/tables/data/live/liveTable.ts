/*
 * Keeps a plain copy of every record beside the shared Yjs document and serves pages, statistics
 * and searches from it. Writes go the other way: they are checked, put into the document in one
 * transaction, and come back through the deep observer, which renews the copy, raises the version
 * and tells the scene. Changes from other windows take that same path. The observer has run by the
 * time a transaction of its own returns, so an answer has to be built after the write to show the
 * new cells. When the table is no longer needed, end stops the following.
 */
import { type Doc, Map as SharedMap, type YEvent } from "yjs";
import type {
  BulkAnswer,
  BulkCreateRequest,
  BulkUpdateRequest,
  CellConflict,
  MoveRecordsRequest,
  RecordRefusal,
  SearchRecordsRequest,
  TableDeltaPayload,
  ViewRecordsQuery,
  ViewStatisticsRequest,
} from "#protocol/api/table.ts";
import { addressIn, type FileAddresses } from "#protocol/fileAddresses.ts";
import { isSameCell, normalizeCell } from "#protocol/tables/cells.ts";
import { applyFieldDefaultValues } from "#protocol/tables/defaults.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import { LIVE_POSITION, LIVE_RECORDS, liveKey } from "#protocol/tables/liveTable.ts";
import type {
  AttachmentReference,
  CellValue,
  LinkedRecord,
  TableField,
  TableRecord,
  TableView,
} from "#protocol/tables/model.ts";
import { allocatePositionIds, isPosition } from "#protocol/tables/positions.ts";
import { ApiError } from "#src/services/api.ts";
import { refusalText } from "../refusalText.ts";
import { buildLocalViewRecords, findLocalCells } from "../query/localRecords.ts";
import { buildLocalStatistics } from "../query/localStatistics.ts";
import type { LocalTable } from "../query/localTable.ts";
import { LOCAL } from "./undoManager.ts";

/**
 * What the table needs from its surroundings. The functions are asked again when needed, and
 * fields() should return the same array as long as nothing has changed, since a new one makes
 * every record be read again.
 */
export interface LiveTableScene {
  tableId: string;
  userId: string;
  /** The fields as the server has them. */
  fields(): readonly TableField[];
  views(): readonly TableView[];
  /** People, by their ids. */
  names(): Readonly<Record<string, string>>;
  /** The name of a board's column for records without a value. */
  ungroupedLabel: string;
  files: FileAddresses | undefined;
  onChange(change: TableDeltaPayload): void;
}

export type LiveTable = ReturnType<typeof createLiveTable>;

/**
 * One map for each record, with its position and its cells under the keys that liveKey makes of
 * field ids. Other windows write here too, so values are unknown until looked at.
 */
type SharedRecord = SharedMap<unknown>;

/** Beyond every key: a record that somebody wrote without a place. */
const AT_THE_END = "~";

/**
 * The records of a table in the document in which everybody edits them: answers like the server, and at once. What the
 * person changes here is in the document when the call returns; the connection brings it on its way.
 */
export function createLiveTable(document: Doc, firstVersion: number, scene: LiveTableScene) {
  const shared = document.getMap<SharedRecord>(LIVE_RECORDS);
  const { tableId, userId } = scene;
  let version = firstVersion;
  let fieldIds = readFieldIds();
  const held = new Map<string, TableRecord>();
  /** The keys by which they stand in order. */
  const places = new Map<string, string>();
  // Has to come after fieldIds, held and places, which hold uses, and before the observer is
  // attached, so that records already there aren't told as new.
  for (const id of shared.keys()) hold(id);
  // The sorted ids, or undefined when they must be sorted again.
  let ids: readonly string[] | undefined;
  let snapshot: LocalTable | undefined;

  function readFieldIds() {
    const fields = scene.fields();
    return { fields, byKey: new Map(fields.map(({ id }) => [liveKey(id), id])) };
  }

  // Builds the plain copy of a record from the document. Keys without a known field are left out,
  // and null counts as empty. Addresses of files are put into the copy alone, so they don't get
  // into the document.
  function hold(id: string, ownVersion = version): void {
    const record = shared.get(id);
    const cells: Record<string, CellValue> = {};
    if (record instanceof SharedMap)
      for (const [key, value] of record.entries()) {
        const fieldId = fieldIds.byKey.get(key);
        if (fieldId !== undefined && value !== null) cells[fieldId] = value as CellValue;
      }
    if (scene.files)
      for (const { id: fieldId, field_type } of fieldIds.fields) {
        const files = field_type === "attachment" ? cells[fieldId] : undefined;
        if (Array.isArray(files))
          cells[fieldId] = (files as readonly AttachmentReference[]).map((file) => ({
            ...file,
            url: addressIn(scene.files!, file.file_id, file.name),
          }));
      }
    const position = record instanceof SharedMap ? record.get(LIVE_POSITION) : undefined;
    places.set(id, isPosition(position) ? position : AT_THE_END);
    held.set(id, {
      id,
      table_id: tableId,
      fields: cells,
      order: 0,
      version: ownVersion,
      created_at: "",
      updated_at: "",
      created_by_id: "",
      updated_by_id: "",
    });
  }

  /** The records in the order of the table. */
  const inOrder = () =>
    (ids ??= [...held.keys()].sort((one, other) => {
      // Records with the same key are ordered by id, so that every window shows them alike: two
      // without a place, "a" and "b", both have "~" and stand as a, b.
      const [left, right] = [places.get(one)!, places.get(other)!];
      return left === right ? (one < other ? -1 : 1) : left < right ? -1 : 1;
    }));

  function local(): LocalTable {
    refreshFields();
    // New fields can arrive without a change of version, so both are compared before the last
    // snapshot is used again.
    if (snapshot?.version !== version || snapshot.fields !== fieldIds.fields)
      snapshot = {
        fields: fieldIds.fields,
        ids: inOrder(),
        version,
        cell: (id, fieldId) => held.get(id)?.fields[fieldId],
        record: (id, order) => ({ ...held.get(id)!, order }),
        userDisplayNameById: scene.names(),
        ungroupedLabel: scene.ungroupedLabel,
      };
    return snapshot;
  }

  /** Reads the fields anew: new ones bring cells that nobody here has read yet. */
  function refreshFields(): void {
    if (fieldIds.fields === scene.fields()) return;
    fieldIds = readFieldIds();
    for (const id of held.keys()) hold(id);
  }

  // Hears of each transaction, from here or elsewhere. An event on the outer map means records
  // that were put in or taken out; one further down means cells, and its path begins with the
  // record's id. Deletions are told first and on their own, the rest together.
  function follow(events: readonly YEvent<SharedMap<unknown>>[]): void {
    refreshFields();
    const changed = new Set<string>();
    const [added, removed, moved]: Set<string>[] = [new Set(), new Set(), new Set()] as never;
    for (const event of events)
      if (event.target === (shared as SharedMap<unknown>))
        for (const [id, { action }] of event.changes.keys) {
          // Asks the document as it is now, not the event, whether the record is gone.
          if (!shared.has(id)) removed!.add(id);
          else if (action === "add" || !held.has(id)) added!.add(id);
          else changed.add(id);
        }
      else {
        const id = String(event.path[0]);
        changed.add(id);
        if (event.keys.has(LIVE_POSITION)) moved!.add(id);
      }
    const gone = [...removed!].filter((id) => held.delete(id));
    if (gone.length > 0) tell("records.deleted", gone);
    const there = [...changed, ...added!].filter((id) => shared.has(id));
    if (there.length === 0) return;
    // The version rises in tell, after this, so the records take the coming number. If a
    // transaction deletes and adds at version 5, the deletion makes it 6 and the added records are
    // held with 7.
    for (const id of there) hold(id, version + 1);
    tell(
      added!.size > 0 ? "records.created" : moved!.size > 0 ? "records.changed" : "records.updated",
      there,
    );
  }

  // Gives a change its number and passes it on. The order is thrown away except after mere updates
  // of cells, so held and places must be renewed before this call, as onChange may read pages at
  // once.
  function tell(action: TableDeltaPayload["action"], record_ids: string[]): void {
    const previous_version = version++;
    if (action !== "records.updated") ids = undefined;
    scene.onChange({
      table_id: tableId,
      action,
      record_ids,
      records: action === "records.deleted" ? [] : record_ids.map((id) => held.get(id)!),
      latest_version: version,
      previous_version,
      operation_group_id: null,
      metadata: { total: held.size },
    });
  }

  shared.observeDeep(follow as never);

  /** What a change did, in the form of an answer. */
  function answer(
    recordIds: readonly string[],
    {
      errors = [],
      conflicts = [],
      deleted = [],
    }: { errors?: RecordRefusal[]; conflicts?: CellConflict[]; deleted?: string[] },
  ): BulkAnswer {
    // Both versions are the present one, because onChange has already told the step from the
    // former number to this one.
    return {
      success_count: recordIds.length + deleted.length,
      errors,
      records: recordIds.flatMap((id) => held.get(id) ?? []),
      conflicts,
      deleted_record_ids: deleted,
      failed_record_ids: errors.flatMap(({ record_id }) => record_id ?? []),
      latest_version: version,
      previous_version: version,
    };
  }

  /** Checks cells. A refused one refuses its record, as with the server. */
  function check(cells: Readonly<Record<string, unknown>>, record_id: string, index: number) {
    const checked = new Map<TableField, CellValue | null>();
    const errors: RecordRefusal[] = [];
    for (const [field_id, value] of Object.entries(cells)) {
      const field = scene.fields().find(({ id }) => id === field_id);
      // deleted meanwhile
      if (!field) continue;
      const found = normalizeCell(field, value);
      if (found.valid)
        checked.set(field, field.field_type === "link" ? titled(found.value, value) : found.value);
      else
        errors.push({
          record_id,
          index,
          field_id,
          code: found.errorCode,
          ...(found.params && { params: found.params }),
          message: refusalText(found),
        });
    }
    return { checked, errors };
  }

  // One transaction makes one round of the observer, however many cells it holds. The origin LOCAL
  // marks the change as this person's own, apart from those that come in from others.
  const write = (work: () => void) => document.transact(work, LOCAL);

  function viewNamed(viewId: string | undefined): TableView {
    const view = scene.views().find(({ id }) => id === viewId);
    if (!view) throw new ApiError("the view has gone", 404);
    return view;
  }

  /** Keys for records beside another one; throws where there is no room left. */
  function placesFor(
    recordIds: readonly string[],
    {
      anchor_record_id: anchorId,
      position = "after",
    }: { anchor_record_id?: string; position?: "before" | "after" } = {},
  ): string[] {
    const moving = new Set(recordIds);
    // Moving records can't be their own neighbours, so they are left out first. Among r1, r2, r3,
    // "before r2" gives next = 1 and keys between r1 and r2. An unknown anchor, or one that moves
    // itself, means the end.
    const others = inOrder().filter((id) => !moving.has(id));
    const at = anchorId === undefined ? -1 : others.indexOf(anchorId);
    const next = at < 0 ? others.length : at + (position === "before" ? 0 : 1);
    const keyAt = (index: number) => {
      const key = places.get(others[index] ?? "");
      return key === undefined || key === AT_THE_END ? null : key;
    };
    return allocatePositionIds(keyAt(next - 1), keyAt(next), recordIds);
  }

  return {
    document,
    version: () => version,
    has: (id: string) => held.has(id),
    cell: (id: string, fieldId: string) => held.get(id)?.fields[fieldId],
    page: (viewId: string, query: ViewRecordsQuery) =>
      buildLocalViewRecords(local(), viewNamed(viewId), query),
    statistics: (viewId: string, request: ViewStatisticsRequest) =>
      buildLocalStatistics(local(), viewNamed(viewId), request),
    search: (request: SearchRecordsRequest) => findLocalCells(local(), viewNamed(request.view_id), request),

    create({ records, record_ids = [], order_context }: Omit<BulkCreateRequest, "table_id">): BulkAnswer {
      refreshFields();
      const errors: RecordRefusal[] = [];
      const fresh = records.flatMap((cells, index) => {
        const id = record_ids[index]!;
        // sent before, when nobody answered
        if (held.has(id)) return [];
        // Cells that were given win over the values of the group in which the record is made.
        const filled = applyFieldDefaultValues(
          { ...order_context?.group_values, ...cells },
          scene.fields(),
          userId,
        );
        const found = check(filled, id, index);
        errors.push(...found.errors);
        return found.errors.length > 0 ? [] : [{ id, cells: found.checked }];
      });
      // Reckoned for the accepted records alone, so that the indexes agree, and before the
      // transaction, so that a lack of room throws while the document is still unchanged.
      const places = placesFor(
        fresh.map(({ id }) => id),
        order_context,
      );
      write(() => {
        for (const [index, { id, cells }] of fresh.entries()) {
          const entries = [...cells].flatMap(([field, value]): [string, unknown][] =>
            value === null ? [] : [[liveKey(field.id), value]],
          );
          // Later entries win under the same key, so a cell that was given replaces the record's
          // own value.
          shared.set(id, new SharedMap([[LIVE_POSITION, places[index]], ...ownValues(), ...entries]));
        }
      });
      return answer(record_ids, { errors });
    },

    update({ updates }: BulkUpdateRequest): BulkAnswer {
      refreshFields();
      const errors: RecordRefusal[] = [];
      const conflicts: CellConflict[] = [];
      // Collected first and run together, so that all accepted records change in one transaction
      // and nothing is written if there is nothing to change.
      const writes: (() => void)[] = [];
      const written: string[] = [];
      for (const [index, { record_id, fields: cells = {}, base_snapshot = {} }] of updates.entries()) {
        const record = shared.get(record_id);
        // deleted meanwhile: whoever did it has been told, and so is this person
        if (!(record instanceof SharedMap)) continue;
        const found = check(cells, record_id, index);
        errors.push(...found.errors);
        if (found.errors.length > 0) continue;
        written.push(record_id);
        for (const [field, value] of found.checked) {
          const current = held.get(record_id)?.fields[field.id] ?? null;
          const base = base_snapshot[field.id];
          // Cells without a base aren't judged, whereas a base of null says that the person saw an
          // empty cell. With base "r1", current "Ben" and new "Ann" the conflict is noted and
          // "Ann" still written.
          if (Object.hasOwn(base_snapshot, field.id) && !isSameCell(field.field_type, base, current))
            conflicts.push({ record_id, field_id: field.id, base, current, written: value });
          if (isSameCell(field.field_type, current, value)) continue;
          writes.push(() => {
            // An emptied cell loses its key, the same form that create gives to null.
            if (value === null) record.delete(liveKey(field.id));
            else record.set(liveKey(field.id), value);
          });
        }
      }
      if (writes.length > 0) write(() => writes.forEach((work) => work()));
      return answer(written, { errors, conflicts });
    },

    remove(recordIds: readonly string[]): BulkAnswer {
      const there = recordIds.filter((id) => shared.has(id));
      write(() => there.forEach((id) => shared.delete(id)));
      // Ids that were already gone count as deleted too, since the wish is fulfilled either way.
      return answer([], { deleted: [...recordIds] });
    },

    /** Moves records, only among those that hang below the same one. */
    move({ record_ids, ...order }: Omit<MoveRecordsRequest, "table_id">): BulkAnswer {
      const there = record_ids.filter((id) => shared.has(id));
      const places = placesFor(there, order);
      // Changes nothing but the position, so cells that others edit at the same time stay theirs.
      // The records keep the order in which they were given.
      write(() => there.forEach((id, index) => shared.get(id)!.set(LIVE_POSITION, places[index])));
      return answer(there, {});
    },

    end: () => shared.unobserveDeep(follow as never),
  };

  /** What the record knows of itself, until the server says it. */
  function ownValues(): [string, unknown][] {
    // System fields whose type ends in "_time" get this moment, the others the person's id.
    const now = new Date().toISOString();
    return scene
      .fields()
      .filter(({ field_type }) => isSystemField(field_type))
      .map(({ id, field_type }) => [liveKey(id), field_type.endsWith("_time") ? now : userId]);
  }
}

/**
 * Links with the titles that the person saw: else they would show none until the server writes the cell anew, which could
 * take the place of what the person does there meanwhile.
 */
function titled(links: CellValue | null, seen: unknown): CellValue | null {
  if (!Array.isArray(links) || !Array.isArray(seen)) return links;
  // A link whose title wasn't seen gets an empty one.
  const titles = new Map((seen as LinkedRecord[]).map(({ id, title = "" }) => [id, title]));
  return (links as LinkedRecord[]).map(({ id }) => ({ id, title: titles.get(id) ?? "" }));
}
