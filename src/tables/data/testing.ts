/*
 * Answers the requests of a table session out of memory, with made-up cells. createTestServer
 * keeps fields, views, row ids and written cells in its closure; a cell that nobody wrote is
 * computed by sampleCell when it is read. Requests other than preflight pass through answer, which
 * logs, waits and may fail before it touches that state. Changes to records then go through write,
 * which raises the version, logs the change and tells the listeners. Cells and ids must be changed
 * before write is called, since it reads from them what it sends.
 */
import type { BulkAnswer, RecordRefusal, TableDeltaPayload } from "#protocol/api/table.ts";
import { FIELD_TYPES, type FieldType, isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { CellValue, TableField, TableInfo, TableRecord, TableView } from "#protocol/tables/model.ts";
import { ApiError } from "#src/services/api.ts";
import { buildLocalViewRecords, findLocalCells } from "./query/localRecords.ts";
import { buildLocalStatistics } from "./query/localStatistics.ts";
import type { LocalTable } from "./query/localTable.ts";
import type { ServerListener, TableServer } from "./server.ts";
import { openSession } from "./session/openSession.ts";
import type { TableSession } from "./types.ts";

/** A table's server in memory, for tests and for looking at tables without host and backend. */
export interface TestServer extends TableServer {
  /** Every request waits so long. */
  delayMs: number;
  /** Whether the server answers nothing. */
  isSilent: boolean;
  /** What was asked of the server, in its order: "page", "update", … */
  readonly requests: string[];
  /** Refuses to write into a cell, in words. */
  refuses(recordId: string, fieldId: string, value: unknown): string | undefined;
  /** Somebody else changes a cell. The event may be lost. */
  editAsOther(recordId: string, fieldId: string, value: CellValue, isHeard?: boolean): void;
  /** Whether anybody tells what others do; requests are answered all the same. */
  tellStatus(isOnline: boolean): void;
  /** Has another server answer for the table from now on, as when its shared document has opened. */
  replace(): void;
  /** Others change so many cells a second, until the returned function is called. */
  letOthersWork(cellsPerSecond: number): () => void;
  cell(recordId: string, fieldId: string): CellValue | undefined;
  /** The ids in the order of the table. */
  readonly ids: readonly string[];
}

interface TestTable {
  /**
   * How many records there are at the start, 100,000 by default, with the ids r0, r1 and so on.
   */
  records?: number;
  /** The table's fields; by default one of each type, again and again, up to 40. */
  fields?: readonly Partial<TableField>[];
  /**
   * Only what should differ from testView's defaults.
   */
  view?: Partial<TableView>;
  delayMs?: number;
}

const TABLE_ID = "table";
const NOW = "2027-01-01T08:00:00.000Z";

/** The session is like any other, but in no list of open ones. */
export function openTestTable(options: TestTable = {}): { session: TableSession; server: TestServer } {
  const server = createTestServer(options);
  return { server, session: openSession(TABLE_ID, server) };
}

export function createTestServer({
  records: count = 100_000,
  fields: given,
  view = {},
  delayMs = 0,
}: TestTable = {}): TestServer {
  // The lists of fields, views and ids are replaced, not changed in place: local compares fields
  // and ids by identity, and answers already given keep what they held.
  let fields = (given ?? manyFields()).map(testField);
  let views: TableView[] = [testView(view)];
  let ids = Array.from({ length: count }, (_, index) => `r${index}`);
  // Written cells by record and field. Null stands for a cell that was emptied; a missing entry
  // means that nobody wrote it, and it shows its sample.
  const written = new Map<string, Map<string, CellValue | null>>();
  const versions = new Map<string, number>();
  // Every write, heard or not, from which `records` tells a client what it has missed.
  const log: { version: number; ids: readonly string[]; isDeleted: boolean }[] = [];
  // Steps to take back, the latest last; update puts them here.
  const undone: (() => void)[] = [];
  const listeners = new Set<ServerListener>();
  let version = 1;
  let snapshot: LocalTable | undefined;

  const cell = (id: string, fieldId: string): CellValue | undefined => {
    const own = written.get(id);
    if (own?.has(fieldId)) return own.get(fieldId) ?? undefined;
    // The id carries the sample's row: r12 has the samples of row 12 wherever it was moved to. An
    // id that yields no number has no samples, so such a record holds just what was written into
    // it.
    const index = id.startsWith("r") ? Number(id.slice(1)) : NaN;
    const place = fields.findIndex((field) => field.id === fieldId);
    return Number.isNaN(index) || place < 0 ? undefined : sampleCell(fields[place]!, place, index);
  };

  const recordOf = (id: string, order: number): TableRecord => ({
    id,
    table_id: TABLE_ID,
    fields: Object.fromEntries(
      fields.flatMap((field) => {
        const value = cell(id, field.id);
        // Empty cells are left out of the record instead of standing there as null.
        return value === undefined ? [] : [[field.id, value]];
      }),
    ),
    order,
    version: versions.get(id) ?? 1,
    created_at: NOW,
    updated_at: NOW,
    created_by_id: "user",
    updated_by_id: "user",
  });

  // Logs at once but works only after the wait, so an answer shows the state of that later moment.
  // Even without a delay it gives way once, so that no caller gets an answer synchronously.
  async function answer<Answer>(request: string, work: () => Answer): Promise<Answer> {
    server.requests.push(request);
    if (server.delayMs > 0) await new Promise((done) => setTimeout(done, server.delayMs));
    else await Promise.resolve();
    // Looked at after the wait: silence that begins meanwhile also fails requests under way, and
    // their work is never done.
    if (server.isSilent) throw new ApiError("no answer", 0);
    return work();
  }

  // Makes one version of a whole batch: three records changed at version 4 all get 5, and
  // previous_version says 4. When nothing changed, the version stays and no listener is told, but
  // the answer still carries the errors.
  function write(
    action: TableDeltaPayload["action"],
    changed: readonly string[],
    errors: RecordRefusal[] = [],
    isHeard = true,
  ): BulkAnswer {
    const previous_version = version;
    if (changed.length > 0) version++;
    const isDeleted = action === "records.deleted";
    for (const id of changed) versions.set(id, version);
    log.push({ version, ids: changed, isDeleted });
    const found = isDeleted ? [] : changed.map((id) => recordOf(id, 0));
    // The event holds the records themselves up to 50 of them; with 51 it only names their ids.
    const payload: TableDeltaPayload = {
      table_id: TABLE_ID,
      action,
      record_ids: [...changed],
      latest_version: version,
      previous_version,
      operation_group_id: null,
      metadata: { total: ids.length },
      ...(found.length <= 50 && { records: found }),
    };
    // Listeners hear of it after the current work, yet before the requester's await goes on, as
    // that promise resolves later. An unheard change has raised the version all the same: if 2 was
    // never told, the next event says previous_version 2 to a listener that last heard of 1, which
    // shows the gap.
    if (isHeard && changed.length > 0)
      queueMicrotask(() => {
        for (const listener of listeners) listener.onRecords(payload);
      });
    return {
      success_count: changed.length,
      errors,
      records: found,
      conflicts: [],
      deleted_record_ids: isDeleted ? [...changed] : [],
      failed_record_ids: errors.map(({ record_id }) => record_id ?? ""),
      latest_version: version,
      previous_version,
    };
  }

  // Fills a copy of the record's map and puts that in place, because undo steps hold on to the
  // earlier map and would lose the old values if it were changed directly. A call of write has to
  // follow, or local goes on with its snapshot.
  function setCells(id: string, values: Readonly<Record<string, unknown>>): void {
    const own = new Map(written.get(id));
    for (const [fieldId, value] of Object.entries(values)) own.set(fieldId, value as CellValue | null);
    written.set(id, own);
  }

  // Stops at the first refused cell, so a record yields one refusal at most. An empty message
  // counts as consent.
  function refusal(id: string, values: Readonly<Record<string, unknown>>, index: number): RecordRefusal[] {
    for (const [field_id, value] of Object.entries(values)) {
      const message = server.refuses(id, field_id, value);
      if (message) return [{ record_id: id, index, field_id, code: "invalid_value", message }];
    }
    return [];
  }

  // Takes the moved ids out first and looks for the anchor among the rest. With a, b, c, d, moving
  // a after c leaves b, c, d with the anchor at 1, so a goes in at 2: b, c, a, d. Without a
  // position it goes after the anchor; without an anchor, or with one that is itself moved or
  // unknown, to the end.
  function place(
    moved: readonly string[],
    order?: { anchor_record_id?: string; position?: "before" | "after" },
  ) {
    const others = ids.filter((id) => !moved.includes(id));
    const anchor = order?.anchor_record_id ? others.indexOf(order.anchor_record_id) : -1;
    const at = anchor < 0 ? others.length : anchor + (order?.position === "before" ? 0 : 1);
    ids = others.toSpliced(at, 0, ...moved);
  }

  function local(): LocalTable {
    // An unchanged table keeps the same snapshot object. Cells aren't compared, so only a raised
    // version tells that one of them has changed.
    if (snapshot?.fields !== fields || snapshot.ids !== ids || snapshot.version !== version)
      snapshot = { fields, ids, version, cell, record: recordOf };
    return snapshot;
  }

  const server: TestServer = {
    delayMs,
    isSilent: false,
    requests: [],
    // Accepts every value until a test puts its own function here; refusal looks it up on the
    // server at each call.
    refuses: () => undefined,
    cell,
    // A getter, since a plain property would keep the first list after `ids` was replaced.
    get ids() {
      return ids;
    },
    editAsOther(recordId, fieldId, value, isHeard = true) {
      setCells(recordId, { [fieldId]: value });
      write("records.updated", [recordId], [], isHeard);
    },
    tellStatus(isOnline) {
      for (const listener of listeners) listener.onStatus(isOnline);
    },
    replace() {
      for (const listener of listeners) listener.onReplaced(version);
    },
    letOthersWork(cellsPerSecond) {
      // Picked once, when the work begins. There must be at least one text field, and at least one
      // record.
      const texts = fields.filter(({ field_type }) => field_type === "text");
      let turn = 0;
      const timer = setInterval(() => {
        turn++;
        // Walks in steps of 7 through the first 200 rows: turn 1 edits row 7, and turn 29 row 3,
        // as 203 % 200 is 3.
        const id = ids[(turn * 7) % Math.min(ids.length, 200)]!;
        server.editAsOther(id, texts[turn % texts.length]!.id, `edited ${turn}`);
      }, 1_000 / cellsPerSecond);
      return () => clearInterval(timer);
    },

    info: () => answer("info", () => testInfo(fields.length, ids.length, version)),
    fields: () => answer("fields", () => ({ fields, schema_version: 1 })),
    createField: ({ id = "", ...field }) =>
      answer("createField", () => {
        // The number of fields so far is the new one's place: after 40 others, a text field
        // without a name is called "text 41".
        const made = testField({ ...field, id, field_type: field.field_type as FieldType }, fields.length);
        fields = [...fields, made];
        return made;
      }),
    updateField: (id, changes) =>
      answer("updateField", () => {
        fields = fields.map((field) => (field.id === id ? { ...field, ...changes } : field));
        return fields.find((field) => field.id === id)!;
      }),
    previewConversion: (id, { target_type }) =>
      answer("previewConversion", () => {
        const { name, field_type } = fields.find((field) => field.id === id)!;
        return {
          can_convert: true,
          field_name: name,
          from_type: field_type,
          to_type: target_type,
          success_rate: 100,
          cleared_count: 0,
          samples: [],
        };
      }),
    convertField: (id, { target_type, target_options = {} }) =>
      answer("convertField", () => {
        const field_type = target_type as FieldType;
        // Written cells stay as they are. Those that nobody wrote take samples of the new type
        // when next read.
        fields = fields.map((field) =>
          field.id === id ? { ...field, field_type, options: target_options } : field,
        );
        const field = fields.find((one) => one.id === id)!;
        return { success: true, field, affected_records: ids.length, cleared_count: 0 };
      }),
    removeField: (id) =>
      answer("removeField", () => {
        fields = fields.filter((field) => field.id !== id);
      }),
    reorderFields: () => answer("reorderFields", () => undefined),

    views: () => answer("views", () => views),
    createView: (made) =>
      answer("createView", () => {
        const created = {
          ...testView(made as Partial<TableView>),
          id: `view${views.length}`,
          order: views.length,
        };
        views = [...views, created];
        return created;
      }),
    updateView: (id, changes) =>
      answer("updateView", () => {
        views = views.map((one) => (one.id === id ? { ...one, ...changes } : one));
        return views.find((one) => one.id === id)!;
      }),
    updateColumns: (id, columns) =>
      answer("updateColumns", () => {
        // Merges on two levels: columns that aren't named stay, and so do the settings of a named
        // column that the request leaves out.
        views = views.map((one) => {
          if (one.id !== id) return one;
          const merged = Object.entries(columns).map(([key, meta]) => [
            key,
            { ...one.column_meta[key], ...meta },
          ]);
          return { ...one, column_meta: { ...one.column_meta, ...Object.fromEntries(merged) } };
        });
        return views.find((one) => one.id === id)!;
      }),
    deleteView: (id) =>
      answer("deleteView", () => {
        views = views.filter((one) => one.id !== id);
      }),
    reorderViews: () => answer("reorderViews", () => undefined),

    page: (viewId, query) =>
      answer("page", () =>
        buildLocalViewRecords(
          local(),
          views.find(({ id }) => id === viewId)!,
          query,
        ),
      ),
    statistics: (viewId, request) =>
      answer("statistics", () =>
        buildLocalStatistics(
          local(),
          views.find(({ id }) => id === viewId)!,
          request,
        ),
      ),
    search: (request) =>
      answer("search", () =>
        findLocalCells(
          local(),
          views.find(({ id }) => id === request.view_id)!,
          request,
        ),
      ),
    records: ({ since_version: since = 0 }) =>
      answer("records", () => {
        // Since version 3, with r1 and r2 updated in 4 and r2 deleted in 5, the answer has r1 as a
        // record and r2 as deleted. Ids that were deleted are taken out of the changed ones, so
        // none is told as both.
        const missed = log.filter((change) => change.version > since);
        const gone = missed.filter(({ isDeleted }) => isDeleted).flatMap((change) => change.ids);
        const changed = new Set(missed.flatMap((change) => change.ids).filter((id) => !gone.includes(id)));
        return {
          records: [...changed].map((id) => recordOf(id, 0)),
          deleted_record_ids: gone,
          delta: true,
          total: ids.length,
          matched_total: ids.length,
          page: 1,
          page_size: 500,
          latest_version: version,
        };
      }),
    record: (id) => answer("record", () => recordOf(id, 0)),
    create: ({ records: made, record_ids = [], order_context }) =>
      answer("create", () => {
        // Ids and values belong together by their index: record_ids[2] is the id of made[2].
        const errors = made.flatMap((values, index) => refusal(record_ids[index]!, values, index));
        const refused = new Set(errors.map(({ record_id }) => record_id));
        // An id that is already in the table gets no second row when a request is repeated.
        const news = record_ids.filter((id) => !refused.has(id) && !ids.includes(id));
        for (const [index, values] of made.entries()) setCells(record_ids[index]!, values);
        place(news, order_context);
        return write("records.created", news, errors);
      }),
    update: ({ updates }) =>
      answer("update", () => {
        const errors = updates.flatMap(({ record_id, fields: values = {} }, index) =>
          refusal(record_id, values, index),
        );
        const refused = new Set(errors.map(({ record_id }) => record_id));
        const taken = updates.filter(({ record_id }) => !refused.has(record_id));
        // A conflict is told but doesn't stop the write: if the base is "A", the cell holds "B"
        // and "C" is written, the answer names all three and the cell ends up with "C". This has
        // to run before setCells, or `current` would be the new value.
        const conflicts = taken.flatMap(({ record_id, fields: values = {}, base_snapshot = {} }) =>
          Object.entries(base_snapshot).flatMap(([field_id, base]) => {
            const current = cell(record_id, field_id) ?? null;
            // Compared as JSON, so that lists with the same content are equal; an empty cell
            // counts as null.
            if (JSON.stringify(current) === JSON.stringify(base)) return [];
            return [{ record_id, field_id, base, current, written: values[field_id] as CellValue | null }];
          }),
        );
        // Keeps the maps from before the write. A record that had none gets an empty one on undo,
        // and thereby its samples back.
        const before = new Map(taken.map(({ record_id }) => [record_id, written.get(record_id)]));
        undone.push(() => {
          for (const [id, cells] of before) written.set(id, cells ?? new Map());
          write("records.updated", [...before.keys()]);
        });
        for (const { record_id, fields: values = {} } of taken) setCells(record_id, values);
        return {
          ...write(
            "records.updated",
            taken.map(({ record_id }) => record_id),
            errors,
          ),
          conflicts,
        };
      }),
    remove: ({ record_ids }) =>
      answer("remove", () => {
        const gone = new Set(record_ids);
        // Only `ids` says which records are in the table; the cells written into a removed one
        // stay in `written`.
        ids = ids.filter((id) => !gone.has(id));
        return write("records.deleted", record_ids);
      }),
    move: ({ record_ids, ...order }) =>
      answer("move", () => {
        place(record_ids, order);
        return write("records.reordered", record_ids);
      }),

    // Doesn't go through answer: it isn't logged, doesn't wait and replies even when the server is
    // silent.
    preflight: async () => ({
      authorized: false,
      collab_mode: null,
      reason: null,
      visible_field_count: fields.length,
      total_field_count: fields.length,
      hidden_field_count: 0,
    }),
    undo: () =>
      answer("undo", () => {
        // Read before the step, which is itself a write: undoing at version 8 leads to 9, not back
        // to 7, and listeners hear of it. With nothing to undo, both versions are the same and
        // `done` is false.
        const previous_version = version;
        const step = undone.pop();
        step?.();
        return {
          done: step !== undefined,
          action: null,
          operation_group_id: null,
          skipped: [],
          restorable_fields: [],
          unrestorable_fields: [],
          latest_version: version,
          previous_version,
        };
      }),
    redo: () => server.undo(),
    undoStacks: () =>
      answer("undoStacks", () => ({
        can_undo: undone.length > 0,
        can_redo: false,
        next_undo: null,
        next_redo: null,
      })),
    // The first status comes in a microtask, when the caller already has the function that ends
    // the following.
    follow(listener) {
      listeners.add(listener);
      queueMicrotask(() => listener.onStatus(true));
      return () => listeners.delete(listener);
    },
  };
  return server;
}

// ---- What the table holds

const TYPES = FIELD_TYPES.filter(
  (type) => !isSystemField(type) && !["select", "attachment", "link"].includes(type),
);

/**
 * Goes through the types in turn and starts over after the last, so the mix depends on how many
 * FIELD_TYPES are left after the filter.
 */
const manyFields = (): Partial<TableField>[] =>
  Array.from({ length: 40 }, (_, index) => ({ field_type: TYPES[index % TYPES.length]! }));

/**
 * Colors go by position, so a sixth choice needs a sixth color. Another number of choices also
 * shifts the samples, which take the seed modulo the length.
 */
const CHOICES = ["客户", "报价", "已签约", "Lost", "Waiting"].map((value, index) => ({
  value,
  label: value,
  color: ["blue", "orange", "green", "red", "gray"][index]!,
}));

/**
 * What is given wins, as it is spread last; name and options are derived from the given type
 * before that. Any type with "select" in its name gets the choices, and the field at place 0 is
 * the primary one.
 */
const testField = (field: Partial<TableField>, place: number): TableField => ({
  id: `f${place}`,
  table_id: TABLE_ID,
  name: `${field.field_type ?? "text"} ${place + 1}`,
  field_type: "text",
  is_primary: place === 0,
  sort_order: place,
  description: "",
  default_value: null,
  options: field.field_type?.includes("select") ? { choices: CHOICES } : {},
  width: null,
  validation_rules: null,
  visibility_roles: [],
  ...field,
});

const testView = (view: Partial<TableView>): TableView => ({
  id: "view0",
  table_id: TABLE_ID,
  name: "All",
  view_type: "grid",
  description: "",
  filters: [],
  filter_logic: "and",
  sorts: [],
  groups: [],
  visible_fields: [],
  field_order: [],
  column_meta: {},
  config: {},
  is_shared: false,
  is_locked: false,
  order: 0,
  created_at: NOW,
  updated_at: NOW,
  ...view,
});

const testInfo = (field_count: number, row_count: number, latest_version: number): TableInfo => ({
  id: TABLE_ID,
  organization_id: "organization",
  space_id: null,
  space_name: "",
  owner_id: "user",
  name: "客户",
  icon: "",
  description: "",
  is_archived: false,
  field_count,
  row_count,
  schema_version: 1,
  latest_version,
  created_at: NOW,
  updated_at: NOW,
  current_user_role: "manager",
  metadata: { field_names: [], record_count: row_count, field_count },
});

/**
 * Includes several scripts, one of them written from right to left, and an entry with spaces. Its
 * length is part of every sampled text, as the seed is taken modulo it.
 */
const WORDS = ["张伟", "Garden", "订单", "Müller", "北京", "invoice", "スズキ", "تجربة", "long and winding"];

/** Always the same for the same place. A tenth of all cells is empty. */
function sampleCell({ field_type }: TableField, column: number, row: number): CellValue | undefined {
  // Mixes row and column into a whole number that is never negative, so that each remainder below
  // is a valid index. Row 0 in column 0 gives 205062927: a number field shows 629.27, a rating 3,
  // and a text "スズキ 1".
  const seed = Math.abs(Math.imul(row + 1, 2_654_435_761) ^ Math.imul(column + 1, 40_503)) >>> 3;
  // The first column is never empty.
  if (column > 0 && seed % 10 === 0) return undefined;
  const word = WORDS[seed % WORDS.length]!;
  const choice = CHOICES[seed % CHOICES.length]!.value;
  switch (field_type) {
    case "number":
    case "currency":
      return (seed % 1_000_000) / 100;
    case "percent":
      return (seed % 100) / 100;
    case "rating":
      return (seed % 5) + 1;
    case "checkbox":
      return seed % 2 === 0;
    case "select":
    case "single_select":
      return choice;
    case "multi_select":
      // The set drops a repeated choice: seed 205062927 picks index 2 both times, which leaves one
      // value.
      return [...new Set([choice, CHOICES[(seed >> 4) % CHOICES.length]!.value])];
    case "date":
      // Date.UTC carries surplus days into later months: a remainder of 27 gives 2026-01-28, and
      // one of 31 gives 2026-02-01.
      return new Date(Date.UTC(2026, 0, 1 + (seed % 700))).toISOString().slice(0, 10);
    case "email":
      return `person${seed % 1_000}@example.org`;
    case "url":
      return `https://example.org/${seed % 1_000}`;
    case "phone":
      return `1380000${String(seed % 10_000).padStart(4, "0")}`;
    case "long_text":
      // The line break is there in each sample, so long texts have two lines.
      return `${word} ${seed}\n${WORDS[(seed >> 5) % WORDS.length]}`;
    case "user":
      return `user${seed % 5}`;
    default:
      return `${word} ${row + 1}`;
  }
}
