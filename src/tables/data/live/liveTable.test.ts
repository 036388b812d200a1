/*
 * Runs two windows on one table, each with its own Yjs document and live table, and checks that
 * they agree on records, order, versions and conflicts. An update made in one document is applied
 * to the other within the same call, so a test can read the result on its next line; cutting that
 * way plays a lost connection, and leveling the return. On top of this come undo steps with writes
 * of others in between, and the judging of what was written while cut off. Some tests need no
 * document and hand plain values to the helpers for refusals, undo markers and deletion notices.
 */
import { expect, test, vi } from "vitest";
import { applyUpdate, Doc, encodeStateAsUpdate, Map as SharedMap, snapshot } from "yjs";
import type { BulkAnswer, TableDeltaPayload } from "#protocol/api/table.ts";
import { LIVE_POSITION, LIVE_RECORDS } from "#protocol/tables/liveTable.ts";
import type { TableField, TableView } from "#protocol/tables/model.ts";
import { allocatePositionIds } from "#protocol/tables/positions.ts";
import { createTestServer } from "../testing.ts";
import { writtenIn } from "./leftEdits.ts";
import { createLiveTable } from "./liveTable.ts";
import { parseRecordDeletedNotices } from "./returnNotices.ts";
import { acquireTableUndoManager } from "./undoManager.ts";
import { createUndoMarkerStack } from "./undoMarkers.ts";
import {
  cellKey,
  judgeReturn,
  lasting,
  type LiveWrite,
  refusedOf,
  takenOut,
  writtenByStep,
} from "./unsentEdits.ts";

/**
 * The cell f0 of each seeded record holds the record's own id, so "r2" in an expectation means
 * that the cell is untouched or back at its first state.
 */
const IDS = ["r1", "r2", "r3"];

/** Two windows of one table; what one writes is in the other at once, unless the way between them is cut. */
async function openTogether() {
  const server = createTestServer({ records: 0, fields: [{}, { field_type: "number" }] });
  const [{ fields }, views] = await Promise.all([server.fields(), server.views()]);
  const documents = [new Doc(), new Doc()] as const;
  const way = { isCut: false };
  let known = fields;
  // Yjs skips what a document already has, so whole states can be applied both ways as often as
  // wanted. The origin "remote" keeps the listeners below from sending them round again.
  const level = () => {
    const [one, other] = documents;
    applyUpdate(other, encodeStateAsUpdate(one), "remote");
    applyUpdate(one, encodeStateAsUpdate(other), "remote");
  };
  const [first] = documents;
  const places = allocatePositionIds(null, null, IDS);
  // One document is seeded and level carries it over: if both created the records, rival maps
  // would meet under the same keys and one of each pair would be dropped. The live tables are made
  // afterwards, so their lists of changes begin empty.
  first.transact(() =>
    IDS.forEach((id, index) =>
      first.getMap(LIVE_RECORDS).set(
        id,
        new SharedMap<unknown>([
          [LIVE_POSITION, places[index]],
          ["f0", id],
        ]),
      ),
    ),
  );
  level();
  const windows = documents.map((document) => {
    const changes: TableDeltaPayload[] = [];
    const table = createLiveTable(
      document,
      5,
      sceneOf(() => known, views, changes),
    );
    document.on("update", (update, origin) => {
      if (!way.isCut && origin !== "remote")
        for (const other of documents) if (other !== document) applyUpdate(other, update, "remote");
    });
    return { document, changes, table };
  });
  return {
    fields,
    // Puts a new array in place of the old one, because a live table notices new fields by
    // comparing the array itself, not its content.
    addField: (field: TableField) => void (known = [...fields, field]),
    ann: windows[0]!,
    ben: windows[1]!,
    way,
    level,
    ids: (of = windows[1]!) =>
      of.table.page("view0", {}).records.map((record) => (record as { id: string }).id),
  };
}

const sceneOf = (fields: () => TableField[], views: TableView[], changes: TableDeltaPayload[]) => ({
  tableId: "table",
  userId: "ann",
  fields,
  views: () => views,
  names: () => ({}),
  ungroupedLabel: "",
  files: undefined,
  onChange: (change: TableDeltaPayload) => void changes.push(change),
});

