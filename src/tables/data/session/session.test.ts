/*
 * Opens a table session on a test server for each case, acts through the functions the app itself
 * calls, and compares what shows here with what that server holds. Every test starts at `open`,
 * which gives the session, its server and one surface whose first rows are in. What must show at
 * once is checked right after the call, before anything is awaited; what the server or a new read
 * decides is awaited first. `insideOf` reaches the waiting changes and their placements, which
 * tell whether rows still rest on a local guess.
 */
import { expect, test, vi } from "vitest";
import { createDraft, createRecords, editCells, leaveDraft, moveRecords, removeRecords } from "../changes.ts";
import { removeField } from "../fields.ts";
import { withRecord } from "../readRecords.ts";
import { openTestTable } from "../testing.ts";
import { insideOf } from "./inside.ts";
import {
  changeLayout,
  changePersonalView,
  changeQuery,
  changeSorts,
  changeView,
  createView,
  foldGroups,
  saveDraft,
  saveDraftAsView,
  selectView,
  toggleGroupCollapse,
} from "../views.ts";

/**
 * Fields are named by their place: f0 is the default kind, f1 a single select, f2 a number.
 * Options are spread last, so a test that passes `fields` replaces all three instead of adding to
 * them.
 */
async function open(options: Parameters<typeof openTestTable>[0] = {}) {
  const opened = openTestTable({
    records: 1_000,
    fields: [{}, { field_type: "single_select" }, { field_type: "number" }],
    ...options,
  });
  // Until the status is "ready" the first rows may be missing, and `idAt` would give undefined for
  // them.
  const surface = opened.session.surface("pane");
  await vi.waitFor(() => expect(surface.store.getState().status).toBe("ready"));
  // Both ends count: `ids()` gives rows 0 to 4, five ids, and `ids(0, 1)` gives two.
  const ids = (from = 0, to = 4) =>
    Array.from({ length: to - from + 1 }, (_, index) => surface.rows.idAt(from + index));
  // Reads what this session holds, not the server, so a record that isn't held gives undefined.
  const cell = (id: string, fieldId = "f0") => opened.session.records.get(id)?.fields[fieldId];
  return { ...opened, surface, rows: surface.rows, ids, cell };
}

// The count covers the whole table from the start, while a row whose page hasn't come has no id
// yet.
test("holds only the pages in sight, and finds any record", async () => {
  const { rows, server, ids } = await open({ records: 100_000 });
  expect([rows.count, ids(0, 1)]).toEqual([100_000, ["r0", "r1"]]);
  expect(rows.idAt(50_000)).toBeUndefined();

  // Thirty ranges are passed by without a pause, as in fast scrolling, and only the one asked for
  // after them is waited for.
  for (let row = 0; row < 90_000; row += 3_000) rows.want(row, row + 30);
  rows.want(50_000, 50_030);
  await vi.waitFor(() => expect(rows.idAt(50_010)).toBe("r50010"));
  // With the first page included fewer than eight may be read, so the ranges passed by must not
  // each cost a request.
  expect(server.requests.filter((request) => request === "page").length).toBeLessThan(8);

  // Neither record is held here, so the answer has to come from the server: a row number, or null
  // for an id that doesn't exist.
  expect(await rows.find("r77777")).toBe(77_777);
  expect(await rows.find("nobody")).toBeNull();
  expect(await rows.idsBetween(99_998, 99_999)).toEqual(["r99998", "r99999"]);
});

// With the status off and the fourth argument false, no event tells of the edit, so only asking
// can bring it in.
test("while nobody can tell what others do, it is asked for", async () => {
  const { server, cell } = await open();
  // Time is faked only after opening, so the seconds below count from here.
  vi.useFakeTimers();
  server.tellStatus(false);
  server.editAsOther("r1", "f0", "theirs", false);
  // Together the two steps set bounds: the change is not in after four seconds, but it is by the
  // sixth.
  await vi.advanceTimersByTimeAsync(4_000);
  expect(cell("r1")).not.toBe("theirs");
  await vi.advanceTimersByTimeAsync(2_000);
  expect(cell("r1")).toBe("theirs");
  server.tellStatus(true);
  // Once the status is back, a whole minute must pass without a single request of any kind.
  const asked = server.requests.length;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(server.requests).toHaveLength(asked);
  // Later tests wait on real timeouts and would hang on faked ones.
  vi.useRealTimers();
});

