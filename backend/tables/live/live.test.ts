/*
 * Tests that a table's rows and its shared document come to the same state, with a backend started
 * for each test and real `CollabProvider` windows connected to it. `open` gives a window through
 * which a test edits the document, while the table client changes the rows by requests. Both sides
 * answer with a delay, so the tests wait with `eventually`, and `expectEqual` compares cells and
 * order once the window is synced. What a test opens is put into `endings` and ended before the
 * backend closes.
 */
import "fake-indexeddb/auto";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Map as SharedMap, UndoManager } from "yjs";
import { FIELD, RECORD, TABLE, UNDO_REDO } from "#protocol/api/table.ts";
import { COLLAB_PATH, sharedName } from "#protocol/collab.ts";
import { newId } from "#protocol/ids.ts";
import {
  CELLS_REFUSED,
  LIVE_META,
  LIVE_POSITION,
  LIVE_RECORDS,
  liveKey,
  RECORDS_DELETED,
} from "#protocol/tables/liveTable.ts";
import type { TableField, TableInfo, TableRecord } from "#protocol/tables/model.ts";
import { allocatePositionIdBetween } from "#protocol/tables/positions.ts";
import { CollabProvider } from "#src/realtime/collabProvider.ts";
import { openCuttableLink } from "../../../tests/cuttableLink.ts";
import { eventually } from "../../../tests/eventually.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";
import { createTableClient, type TableClient } from "../testing.ts";

// Only the waits are shortened: a window that lost its connection tries again after some 20 to 200
// ms, so the tests needn't sit out the usual delays.
vi.mock("#src/realtime/collab/constants.ts", async (original) => ({
  ...(await original<object>()),
  RECONNECTION: { delay: 20, minDelay: 20, factor: 1.5, maxDelay: 200, jitter: true },
  CONFIRMATION_MS: 100,
}));
// Bounds this small can be crossed with some dozens of records: a table becomes live below the
// lower one, and once live stays so up to the upper one.
vi.mock("#protocol/tables/liveTable.ts", async (original) => ({
  ...(await original<object>()),
  LIVE_CELLS: { begins: 40, ends: 80 },
}));

let backend: TestBackend;
let ann: TestPerson;
let client: TableClient;
let organizationId: string;
let endings: (() => unknown)[];
beforeEach(async () => {
  // Errors still show, among them those that `renew` catches and only logs.
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  endings = [];
  backend = await startTestBackend();
  ({ id: organizationId, owner: ann } = await backend.createTeam());
  client = createTableClient(backend, organizationId);
});
afterEach(async () => {
  // In reverse, so that a window disconnects before the link it goes through is closed.
  for (const end of endings.reverse()) await end();
  await backend.close();
});

/** A window in which somebody has the table open. */
function open(
  person: TestPerson,
  table: TableInfo,
  {
    type = "table",
    address = backend.url.replace("http", "ws"),
  }: { type?: "table" | "table-people"; address?: string } = {},
) {
  // Without a local store the window begins empty, so the records it shows before any edit have
  // come over the connection.
  const provider = new CollabProvider({
    serverUrl: address + COLLAB_PATH.table,
    documentName: sharedName(organizationId, type, table.id),
    token: person.token,
    user: { id: person.id, name: person.phone, color: "#888" },
    enableIndexedDB: false,
  });
  provider.connect();
  endings.push(() => provider.disconnect());
  const document = () => provider.getYDoc();
  const records = () => document().getMap<SharedMap<unknown>>(LIVE_RECORDS);
  // The origin "local" sets these edits apart from changes that arrive from the backend; the
  // `UndoManager` below tracks nothing else.
  const edit = (work: () => void) => document().transact(work, "local");
  return {
    provider,
    document,
    records,
    edit,
    // Says only that the window's edits have been confirmed. What the backend then corrects in the
    // document may arrive later.
    synced: () =>
      eventually(() => {
        expect(provider.getState().status).toBe("synced");
        expect(provider.hasUnsyncedEdits()).toBe(false);
      }),
    // Gives undefined for a missing record as well as for an empty cell, whereas `set` throws if
    // the record isn't there.
    cell: (id: string, field: TableField) => records().get(id)?.get(liveKey(field.id)),
    set: (id: string, field: TableField, value: unknown) =>
      edit(() => records().get(id)!.set(liveKey(field.id), value)),
    // Puts the record there as a whole, so `touchedBy` notes it without single keys. An id that is
    // already there has its record replaced.
    add: (id: string, cells: Record<string, unknown>) =>
      edit(() => records().set(id, new SharedMap(Object.entries(cells)))),
  };
}