test("records come, move, change and go in all windows, each change with a number of its own", async () => {
  const { ann, ben, ids } = await openTogether();
  ann.table.create({
    record_ids: ["new"],
    records: [{ f0: "between", f1: "12" }],
    order_context: { anchor_record_id: "r2", position: "before" },
  });
  expect([ids(), ben.table.cell("new", "f1")]).toEqual([["r1", "new", "r2", "r3"], 12]);
  // Without a position the records go behind the anchor: r1, new, r2, r3 becomes r2, r3, r1, new,
  // and without r2 that leaves r3, r1, new.
  ben.table.move({ record_ids: ["r1", "new"], anchor_record_id: "r3" });
  ben.table.remove(["r2"]);
  expect(ids(ann)).toEqual(["r3", "r1", "new"]);
  expect(ann.changes.map(({ action }) => action)).toEqual([
    "records.created",
    "records.changed",
    "records.deleted",
  ]);
  expect(ann.changes.map((change) => change.previous_version)).toEqual([5, 6, 7]);
});

test("the first cell of a new field arrives, also where nobody has looked since", async () => {
  const { ann, ben, fields, addField } = await openTogether();
  // Nothing is read between this and the update, so Ben's window has to fetch the fields when the
  // change comes in; with its former list it would drop the cell as unknown.
  addField({ ...fields[0]!, id: "new" });
  ann.table.update({ updates: [{ record_id: "r1", fields: { new: "first" } }] });
  expect(ben.changes.at(-1)!.records![0]!.fields).toMatchObject({ new: "first" });
});

test("what a field can't hold stays out, and others' words since the beginning are told", async () => {
  const { ann, ben } = await openTogether();
  const refused = ann.table.update({ updates: [{ record_id: "r1", fields: { f1: "many" } }] });
  expect([refused.errors.length, ann.table.cell("r1", "f1")]).toEqual([1, undefined]);
  ben.table.update({ updates: [{ record_id: "r1", fields: { f0: "Ben" } }] });
  // The base "r1" is what Ann saw, while the cell holds "Ben" by now. The conflict is told beside
  // the write and doesn't stop it.
  const { conflicts } = ann.table.update({
    updates: [{ record_id: "r1", fields: { f0: "Ann" }, base_snapshot: { f0: "r1" } }],
  });
  expect(conflicts).toMatchObject([{ current: "Ben", written: "Ann" }]);
});

test("undo takes back only what was done in this window, quick edits together", async () => {
  const { ann, ben } = await openTogether();
  const { go, markers, begin, release } = acquireTableUndoManager(ann.document, () => []);
  // Beginning again with the same label goes on with the same step, so A and B go back together.
  // The other label opens a second step, hence a depth of 2 after three edits by Ann.
  begin("one cell");
  const edit = (of: typeof ann, f0: string) =>
    of.table.update({ updates: [{ record_id: "r1", fields: { f0 } }] });
  edit(ann, "A");
  begin("one cell");
  edit(ann, "B");
  begin("another step");
  edit(ann, "C");
  ben.table.update({ updates: [{ record_id: "r2", fields: { f0: "Ben" } }] });
  expect(markers.getUndoDepth()).toBe(2);
  go("undo");
  expect(ann.table.cell("r1", "f0")).toBe("B");
  go("undo");
  expect([ann.table.cell("r1", "f0"), ann.table.cell("r2", "f0")]).toEqual(["r1", "Ben"]);
  release();
});

test("what one gesture does goes back at once, however slowly its parts were written", async () => {
  const { ann } = await openTogether();
  const { go, begin, release } = acquireTableUndoManager(ann.document, () => []);
  // Just the date is faked, and it moves 5 seconds on after each write. Nearness in time therefore
  // can't join the two carried writes, whose labels r2 and r3 differ too; their common gesture has
  // to.
  vi.useFakeTimers({ toFake: ["Date"] });
  for (const [gesture, record_id] of [
    ["earlier", "r1"],
    ["carried", "r2"],
    ["carried", "r3"],
  ] as const) {
    begin(record_id, gesture);
    ann.table.update({ updates: [{ record_id, fields: { f0: "Ann" } }] });
    vi.advanceTimersByTime(5_000);
  }
  vi.useRealTimers();
  go("undo");
  expect(IDS.map((id) => ann.table.cell(id, "f0"))).toEqual(["Ann", "r2", "r3"]);
  release();
});