// The second search starts right after the query changes, with no wait for new rows, and must
// still answer by the new query and not by the filter that hid everything.
test("a record is looked for among the rows that were asked for last", async () => {
  const hidesAll = { id: "rule", field_id: "f0", operator: "equals", value: "nothing" };
  const { rows, surface } = await open({ view: { filters: [hidesAll] } });
  expect(await rows.find("r900")).toBeNull();
  changeQuery(surface, { filters: [] });
  expect(await rows.find("r900")).toBe(900);
});

test("what somebody sets in a board for themselves counts in what it shows and in what it is saved as", async () => {
  const config = { group_by_field: "f1", row_height: 64 };
  const { surface, session } = await open({ records: 10, view: { view_type: "kanban", config } });
  await vi.waitFor(() => expect(surface.board.fieldId).toBe("f1"));
  // Even an empty personal view makes the layout changes below the person's own: the stored view
  // keeps its config and its empty `visible_fields`.
  changePersonalView(surface, {});
  await changeLayout(surface, { visible_fields: ["f0"] });
  await changeLayout(surface, { config: { group_by_field: "f2" } });
  await vi.waitFor(() => expect(surface.board.fieldId).toBe("f2"));
  const made = await saveDraftAsView(surface, "Mine");
  // The new view takes the stored config with the personal settings laid over it: `row_height` 64
  // stays, while `group_by_field` goes from f1 to f2.
  expect(made).toMatchObject({ visible_fields: ["f0"], config: { ...config, group_by_field: "f2" } });
  expect(session.store.getState().views[0]).toMatchObject({ visible_fields: [], config });
  selectView(surface, session.store.getState().views[0]!.id);
  // The personal grouping names f2. When that field goes, the setting goes with it, and the stored
  // f1 counts again.
  await removeField(session, "f2");
  await vi.waitFor(() => expect(surface.board.fieldId).toBe("f1"));
  // kept on this computer, where the next test would find it
  changePersonalView(surface, null);
});

// `withRecord` hands over a record that isn't among those read, and lets go of it afterwards.
test("whoever changes a record that nobody shows begins from what is in it", async () => {
  const { session, server } = await open();
  expect(session.records.get("r900")).toBeUndefined();
  const add = (word: string) =>
    withRecord(session, "r900", ({ fields }) =>
      editCells(session, [{ recordId: "r900", fieldId: "f0", value: `${String(fields.f0)} ${word}` }]),
    );
  const before = server.cell("r900", "f0");
  // Both start at once. If each began from the same text, the later one would overwrite the
  // other's word; instead the second must see "and" already there.
  await Promise.all([add("and"), add("more")]);
  expect(server.cell("r900", "f0")).toBe(`${String(before)} and more`);
  expect(session.records.get("r900")).toBeUndefined();
});

// The cell takes each value before any answer. While one edit is under way, later ones to the same
// cell share one waiting place.
test("a typed value shows at once, and of several quick ones only the last is sent", async () => {
  const { session, server, cell } = await open();
  const edit = (value: string) =>
    editCells(session, [{ recordId: "r1", fieldId: "f0", value, base: "before" }]);
  const first = edit("a");
  const others = [edit("b"), edit("c")];
  // Two are pending: "a", which is on its way, and one place where "c" has taken over from "b".
  expect([cell("r1"), session.pending.count]).toEqual(["c", 2]);
  const answer = await first;
  // The first answer reports a conflict, yet it must not put anything over the "c" typed since.
  expect(answer.conflicts).toHaveLength(1);
  expect(cell("r1")).toBe("c");
  await Promise.all(others);
  expect([server.cell("r1", "f0"), session.pending.count]).toEqual(["c", 0]);
  // Only "a" and "c" were sent. The call for "b" still resolves, along with that for "c".
  expect(server.requests.filter((request) => request === "update")).toHaveLength(2);
});

test("what isn't saved of a query forgets the fields that somebody deletes", async () => {
  const { session, surface } = await open({ fields: [{}, {}, {}, {}] });
  const groups = ["f1", "f2"].map((field_id) => ({ field_id, direction: "asc" as const }));
  const filters = [{ id: "rule", field_id: "f1", operator: "is_empty", value: null }];
  changeQuery(surface, { groups, filters });
  // Compared by identity below: deleting f3, which the draft doesn't name, must leave the very
  // same object.
  const kept = surface.store.getState().draft;
  await removeField(session, "f3");
  expect(surface.store.getState().draft).toBe(kept);
  // The only filter names f1, so no filters are left to save and the key disappears; of the
  // groups, f2 stays.
  await removeField(session, "f1");
  expect(surface.store.getState().draft).toEqual({ groups: [groups[1]] });
  // A draft with nothing left in it becomes null, not an empty object.
  await removeField(session, "f2");
  expect(surface.store.getState().draft).toBeNull();
});