const rowsOf = async (table: TableInfo): Promise<TableRecord[]> =>
  (await client.send(ann, "GET", RECORD.LIST(table.id))).data!.records;

/** Cells and order of everything, as table and document have them. */
async function expectEqual(table: TableInfo, window: ReturnType<typeof open>) {
  await window.synced();
  // Both sides are read anew at each attempt, since either may still be catching up.
  await eventually(async () => {
    const rows = await rowsOf(table);
    const shared = [...window.records()].map(
      ([id, record]) => ({ id, ...record.toJSON() }) as Record<string, unknown>,
    );
    // A shared map has no order of its own, so the records are sorted by their position, as plain
    // strings. The position is then left out of the comparison, because it has done its work in
    // the order.
    const order = shared.toSorted((one, other) =>
      String(one[LIVE_POSITION]) < String(other[LIVE_POSITION]) ? -1 : 1,
    );
    expect(order.map(({ [LIVE_POSITION]: _place, ...record }) => record)).toEqual(
      rows.map(({ id, fields }) => ({
        id,
        ...Object.fromEntries(Object.entries(fields).map(([fieldId, value]) => [liveKey(fieldId), value])),
      })),
    );
  });
}

it("keeps document and rows equal, whoever writes where", async () => {
  const table = await client.createTable(ann);
  const [name] = (await client.fieldsOf(ann, table)) as [TableField];
  const amount = (await client.createField(ann, table, { name: "Amount", field_type: "number" })).data!;
  const [first, second] = await client.fill(
    ann,
    table,
    { [name.name]: "A", Amount: 1 },
    { [name.name]: "B" },
  );
  const window = open(ann, table);
  await expectEqual(table, window);

  // Written as text, stored as a number: `writeRecords` converts it, and `fillIn` puts the row's
  // 12 back into the document.
  window.set(first!.id, amount, "12");
  await eventually(() => expect(window.cell(first!.id, amount)).toBe(12));
  // This can't become a number, so it is refused, and the document gets back the 12 that the row
  // still has.
  window.set(first!.id, amount, { not: "a number" });
  window.set(second!.id, name, "B2");
  const id = newId();
  // A position between those of the two neighbours makes the new record second of three, which the
  // expected order below relies on.
  window.add(id, {
    [liveKey(name.id)]: "between",
    [LIVE_POSITION]: allocatePositionIdBetween(
      String(window.records().get(first!.id)!.get(LIVE_POSITION)),
      String(window.records().get(second!.id)!.get(LIVE_POSITION)),
      id,
    ),
  });
  // `editsIn` creates nothing for an id that doesn't match `RECORD_ID`, but still counts it as
  // touched, so `fillIn` takes it out of the document again.
  window.add("no id", { [liveKey(name.id)]: "nowhere" });
  await expectEqual(table, window);
  expect((await rowsOf(table)).map(({ fields }) => [fields[name.id], fields[amount.id]])).toEqual([
    ["A", 12],
    ["between", undefined],
    ["B2", undefined],
  ]);

  // From here the other way round: requests change the rows, and the window has to hear of it.
  await client.send(ann, "POST", RECORD.BULK_UPDATE, {
    updates: [{ record_id: id, fields: { [amount.id]: 7 } }],
  });
  await client.send(ann, "DELETE", RECORD.DELETE(second!.id));
  await eventually(() => expect(window.cell(id, amount)).toBe(7));
  await expectEqual(table, window);
  // Three records less the deleted one; the one without a proper id hasn't stayed either.
  expect(window.records().size).toBe(2);
});

it("brings what was written while nobody had it open, and while somebody had no connection", async () => {
  const table = await client.createTable(ann);
  const [name] = (await client.fieldsOf(ann, table)) as [TableField];
  const [first, second, third] = await client.fill(ann, table, {}, {}, {});
  // Only the window goes through this link. Ann's requests reach the backend directly, also while
  // the link is down.
  const link = await openCuttableLink(backend.url);
  endings.push(link.close);
  const window = open(ann, table, { address: link.url });
  await window.synced();
  link.takeDown();
  // Both edits wait in the window until the link is back. By then the second record is deleted,
  // and writing into it must not bring it back.
  window.set(first!.id, name, "offline");
  window.set(second!.id, name, "lost");
  await client.send(ann, "DELETE", RECORD.DELETE(second!.id));
  await client.send(ann, "POST", RECORD.BULK_UPDATE, {
    updates: [{ record_id: third!.id, fields: { [name.id]: "meanwhile" } }],
  });
  link.restore();

  await expectEqual(table, window);
  expect((await rowsOf(table)).map(({ fields }) => fields[name.id])).toEqual(["offline", "meanwhile"]);
});