test("a step that others have written over takes no earlier one along", async () => {
  const { ann, ben } = await openTogether();
  const { begin, go, release } = acquireTableUndoManager(ann.document, () => []);
  const edit = (of: typeof ann, record_id: string, f0: string) =>
    of.table.update({ updates: [{ record_id, fields: { f0 } }] });
  for (const id of ["r1", "r2", "r3"]) {
    begin(id);
    edit(ann, id, "Ann");
  }
  edit(ben, "r2", "Ben");
  const cells = () => ["r1", "r2", "r3"].map((id) => ann.table.cell(id, "f0"));
  // The parts of the array are evaluated in order, so cells() sees the state after both calls. The
  // first undo takes back r3; the second meets the step on r2, which Ben has written over, and
  // returns false without going on to r1.
  expect([go("undo"), go("undo"), cells()]).toEqual([true, false, ["Ann", "Ben", "r3"]]);
  expect([go("undo"), go("undo"), cells()]).toEqual([true, false, ["r1", "Ben", "r3"]]);
  // The step on r2 that changed nothing leaves no redo behind: the two redos bring back r1 and
  // then r3.
  expect([go("redo"), go("redo"), cells()]).toEqual([true, true, ["Ann", "Ben", "Ann"]]);
  release();
});

test("typed steps go back after the server has written over them and taken that back", async () => {
  const { ann } = await openTogether();
  const { begin, go, release } = acquireTableUndoManager(ann.document, () => []);
  const shared = ann.document.getMap<SharedMap<unknown>>(LIVE_RECORDS);
  // Positions are part of this content, so a removed record must also come back at its former
  // place.
  const all = () => shared.toJSON();
  const states = [all()];
  const steps = [
    () => ann.table.update({ updates: [{ record_id: "r1", fields: { f0: "Ann", f1: 4 } }] }),
    () => ann.table.create({ record_ids: ["new"], records: [{ f0: "made" }] }),
    () => ann.table.remove(["r2"]),
    () => ann.table.update({ updates: [{ record_id: "new", fields: { f0: null, f1: 5 } }] }),
  ];
  for (const [index, step] of steps.entries()) {
    begin(`${index}`);
    step();
    states.push(all());
  }
  // Puts a new map with the given cells in place of each record. The Yjs items on which the undo
  // steps were recorded are then gone, so going back can't rest on those items alone.
  const write = (state: Record<string, Record<string, unknown>>) =>
    ann.document.transact(() => {
      for (const id of shared.keys()) if (!state[id]) shared.delete(id);
      for (const [id, cells] of Object.entries(state)) shared.set(id, new SharedMap(Object.entries(cells)));
    }, "server");
  // Both states are read before the first is written, so the document goes back to the beginning
  // and then returns to its latest state.
  const rewrite = () => [states[0]!, all()].forEach(write);
  rewrite();
  for (const state of states.slice(0, -1).toReversed()) {
    expect(go("undo")).toBe(true);
    expect(all()).toEqual(state);
  }
  rewrite();
  for (const state of states.slice(1)) {
    expect(go("redo")).toBe(true);
    expect(all()).toEqual(state);
  }
  expect(go("redo")).toBe(false);
  release();
});

test("a link that went to another record goes back to where it was, and others' links stay", async () => {
  const { ann, fields } = await openTogether();
  const link = (id: string, relationship: "OneMany" | "ManyMany") =>
    ({ ...fields[0]!, id, field_type: "link", options: { relationship } }) as TableField;
  const { begin, go, release } = acquireTableUndoManager(ann.document, () => [
    link("only", "OneMany"),
    link("also", "ManyMany"),
  ]);
  const shared = ann.document.getMap<SharedMap<unknown>>(LIVE_RECORDS);
  const write = (origin: string, id: string, key: string, ...ids: string[]) =>
    ann.document.transact(
      () =>
        shared.get(id)!.set(
          key,
          ids.map((one) => ({ id: one })),
        ),
      origin,
    );
  const linked = (id: string, key: string) =>
    ((shared.get(id)!.get(key) ?? []) as { id: string }[]).map((one) => one.id).join();
  write("server", "r1", "only", "r3");
  begin("theirs goes");
  // Ann links r3 to r2, and the server then empties r1, which had it before. Undoing this step has
  // to give r3 back to r1 as well, though the step wrote only in r2.
  write("local", "r2", "only", "r3");
  write("server", "r1", "only");
  begin("two want the same");
  // Yjs folds a transaction opened inside another into the outer one, so the two writes make one
  // step.
  ann.document.transact(() => ["r1", "r2"].forEach((id) => write("local", id, "only", "r4")), "local");
  write("server", "r1", "only");
  begin("one more");
  write("local", "r1", "also", "r2");
  write("server", "r1", "also", "r2", "r3");
  // The server added r3 beside Ann's r2, so undo takes out r2 alone instead of restoring the empty
  // cell from before.
  expect([go("undo"), linked("r1", "also")]).toEqual([true, "r3"]);
  expect([go("undo"), linked("r1", "only"), linked("r2", "only")]).toEqual([true, "", "r3"]);
  expect([go("undo"), linked("r1", "only"), linked("r2", "only")]).toEqual([true, "r3", ""]);
  release();
});