// Refusal goes cell by cell: in one call r2 is saved while r1 returns to its former value.
test("what the server refuses goes back, and can be tried again", async () => {
  const { session, server, cell } = await open();
  const before = cell("r1");
  server.refuses = (_id, _field, value) => (value === "no" ? "not this" : undefined);
  const { refused } = await editCells(session, [
    { recordId: "r1", fieldId: "f0", value: "no" },
    { recordId: "r2", fieldId: "f0", value: "yes" },
  ]);
  expect([refused.length, cell("r1"), cell("r2")]).toEqual([1, before, "yes"]);
  // The problem keeps the refused value, since the cell no longer shows it and `retry` has to send
  // it again.
  const [problem] = session.pending.problems();
  expect(problem).toMatchObject({ recordId: "r1", message: "not this", value: "no" });

  server.refuses = () => undefined;
  problem!.retry();
  await vi.waitFor(() => expect(server.cell("r1", "f0")).toBe("no"));
  expect(session.pending.problems()).toEqual([]);
});

// Changes made during the silence show at once, even an edit to a record whose creation has no
// answer yet.
test("without a connection everything stays, and arrives once", async () => {
  const { session, server, cell, rows } = await open();
  server.isSilent = true;
  const edited = editCells(session, [{ recordId: "r1", fieldId: "f0", value: "offline" }]);
  const made = createRecords(session, [{ id: "new", fields: { f0: "made" } }], { anchorId: "r1" });
  void editCells(session, [{ recordId: "new", fieldId: "f2", value: 7 }]);
  await vi.waitFor(() => expect(server.requests).toContain("create"));
  // The new record stands right below its anchor: r1 is row 1, so "new" is row 2.
  expect([cell("r1"), cell("new"), cell("new", "f2"), rows.idAt(2)]).toEqual(["offline", "made", 7, "new"]);

  // Waiting for `idle` while the server is still silent leaves it to `resume` to start the sending
  // again.
  await insideOf(session).pending.idle();
  server.isSilent = false;
  insideOf(session).resume();
  await Promise.all([edited, made]);
  await vi.waitFor(() => expect(session.pending.count).toBe(0));
  // The creation was already asked for once during the silence, so sending it again must not add a
  // second record with the same id.
  expect([server.cell("new", "f2"), server.ids.filter((id) => id === "new").length]).toEqual([7, 1]);
  expect([rows.idAt(2), rows.count]).toEqual(["new", 1_001]);
  await vi.waitFor(() => expect(session.records.get("new")?.version).toBeGreaterThan(0));
});

test("a record made far below what is in sight keeps its row until its page has come", async () => {
  const { session, server, rows } = await open();
  rows.want(0, 30);
  // Collects the row at each notice. A moment without the record would add undefined, and a jump
  // would add another number.
  const seen = new Set<number | undefined>();
  rows.subscribe(() => seen.add(rows.indexOf("new")));
  // Without an anchor the record goes to the end: rows 0 to 999 are taken, so it gets row 1,000.
  await createRecords(session, [{ id: "new", fields: {} }]);
  const pages = () => server.requests.filter((request) => request === "page").length;
  const before = pages();
  // A page read after the creation lets the local placement go, though the record itself lies
  // outside the range in sight.
  await vi.waitFor(() => expect(pages()).toBeGreaterThan(before), { timeout: 3_000 });
  await vi.waitFor(() => expect(insideOf(session).pending.placements).toEqual([]));
  expect([[...seen], rows.count]).toEqual([[1_000], 1_001]);

  // Now the end of the table is read as well, and the record must not move or count twice.
  rows.want(980, 1_000);
  await vi.waitFor(() => expect(rows.idAt(999)).toBe("r999"));
  expect([[...seen], rows.idAt(1_000), rows.count]).toEqual([[1_000], "new", 1_001]);
});

// The server is replaced while the new record still rests on a local placement; it must keep row
// 1,000 until a read confirms it.
test("a record made while the table's shared document opens keeps its row, where somebody already writes", async () => {
  const { session, server, rows } = await open();
  await createRecords(session, [{ id: "new", fields: {} }]);
  const seen = new Set<number | undefined>();
  rows.subscribe(() => seen.add(rows.indexOf("new")));
  server.replace();
  await vi.waitFor(() => expect(insideOf(session).pending.placements).toEqual([]));
  expect([[...seen], rows.count]).toEqual([[1_000], 1_001]);
});