it("takes a new record also as the first thing that somebody does after a start", async () => {
  const table = await client.createTable(ann);
  const [name] = (await client.fieldsOf(ann, table)) as [TableField];
  await client.fill(ann, table, { [name.name]: "A" });
  const before = open(ann, table);
  await expectEqual(table, before);
  // The state is noted in the document when it is stored or left, not at every edit. The test has
  // to wait for it, because `strangersIn` finds nothing in a document that doesn't say how far it
  // had come.
  void before.provider.disconnect();
  const shared = backend.collaboration.documents("table");
  const at = sharedName(organizationId, "table", table.id);
  const versionInside = () => shared.read(at, (document) => document.getMap(LIVE_META).get("version"));
  await eventually(() => expect(versionInside()).toBe(1));
  // one that an earlier version of the backend has overlooked
  const overlooked = new SharedMap([[liveKey(name.id), "B"]]);
  // This change has no editor, so `edited` passes it over and no row is written: the document has
  // two records, the table one.
  await shared.change(at, (document) => document.getMap(LIVE_RECORDS).set(newId(), overlooked));
  await backend.crash();

  // On opening, the versions agree, but 2 records in the document against a `record_count` of 1
  // show that something is missing from the table. `takeStrangers` then writes "B" as a row.
  const window = open(ann, table);
  await window.synced();
  await expectEqual(table, window);
  window.add(newId(), { [liveKey(name.id)]: "C" });
  await expectEqual(table, window);
  expect((await rowsOf(table)).map(({ fields }) => fields[name.id])).toEqual(["A", "B", "C"]);
});

it("tells the window that wrote them which cells it didn't take, and nobody else", async () => {
  const table = await client.createTable(ann);
  const [name] = (await client.fieldsOf(ann, table)) as [TableField];
  const amount = (await client.createField(ann, table, { name: "Amount", field_type: "number" })).data!;
  const old = (await client.createField(ann, table, { name: "Old", field_type: "text" })).data!;
  const [record] = await client.fill(ann, table, { Amount: 1 });
  const [window, other] = [open(ann, table), open(ann, table)];
  await Promise.all([window.synced(), other.synced()]);
  const heard: unknown[] = [];
  // Each message adds two entries, whether this window heard it and the errors, so the exact
  // comparison below also proves that the other window heard nothing.
  for (const who of [window, other])
    who.provider.onStatelessEvent(CELLS_REFUSED, ({ errors }) => heard.push(who === window, errors));
  await client.send(ann, "DELETE", FIELD.DELETE(old.id));
  // One transaction, so that the backend judges the three cells together and answers with a single
  // message.
  window.edit(() => {
    const cells = window.records().get(record!.id)!;
    cells.set(liveKey(name.id), "fits");
    cells.set(liveKey(amount.id), "many");
    cells.set(liveKey(old.id), "late");
  });
  await window.synced();
  // The deleted field is named by its live key, not its id: `cellsOf` no longer finds the field
  // and passes the key on as it is.
  expect(heard).toEqual([
    true,
    [
      expect.objectContaining({ record_id: record!.id, field_id: amount.id, code: "invalid_number" }),
      expect.objectContaining({ field_id: liveKey(old.id), code: "FIELD_GONE" }),
    ],
  ]);
  await expectEqual(table, window);
  // Cells are refused one by one: the text stays although its neighbours were refused, and the
  // amount goes back to 1.
  expect([window.cell(record!.id, name), window.cell(record!.id, amount)]).toEqual(["fits", 1]);
});