test("after a return people learn which of their words others have written over", async () => {
  const { ann, ben, fields, way, level } = await openTogether();
  // The way stays cut to the end, so the windows meet only in level. Ann writes in r3 while Ben
  // deletes it, and the deletion holds, since a write inside a deleted Yjs map doesn't bring the
  // map back.
  way.isCut = true;
  const edits = { r1: { f0: "Ann" }, r2: { f0: "Ann", f1: 3 }, r3: { f0: "Ann" } };
  const request = {
    updates: Object.entries(edits).map(([record_id, cells]) => ({ record_id, fields: cells })),
  };
  ann.table.update(request);
  ben.table.remove(["r3"]);
  level();
  // the later of two writers isn't decided by a clock: here it is the other one
  ben.table.update({ updates: [{ record_id: "r1", fields: { f0: "Ben" } }] });
  level();
  // Each of the four cells lands in another group: r1 was overwritten by Ben, f0 of r2 is kept,
  // and r3 is deleted. Passing just the first field makes f1 count as deleted, with its value 3.
  expect(judgeReturn([{ kind: "update", request }], ann.table, fields.slice(0, 1))).toEqual({
    overwritten: [{ recordId: "r1", fieldId: "f0", value: "Ann" }],
    kept: 1,
    inDeletedRecords: [{ recordId: "r3", fieldId: "f0", value: "Ann" }],
    inDeletedFields: [{ recordId: "r2", fieldId: "f1", value: 3 }],
  });
});

test("what somebody takes back before the return isn't told as lost", async () => {
  const { ann, ben, fields, level, way } = await openTogether();
  const { go, begin, release } = acquireTableUndoManager(ann.document, () => []);
  way.isCut = true;
  const writes: LiveWrite[] = [
    { kind: "update", request: { updates: [{ record_id: "r1", fields: { f0: "wrong" } }] } },
    { kind: "create", request: { record_ids: ["new"], records: [{ f0: "made" }] } },
    { kind: "remove", request: { record_ids: ["r2"] } },
  ];
  for (const { kind, request } of writes) {
    begin(kind);
    if (kind === "remove") ann.table.remove(request.record_ids);
    else ann.table[kind](request as never);
  }
  const step = (direction: "undo" | "redo") =>
    writes.push(...writtenByStep(() => go(direction), ann.document, fields));
  // The strings are labels for the reader. Undo runs three times, from the last step to the first:
  // r2 is created again, "new" is removed and r1 gets its old word.
  ["r2 is back", "nothing new", "the old word"].forEach(() => step("undo"));
  expect(lasting(writes).slice(2)).toMatchObject([
    { kind: "create", request: { record_ids: ["r2"], records: [{ f0: "r2" }] } },
    { kind: "remove", request: { record_ids: ["new"] } },
    { kind: "update", request: { updates: [{ record_id: "r1", fields: { f0: "r1" } }] } },
  ]);
  // A copy, because step adds to writes itself and the redo must not show in the first judging.
  const takenBack = [...writes];
  step("redo");
  level();
  ben.table.update({ updates: [{ record_id: "r1", fields: { f0: "Ben" } }] });
  level();
  const nothing = { overwritten: [], kept: 0, inDeletedRecords: [], inDeletedFields: [] };
  // The cell holds "Ben" and not "wrong", yet nothing is told, because these writes end with
  // "wrong" taken back. With the redo included it is Ann's last word again and counts as
  // overwritten.
  expect(judgeReturn(takenBack, ann.table, fields)).toEqual(nothing);
  const lost = [{ recordId: "r1", fieldId: "f0", value: "wrong" }];
  expect(judgeReturn(writes, ann.table, fields)).toEqual({ ...nothing, overwritten: lost });
  release();
});

test("what the server doesn't take of edits that go another way is told with its reason", () => {
  const updates = ["r1", "r2"].map((record_id) => ({ record_id, fields: { f0: `for ${record_id}` } }));
  const writes: LiveWrite[] = [
    { kind: "remove", request: { table_id: "t", record_ids: ["r3"] } },
    { kind: "update", request: { updates } },
  ];
  const answer = (errors: object[]) => ({ errors }) as unknown as BulkAnswer;
  const gone = { record_id: "r2", index: 1, code: "RECORD_GONE", message: "gone" };
  // Answers belong to writes by their place in the list. The refusal names a record but no field,
  // so field and value come from the write.
  expect(refusedOf(writes, [answer([]), answer([gone])])).toEqual([
    { recordId: "r2", fieldId: "f0", value: "for r2", message: "gone" },
  ]);
});