// A draft takes a row at once but isn't sent. Left empty it vanishes without a trace.
test("a draft waits for its person, and an empty one goes", async () => {
  const { session, server, rows } = await open();
  void createDraft(session, { id: "empty", fields: {} });
  expect([rows.count, rows.idAt(1_000), session.pending.count]).toEqual([1_001, "empty", 0]);
  leaveDraft(session, "empty");
  expect(rows.count).toBe(1_000);

  const made = createDraft(session, { id: "typed", fields: {} });
  void editCells(session, [{ recordId: "typed", fieldId: "f0", value: "word" }]);
  // Typing makes the draft count as unsaved, yet the creation isn't asked for until the person
  // leaves it.
  expect([session.pending.count, server.requests.includes("create")]).toEqual([1, false]);
  leaveDraft(session, "typed");
  await made;
  expect(server.cell("typed", "f0")).toBe("word");
});

// A held step is something only this session can bring back. Undo takes whichever is later, that
// step or the last change the server knows.
test("undo brings back what was dropped here before it takes back earlier changes, but not before later ones", async () => {
  const { session, server } = await open();
  const undone = () => server.requests.filter((request) => request === "undo").length;
  const bringBack = vi.fn();
  session.holdStep(bringBack);
  await vi.waitFor(() => expect(session.store.getState().undo.canUndo).toBe(true));
  await session.undo();
  // The held step is used up here, without any undo on the server.
  expect([bringBack.mock.calls.length, undone()]).toEqual([1, 0]);

  session.holdStep(bringBack);
  await editCells(session, [{ recordId: "r1", fieldId: "f0", value: "later" }]);
  await session.undo();
  // The edit came after the second held step, so this undo goes to the server and `bringBack`
  // stays at one call.
  expect([bringBack.mock.calls.length, undone()]).toEqual([1, 1]);
});

test("rows that are removed or moved show so before the server knows", async () => {
  const { session, ids, rows } = await open();
  const removed = removeRecords(session, ["r0", "r2", "r900"]);
  // r900 was never read, but it counts too: 1,000 less three is 997.
  expect([ids(), rows.count]).toEqual([["r1", "r3", "r4", "r5", "r6"], 997]);
  await removed;
  await moveRecords(session, ["r6"], { anchorId: "r1", position: "before" });
  expect(ids(0, 2)).toEqual(["r6", "r1", "r3"]);
  // r0 and r2 are gone from above, so r101 stands at row 99; moving r6 to the top shifts nothing
  // below its old place.
  await vi.waitFor(() => expect(rows.idAt(99)).toBe("r101"), { timeout: 3_000 });
  expect([ids(0, 2), rows.count]).toEqual([["r6", "r1", "r3"], 997]);
});

// While rows are held, row numbers keep meaning the same records, even though r0 has gone on the
// server.
test("thousands of rows that were asked for stay the same records while they are held", async () => {
  const { server, rows } = await open({ records: 10_000 });
  const release = rows.hold();
  expect((await rows.idsBetween(10, 4_999))[0]).toBe("r10");
  await server.remove({ record_ids: ["r0"] });
  expect((await rows.idsBetween(10, 4_999)).at(-1)).toBe("r4999");
  release();
  await vi.waitFor(() => expect(rows.idAt(0)).toBe("r1"), { timeout: 3_000 });
  // After the release everything stands one row higher, so row 10 is r11.
  expect((await rows.idsBetween(10, 4_999))[0]).toBe("r11");
});

test("half a table that was never read can be removed", async () => {
  const { session, rows } = await open({ records: 10_000 });
  const ids = await rows.idsBetween(0, 4_999);
  rows.want(9_900, 9_940);
  await vi.waitFor(() => expect(rows.idAt(9_920)).toBe("r9920"));
  const removed = removeRecords(session, ids);
  // All 5,000 leave the count at once, though most of them lie outside the pages held.
  expect(rows.count).toBe(5_000);
  await removed;
  await vi.waitFor(() => expect([rows.count, rows.idAt(4_999)]).toEqual([5_000, "r9999"]), {
    timeout: 3_000,
  });
  // Placements must not outlive the read that already leaves the removed rows out.
  expect(insideOf(session).pending.placements).toEqual([]);
});