it("takes a deletion back as a whole, and tells who writes a single cell into a deleted record", async () => {
  const table = await client.createTable(ann);
  const [name] = (await client.fieldsOf(ann, table)) as [TableField];
  const [first, second] = await client.fill(ann, table, { [name.name]: "A" }, { [name.name]: "B" });
  const window = open(ann, table);
  await window.synced();
  // With a timeout of 0 each edit is an undo step of its own, instead of being merged with one
  // made shortly before.
  const undo = new UndoManager([window.records()], { trackedOrigins: new Set(["local"]), captureTimeout: 0 });
  window.edit(() => window.records().delete(first!.id));
  await eventually(async () => expect(await rowsOf(table)).toHaveLength(1));
  // The undo brings the record back with its position, by which `editsIn` tells a deletion taken
  // back from a late edit.
  undo.undo();
  await eventually(async () => expect(await rowsOf(table)).toHaveLength(2));
  await expectEqual(table, window);
  // The same `created_at` and the first place show that the old record has returned, not a new one
  // under its id.
  expect((await rowsOf(table))[0]).toMatchObject({ id: first!.id, created_at: first!.created_at });

  const notices: unknown[] = [];
  window.provider.onStatelessEvent(RECORDS_DELETED, (message) => notices.push(message));
  await client.send(ann, "DELETE", RECORD.DELETE(second!.id));
  await eventually(() => expect(window.records().has(second!.id)).toBe(false));
  // Without a position this counts as late: no row is created, the editor gets a notice, and the
  // record leaves the document again.
  window.add(second!.id, { [liveKey(name.id)]: "late" });
  await eventually(() =>
    expect(notices).toMatchObject([
      { notices: [{ record_id: second!.id, target_editor_id: ann.id, deleted_by_id: ann.id }] },
    ]),
  );
  await eventually(() => expect(window.records().has(second!.id)).toBe(false));
});

it("closes as soon as a field isn't for everybody: whoever opens a document has all of it", async () => {
  const table = await client.createTable(ann);
  const window = open(ann, table);
  await window.synced();
  // The event of the new field makes `staysLive` look for obstacles again, and it has the open
  // document reviewed.
  await client.createField(ann, table, { name: "Salary", visibility_roles: ["manager"] });
  await eventually(() => expect(window.provider.getState().status).toBe("force-closed"));
  const { data } = await client.send(ann, "GET", TABLE.COLLAB_AUTH(table.id));
  expect(data).toMatchObject({ collab_mode: "people", reason: "restricted_fields" });
});

it("follows changes of fields, and closes when the table grows too large", async () => {
  const table = await client.createTable(ann);
  const [name] = (await client.fieldsOf(ann, table)) as [TableField];
  const note = (await client.createField(ann, table, { name: "Note", field_type: "text" })).data!;
  const [first] = await client.fill(ann, table, { [name.name]: "A", Note: "12" }, { Note: "many" });
  const window = open(ann, table);
  await window.synced();
  // "12" becomes the number 12, while "many" fits no number; the undo below has to bring that text
  // back.
  await client.send(ann, "PUT", FIELD.CONVERT(note.id), { target_type: "number" });
  await eventually(() => expect(window.cell(first!.id, note)).toBe(12));
  await expectEqual(table, window);
  window.set(first!.id, note, 13);
  await window.synced();
  // Takes back the conversion, not the edit made through the document after it: the 13 stays, as
  // the text "13".
  await client.send(ann, "POST", UNDO_REDO.UNDO(table.id));
  await expectEqual(table, window);
  expect((await rowsOf(table)).map(({ fields }) => fields[note.id])).toEqual(["13", "many"]);
  await client.send(ann, "DELETE", FIELD.DELETE(note.id));
  await eventually(() => expect(window.cell(first!.id, note)).toBeUndefined());

  const mode = async () => (await client.send(ann, "GET", TABLE.COLLAB_AUTH(table.id))).data;
  expect(await mode()).toMatchObject({ authorized: true, collab_mode: "records", reason: null });
  // 2 and 48 make 50 records, between the bounds of 40 and 80.
  await client.fill(ann, table, ...Array.from({ length: 48 }, () => ({})));
  // still open, it may be larger
  expect(await mode()).toMatchObject({ collab_mode: "records" });
  // Now there are 98, which is beyond the upper bound.
  await client.fill(ann, table, ...Array.from({ length: 48 }, () => ({})));
  await eventually(() => expect(window.provider.getState().status).toBe("force-closed"));
  expect(await mode()).toMatchObject({ collab_mode: "people", reason: "table_too_large" });
  // This kind of document can be read by whoever has a role on the table, but `liveTable` doesn't
  // know it, so no table state is ever noted in it.
  const people = open(ann, table, { type: "table-people" });
  await people.synced();
  expect(people.document().getMap(LIVE_META).size).toBe(0);

  // what is written in between is in the document when it is small again, also if that is soon
  const others = (await rowsOf(table)).slice(1).map(({ id }) => id);
  const update = { record_id: first!.id, fields: { [name.id]: "in between" } };
  await client.send(ann, "POST", RECORD.BULK_UPDATE, { updates: [update] });
  // Leaves a single record, well below the lower bound, so the table can be live again.
  await client.send(ann, "POST", RECORD.BULK_DELETE, { record_ids: others });
  expect(await mode()).toMatchObject({ collab_mode: "records" });
  await expectEqual(table, open(ann, table));
});