test("what the server takes out again is told once, as it was written last", () => {
  const write = (fields: Record<string, string>): LiveWrite => ({
    kind: "update",
    request: { updates: [{ record_id: "r1", fields }] },
  });
  const writes = [write({ "f-0": "first", f1: "kept" }), write({ "f-0": "last" })];
  const refusal = { record_id: "r1", field_id: "f0", code: "FIELD_GONE", message: "gone" } as const;
  const notOwn = { ...refusal, record_id: "r2" };
  const [cell, ...others] = takenOut(writes, [refusal, notOwn]);
  expect([cell, others]).toMatchObject([{ fieldId: "f-0", value: "last", message: "gone" }, []]);
  const there = { has: () => true, cell: () => undefined };
  // With no fields left both cells would be told as lost; the set of keys leaves out the one
  // already told, so f1 remains.
  expect(judgeReturn(writes, there, [], new Set([cellKey(cell!)])).inDeletedFields).toEqual([
    { recordId: "r1", fieldId: "f1", value: "kept" },
  ]);
});

test("what an earlier window did without a connection is told from what the server has", async () => {
  const { ann, fields, way } = await openTogether();
  const known = snapshot(ann.document);
  const updates = [encodeStateAsUpdate(ann.document)];
  ann.document.on("update", (update) => updates.push(update));
  expect(writtenIn({ updates, known }, fields)).toEqual([]);
  way.isCut = true;
  ann.table.update({ updates: [{ record_id: "r2", fields: { f0: "first", f1: 7 } }] });
  ann.table.update({ updates: [{ record_id: "r2", fields: { f0: "last" } }] });
  ann.table.update({ updates: [{ record_id: "r3", fields: { f0: null } }] });
  ann.table.remove(["r1"]);
  const place = { anchor_record_id: "r2" };
  ann.table.create({ record_ids: ["n1", "n2"], records: [{ f0: "made" }, { f1: 1 }], order_context: place });
  // The result sums up what was done and isn't a log: the two edits of r2 become one with the last
  // f0 and the earlier f1. The base holds the cells as they were in the snapshot, null for the
  // empty f1.
  expect(writtenIn({ updates, known }, fields)).toMatchObject([
    {
      kind: "create",
      request: { record_ids: ["n1", "n2"], records: [{ f0: "made" }, { f1: 1 }], order_context: place },
    },
    {
      kind: "update",
      request: {
        updates: [
          { record_id: "r2", fields: { f0: "last", f1: 7 }, base_snapshot: { f0: "r2", f1: null } },
          { record_id: "r3", fields: { f0: null }, base_snapshot: { f0: "r3" } },
        ],
      },
    },
    { kind: "remove", request: { record_ids: ["r1"] } },
  ]);
});

test("steps that are taken back in different places keep their order", () => {
  const markers = createUndoMarkerStack();
  markers.push("server");
  markers.push("collab");
  // An undone marker moves over to redo, so "server", undone last, is the first to be redone.
  expect([markers.popUndo(), markers.popUndo(), markers.popUndo()]).toEqual(["collab", "server", null]);
  expect(markers.popRedo()).toBe("server");
  markers.pushBackRedo("server");
  expect([markers.getUndoDepth(), markers.peekRedo()]).toEqual([0, "server"]);
  markers.push("collab");
  expect(markers.getRedoDepth()).toBe(0);
});

test("deletions are told once, to whom they concern, and not when they are old", () => {
  const now = 1_000_000_000;
  const notice = { event_id: "1", record_id: "r", target_editor_id: "ann", created_at: now };
  // One of six remains: the second repeats the first, the third is for "ben", the fourth lies
  // 31,000 ahead of now, the fifth 3,600,000 behind it, and null is no notice.
  const raw = [
    notice,
    notice,
    { ...notice, event_id: "2", target_editor_id: "ben" },
    { ...notice, event_id: "3", created_at: now + 31_000 },
    { ...notice, event_id: "4", created_at: now - 3_600_000 },
    null,
  ];
  expect(parseRecordDeletedNotices(raw, "ann", new Set(), now).map(({ event_id }) => event_id)).toEqual([
    "1",
  ]);
  expect(parseRecordDeletedNotices("notices", "ann", new Set())).toEqual([]);
});