test("others' changes arrive, also those whose events were lost, and stay below what is typed here", async () => {
  const { session, server, cell } = await open();
  server.editAsOther("r1", "f0", "theirs");
  await vi.waitFor(() => expect(cell("r1")).toBe("theirs"));

  // The last argument withholds the event. The event for r3 that follows has to bring this missed
  // change along.
  server.editAsOther("r2", "f0", "lost", false);
  server.editAsOther("r3", "f0", "heard");
  await vi.waitFor(() => expect([cell("r2"), cell("r3")]).toEqual(["lost", "heard"]));

  // The update to r1 gets no answer, so "mine" stays on top of "newer", while f2 of the same
  // record still takes the other person's value.
  server.isSilent = true;
  void editCells(session, [{ recordId: "r1", fieldId: "f0", value: "mine" }]);
  server.editAsOther("r1", "f0", "newer");
  server.editAsOther("r1", "f2", 5);
  await vi.waitFor(() => expect([cell("r1"), cell("r1", "f2")]).toEqual(["mine", 5]));
});

test("a sorted view is read again when a cell moves its row, but not under somebody's hands", async () => {
  const { surface, session, rows } = await open();
  await changeSorts(surface, [{ field_id: "f2", direction: "asc" }]);
  await vi.waitFor(() => expect(session.records.get(rows.idAt(0)!)?.fields["f2"]).toBeLessThan(50));
  const last = rows.idAt(50)!;
  const release = rows.hold();
  // With -1 the record belongs at the top, but the hold keeps it at row 50.
  await editCells(session, [{ recordId: last, fieldId: "f2", value: -1 }]);
  // Gives a read that ignored the hold time to show itself; without the pause the next check would
  // prove little.
  await new Promise((done) => setTimeout(done, 10));
  expect(rows.indexOf(last)).toBe(50);
  release();
  await vi.waitFor(() => expect(rows.indexOf(last)).toBe(0), { timeout: 3_000 });
});

test("folded groups leave the rows at once, and open for a record that is looked for", async () => {
  const { surface, rows } = await open();
  changeQuery(surface, { groups: [{ field_id: "f1", direction: "asc" }] });
  await vi.waitFor(() => expect(rows.groups?.nodes.length).toBeGreaterThan(2));
  const [first, second] = rows.groups!.nodes;
  const hidden = rows.idAt(0)!;
  // The first group fills rows 0 to its count less one, so this is the first record of the second
  // group.
  const next = rows.idAt(first!.count);
  toggleGroupCollapse(surface, first!.path);
  expect([rows.count, rows.idAt(0)]).toEqual([1_000 - first!.count, next]);
  expect(rows.groups!.nodes[1]).toMatchObject({ path: second!.path, firstRow: 0, rowCount: second!.count });
  // Finding a record in a folded group opens that group, which puts it back at row 0.
  expect(await rows.find(hidden)).toBe(0);
  expect(surface.store.getState().folded).toEqual([]);
  foldGroups(
    surface,
    rows.groups!.nodes.map(({ path }) => path),
  );
  expect(rows.count).toBe(0);
});

test("an unsaved query is the person's own until it is saved, and quick changes of a view don't undo each other", async () => {
  const { surface, session, rows } = await open();
  const filters = [{ id: "rule", field_id: "f1", operator: "equals", value: "客户" }];
  changeQuery(surface, { filters });
  await vi.waitFor(() => expect(rows.count).toBeLessThan(1_000));
  // The filter narrows only what this person sees; the stored view stays as it was.
  expect(session.store.getState().views[0]!.filters).toEqual([]);
  const other = await createView(session, { name: "Other" });
  selectView(surface, other.id);
  await vi.waitFor(() => expect(rows.count).toBe(1_000));
  selectView(surface, session.store.getState().views[0]!.id);
  await vi.waitFor(() => expect(rows.count).toBeLessThan(1_000));
  // The draft was set aside on leaving the view and returns with it.
  expect(surface.store.getState().draft).toEqual({ filters });
  const viewId = surface.store.getState().viewId!;
  // All three start together. Each `changeView` builds on the config it is handed, so neither
  // `row_height` nor `frozen` may be lost to the other.
  await Promise.all([
    saveDraft(surface),
    changeView(session, viewId, ({ config }) => ({ config: { ...config, row_height: 60 } })),
    changeView(session, viewId, ({ config }) => ({ config: { ...config, frozen: 2 } })),
  ]);
  expect(surface.store.getState().draft).toBeNull();
  expect(session.store.getState().views[0]).toMatchObject({ filters, config: { row_height: 60, frozen: 2 } });
  // Asking for what is already saved leaves nothing unsaved, so no draft appears.
  changeQuery(surface, { filters });
  expect(surface.store.getState().draft).toBeNull();
});
