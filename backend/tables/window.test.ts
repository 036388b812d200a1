/*
 * Runs the window's table code against a test backend and checks that both end up with the same
 * records, whatever happens between them. The window's requests pass through one stubbed function,
 * where three shared flags cut, refuse or lose them. `open` makes a new team with a filled table
 * and returns the window's session and surface, along with a client that writes to the same
 * backend past that stub, as a colleague would. Backend and loaded modules serve all the tests, so
 * `afterEach` has to put the flags back and log the window out.
 */
import "fake-indexeddb/auto";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { RECORD } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { TableInfo } from "#protocol/tables/model.ts";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import { TEST_TIMEOUT_MS } from "../../tests/patience.ts";
import { carry, stubWindow } from "../../tests/testWindow.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";
import { createTableClient } from "./testing.ts";

/** A window with a table that is changed from elsewhere, too. */

let backend: TestBackend;
/**
 * While this is set, requests fail before they reach the backend, so that nothing of them is
 * stored.
 */
let isCut = false;
/** Whether answers get lost: what is asked arrives all the same. */
let losesAnswers = false;
/**
 * While this is set, the window gets a proper answer with status 507 instead of a thrown error,
 * and the backend hears nothing of the request.
 */
let isFull = false;

/**
 * Imported on call and not at the top, because these modules must first run when `stubWindow` has
 * prepared their surroundings. All their exports land in one object, where a later module would
 * win if two shared a name.
 */
const pages = async () => ({
  ...(await import("#src/tables/data/session.ts")),
  ...(await import("#src/tables/data/changes.ts")),
  ...(await import("#src/tables/data/fields.ts")),
  ...(await import("#src/tables/data/keptWrites.ts")),
  ...(await import("#src/tables/data/unsentTables.ts")),
  ...(await import("#src/tables/data/views.ts")),
  ...(await import("#src/services/resets.ts")),
  ...(await import("#src/services/accountsPort.ts")),
  ...(await import("#src/services/api.ts")),
  ...(await import("#src/realtime/gateway.ts")),
});
/**
 * Hides the global `window` in this file: what the tests call on it are the exports gathered by
 * `pages`, there once `beforeAll` is through.
 */
let window: Awaited<ReturnType<typeof pages>>;

// The order matters: the stub needs a running backend, and the modules need the stub.
beforeAll(async () => {
  backend = await startTestBackend();
  stubWindow(backend, {
    // A cut connection goes before a full disk. Lost answers are decided after `carry`, as the
    // backend must have done its work by then.
    async apiRequest(request: ApiProxyRequest) {
      if (isCut) throw new Error("fetch failed");
      if (isFull) return { status: 507, headers: {}, data: { success: false, code: "DISK_FULL" } };
      const answer = await carry(backend, request);
      if (losesAnswers) throw new Error("fetch failed");
      return answer;
    },
  });
  window = await pages();
}, 4 * TEST_TIMEOUT_MS);
beforeEach(() => {
  for (const level of ["info", "debug", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
});
// The flags go back first, so that whatever the logout sets off meets a working connection.
// Without the logout, the session of one test would still be open in the next.
afterEach(async () => {
  isCut = losesAnswers = isFull = false;
  await window.runAllResetActions("logout");
});
afterAll(() => backend.close());

/**
 * The rows are stored before the window opens the table, so they belong to its first reading and
 * not to later news. `made` has them in the order of their titles: `made[1]` is "Row 1". Tests
 * that compare places or counts rely on this and on the 250 rows they get by default.
 */
async function open(size = 250) {
  const { id: organizationId, owner: ann } = await backend.createTeam();
  signIn(ann, organizationId);
  const client = createTableClient(backend, organizationId);
  const table = await client.createTable(ann, { use_default_fields: true });
  const [title] = await client.fieldsOf(ann, table);
  const rows = Array.from({ length: size }, (_, index) => ({ [title!.name]: `Row ${index}` }));
  const made = await client.fill(ann, table, ...rows);

  const { session } = window.openTable(table.id);
  const surface = session.surface("pane");
  await vi.waitFor(() => expect(surface.store.getState().status).toBe("ready"));
  return { session, surface, client, ann, title: title!, made };
}

/**
 * The gateway connects anew last, when the token and both ids are those of this person.
 */
function signIn({ id, token }: TestPerson, organizationId: string) {
  window.apiService.setAuthToken(token);
  window.fillAccountsPort({ userId: () => id, organizationId: () => organizationId });
  window.reconnectGateway();
}

// the first one: later ones find a connection
test("a column that a colleague adds while a window still connects shows in it", async () => {
  // Doesn't wait for `isOnline`, as later tests do: the column has to be added while the
  // connection may still be on its way.
  const { session, client, ann } = await open(1);
  await client.createField(ann, { id: session.tableId } as TableInfo, { name: "New" });
  const names = () => session.store.getState().fields.map(({ name }) => name);
  await vi.waitFor(() => expect(names()).toContain("New"));
});

test("a window reads, writes and groups a table", async () => {
  const { session, surface, title, made } = await open();
  const { rows } = surface;
  expect([rows.count, rows.idAt(1)]).toEqual([250, made[1]!.id]);
  expect(session.store.getState()).toMatchObject({ status: "ready", rights: { records: true } });

  const id = newId();
  // Placed behind the first record by its anchor, which is why the new id is expected at place 1
  // below.
  await window.createRecords(session, [{ id, fields: { [title.id]: "New" } }], { anchorId: made[0]!.id });
  // `base` is what the cell held when the edit began. Here it matches the stored value, so there
  // is no conflict.
  await window.editCells(session, [
    { recordId: made[1]!.id, fieldId: title.id, value: "Edited", base: "Row 1" },
  ]);
  await vi.waitFor(() => expect([rows.count, rows.idAt(1)]).toEqual([251, id]));
  expect(session.records.get(made[1]!.id)?.fields[title.id]).toBe("Edited");

  // Digits have to count as numbers here: compared letter by letter, "Row 99" would come before
  // "Row 249" in falling order. "New" and "Edited" go to the end.
  await window.changeSorts(surface, [{ field_id: title.id, direction: "desc" }]);
  await vi.waitFor(() => expect(rows.idAt(0)).toBe(made[249]!.id));
  window.changeQuery(surface, { groups: [{ field_id: title.id, direction: "asc" }] });
  // No two titles are alike, so there are as many groups as records: 250 and the new one.
  await vi.waitFor(() => expect(rows.groups?.nodes).toHaveLength(251));
  expect(await rows.find(made[200]!.id)).toBeGreaterThan(0);
  // Both ends belong to the range, and places count records without the headings of groups: 0 to
  // 250 gives 251 ids.
  expect(await rows.idsBetween(0, 250)).toHaveLength(251);
});

test("what is typed without a connection arrives once", async () => {
  const { session, title, made } = await open();
  isCut = true;
  // The promises are kept and awaited after the reconnection, since they stay open as long as the
  // writes can't be sent.
  const edited = window.editCells(session, [{ recordId: made[0]!.id, fieldId: title.id, value: "Offline" }]);
  const created = window.createRecords(session, [{ id: newId(), fields: { [title.id]: "Too" } }]);
  await new Promise((done) => setTimeout(done, 50));
  // The window shows the edit at once, though the backend has neither write. The edit and the
  // creation count as one pending write each.
  expect([session.pending.count, session.records.get(made[0]!.id)?.fields[title.id]]).toEqual([2, "Offline"]);
  isCut = false;
  // Stands for the moment when the connection is back, and makes the window send what waits. The
  // flag has to be cleared before, or the new attempt would fail like the first.
  await window.runResetActions("reconnected", "");
  await Promise.all([edited, created]);
  expect(session.pending.count).toBe(0);
});

// Ends a window with three unsent writes, an edit, a creation and a deletion, and expects a later
// session to deliver them from what was kept on the device.
test("what a window has not sent when it ends arrives by the next one that opens the table", async () => {
  const { session, title, client, ann, made } = await open(2);
  isCut = true;
  void window.editCells(session, [{ recordId: made[0]!.id, fieldId: title.id, value: "Offline" }]);
  void window.createRecords(session, [{ id: newId(), fields: { [title.id]: "New" } }]);
  void window.removeRecords(session, [made[1]!.id]);
  // before the window hears that it ends: a crash says nothing
  await vi.waitFor(async () => expect((await window.listKeptWrites())[0]?.writes).toHaveLength(3));
  // `[^]*` also matches line breaks, so the export may have anything between the two words as long
  // as the edit comes before the new record.
  expect((await window.exportUnsentTables()).data).toMatch(/Offline[^]*New/);
  await window.runAllResetActions("logout");

  // Nothing tells the window to send again: opening the table has to be enough. The old session's
  // store still knows the organization after the logout, which spares the test a variable.
  isCut = false;
  signIn(ann, session.store.getState().table!.organization_id);
  window.openTable(session.tableId);
  const words = async () =>
    (await client.send(ann, "GET", RECORD.LIST(session.tableId))).data!.records.map(
      ({ fields }) => fields[title.id],
    );
  // One record was edited, one deleted and one added, so two are left. The list of kept writes
  // must then become empty, or they would be sent once more.
  await vi.waitFor(async () => expect(await words()).toEqual(["Offline", "New"]));
  await vi.waitFor(async () => expect(await window.listKeptWrites()).toEqual([]));
});

// Both records are stored, but the window has seen its requests fail and must ask again under the
// same ids. That may neither double a record nor bring back the deleted one.
test("a new record whose answer got lost takes what is typed afterwards, or goes when it is deleted", async () => {
  const { session, title, client, ann } = await open(0);
  const [kept, gone] = [newId(), newId()];
  losesAnswers = true;
  for (const id of [kept, gone])
    void window.createRecords(session, [{ id, fields: { [title.id]: "First" } }]);
  const stored = async () => (await client.send(ann, "GET", RECORD.LIST(session.tableId))).data!.records;
  await vi.waitFor(async () => expect(await stored()).toHaveLength(2));
  // The backend has the records a little before the window learns of the failure. This pause lets
  // the error arrive before anything else is typed.
  await new Promise((done) => setTimeout(done, 50));
  void window.editCells(session, [{ recordId: kept, fieldId: title.id, value: "Then" }]);
  void window.removeRecords(session, [gone]);
  losesAnswers = false;
  await window.runResetActions("reconnected", "");
  await vi.waitFor(() => expect(session.pending.count).toBe(0));
  expect((await stored()).map(({ id, fields }) => [id, fields[title.id]])).toEqual([[kept, "Then"]]);
});

test("what finds no room on the server's disk waits until there is some", async () => {
  const { session, title, client, ann } = await open(1);
  isFull = true;
  const rows = ["one", "two"].map((word) => ({ id: newId(), fields: { [title.id]: word } }));
  const pasted = window.createRecords(session, rows);
  await new Promise((done) => setTimeout(done, 50));
  // Two rows made by one call are one pending write, and both show while they wait.
  expect([session.pending.count, session.records.get(rows[1]!.id)?.fields[title.id]]).toEqual([1, "two"]);
  isFull = false;
  await window.runResetActions("reconnected", "");
  await pasted;
  const { data } = await client.send(ann, "GET", RECORD.LIST(session.tableId));
  // Read from the backend and not from the window, to see that the rows were stored once and in
  // the order in which they were pasted.
  expect(data!.records.map(({ fields }) => fields[title.id])).toEqual(["Row 0", "one", "two"]);
});

test("what somebody else writes arrives, and whoever writes over it is told", async () => {
  const { session, title, made, client, ann } = await open();
  const [first, second] = made;
  // Changes from elsewhere come over the live connection, so the test writes nothing before it
  // stands.
  await vi.waitFor(() => expect(session.store.getState().isOnline).toBe(true));
  const write = (record_id: string, value: string) =>
    client.send(ann, "POST", RECORD.BULK_UPDATE, { updates: [{ record_id, fields: { [title.id]: value } }] });
  await write(first!.id, "Elsewhere");
  await vi.waitFor(() => expect(session.records.get(first!.id)?.fields[title.id]).toBe("Elsewhere"));

  await write(second!.id, "Elsewhere");
  // The edit claims to start from "Row 1", while the backend already holds "Elsewhere". That
  // difference makes the conflict, so there's no need to wait for the news to reach the window.
  const edit = { recordId: second!.id, fieldId: title.id, value: "Here", base: "Row 1" };
  const { conflicts } = await window.editCells(session, [edit]);
  expect(conflicts).toMatchObject([{ current: "Elsewhere", written: "Here" }]);
});

test("many rows that somebody else adds at once show, though the word of them names none", async () => {
  const { session, surface, client, ann, title } = await open();
  await vi.waitFor(() => expect(session.store.getState().isOnline).toBe(true));
  const rows = Array.from({ length: 60 }, (_, index) => ({ [title.name]: `Pasted ${index}` }));
  await client.fill(ann, { id: session.tableId } as TableInfo, ...rows);
  // The 250 rows from the start and the 60 pasted ones. They're added past the window, so it has
  // to find them by reading again.
  await vi.waitFor(() => expect(surface.rows.count).toBe(310));
});

test("the first row of an empty table leaves nothing behind when it is taken back", async () => {
  const { session, surface, title } = await open(0);
  await window.createRecords(session, [{ id: newId(), fields: { [title.id]: "First" } }]);
  // Checked without waiting: the row has to be in sight as soon as `createRecords` is done.
  expect(surface.rows.count).toBe(1);
  await session.undo();
  await vi.waitFor(() => expect(surface.rows.count).toBe(0));
});

test("a deleted record that is taken back is no longer one that this window has deleted", async () => {
  const { session, surface, made } = await open(2);
  const { id } = made[0]!;
  await window.removeRecords(session, [id]);
  // The removal shows in the count and leaves a mark under the record's id. Taking it back has to
  // clear both.
  expect([surface.rows.count, session.pending.wasRemoved(id)]).toEqual([1, true]);
  await session.undo();
  await vi.waitFor(() => expect(surface.rows.count).toBe(2));
  expect(session.pending.wasRemoved(id)).toBe(false);
});

test("what hangs below a record shows when it opens, and by itself for a record that is looked for", async () => {
  const { session, surface, title, made } = await open();
  const { rows } = surface;
  // The link points to its own table and holds one parent for a record, which makes a tree out of
  // the rows once the view names this field.
  const options = { foreignTableId: session.tableId, relationship: "ManyOne" as const, isOneWay: true };
  const parent = await window.createField(session, { name: "Parent", field_type: "link", options });
  const viewId = surface.store.getState().viewId!;
  await window.changeView(session, viewId, () => ({ config: { subRecordParentFieldId: parent.id } }));
  const [top, child, grandchild] = [made[0]!.id, made[1]!.id, made[2]!.id];
  await window.editCells(session, [
    { recordId: child, fieldId: parent.id, value: [{ id: top }] },
    { recordId: grandchild, fieldId: parent.id, value: [{ id: child }] },
  ]);
  // Child and grandchild are hidden below the closed first record: 248 of 250 rows show, and the
  // fourth record moves up to place 1. The tree still counts all 250.
  await vi.waitFor(() =>
    expect([rows.count, rows.tree?.recordCount, rows.idAt(1)]).toEqual([248, 250, made[3]!.id]),
  );

  // Opens one level: the child appears, but it is closed itself, so the grandchild stays hidden
  // and 249 rows show.
  window.toggleTreeRecordExpanded(surface, top);
  expect([rows.count, rows.idAt(1), rows.idAt(2)]).toEqual([249, child, made[3]!.id]);
  expect(rows.tree!.placeOf(child)).toMatchObject({
    depth: 1,
    hasChildren: true,
    isOpen: false,
    parentId: top,
  });
  // Closes the record again, so that `find` has to open both levels on its own. It stands first in
  // the array because the places beside it are read after it has finished.
  window.toggleTreeRecordExpanded(surface, top);
  expect([await rows.find(grandchild), rows.idAt(1), rows.idAt(2)]).toEqual([2, child, grandchild]);

  // Both links were written by one call, so one step back removes both and all 250 rows stand side
  // by side again. The title shows that the step went no further.
  await session.undo();
  await vi.waitFor(() => expect(session.records.get(child)?.fields[parent.id]).toBeUndefined());
  await vi.waitFor(() => expect(rows.count).toBe(250));
  expect(session.records.get(made[0]!.id)?.fields[title.id]).toBe("Row 0");
});

test("what hangs below the last record goes out of sight with it, when that is hung below a closed one", async () => {
  const { session, surface, made } = await open(3);
  const { rows } = surface;
  const options = { foreignTableId: session.tableId, relationship: "ManyOne" as const, isOneWay: true };
  const parent = await window.createField(session, { name: "Parent", field_type: "link", options });
  const config = { subRecordParentFieldId: parent.id };
  await window.changeView(session, surface.store.getState().viewId!, () => ({ config }));
  const [first, child, last] = made.map(({ id }) => id) as [string, string, string];
  const shown = () => Array.from({ length: rows.count }, (_, row) => rows.idAt(row));
  // Goes through the window's own edits, so the tree has to follow changes made here and not just
  // a fresh reading.
  const hang = (recordId: string, below: string) =>
    window.editCells(session, [{ recordId, fieldId: parent.id, value: [{ id: below }] }]);

  await hang(child, last);
  await vi.waitFor(() => expect(shown()).toEqual([first, last]));
  window.toggleTreeRecordExpanded(surface, last);
  expect(shown()).toEqual([first, last, child]);
  // `last` is open with `child` below it, while `first` is closed. Moving `last` there must hide
  // both, although only one record was edited.
  await hang(last, first);
  await vi.waitFor(() => expect(shown()).toEqual([first]));
});

test("a column that was deleted comes back with one key, and what it held shows again", async () => {
  const { session, made } = await open();
  await vi.waitFor(() => expect(session.store.getState().isOnline).toBe(true));
  const note = await window.createField(session, { name: "Note", field_type: "text" });
  // A `base` of null says that the cell was empty before, as it is in a column just made.
  await window.editCells(session, [{ recordId: made[0]!.id, fieldId: note.id, value: "Keep", base: null }]);
  const cell = () => session.records.get(made[0]!.id)?.fields[note.id];

  await window.removeField(session, note.id);
  await vi.waitFor(() => expect(cell()).toBeUndefined());
  // One step back has to return the column and its values: the same record shows "Keep" under the
  // same field id.
  await session.undo();
  await vi.waitFor(() => expect(cell()).toBe("Keep"));
  // The state of undo settles after the cell does, hence another wait. The deletion can then be
  // done again.
  await vi.waitFor(() => expect(session.store.getState().undo).toMatchObject({ canRedo: true }));
});
