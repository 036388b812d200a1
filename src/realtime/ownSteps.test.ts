/*
 * Two Yjs documents play the windows of two people and learn of each other's changes only when a
 * test calls `meet`. Edits of the second one under the origin "own" are what the undo manager
 * records, and the first one's are somebody else's. The tests take steps back and forth with
 * `takeStep` and compare what the documents then hold.
 */
import { expect, it } from "vitest";
import {
  Array as SharedArray,
  applyUpdate,
  Doc,
  encodeStateAsUpdate,
  Map as SharedMap,
  UndoManager,
} from "yjs";
import { takeStep } from "./ownSteps.ts";

function openTwo() {
  const windows = [1, 2].map((clientID) => {
    const document = new Doc();
    // Yjs would draw these numbers at random, and the winner of a conflict would change from run
    // to run.
    document.clientID = clientID;
    return { document, fields: document.getMap<unknown>("fields") };
  });
  const [one, other] = windows as [(typeof windows)[0], (typeof windows)[0]];
  const meet = () => {
    applyUpdate(one.document, encodeStateAsUpdate(other.document));
    applyUpdate(other.document, encodeStateAsUpdate(one.document));
  };
  // Set and shared before the manager exists, so that no undo can go behind x 100 and y 100.
  one.document.transact(() =>
    Object.entries({ x: 100, y: 100 }).forEach(([key, at]) => one.fields.set(key, at)),
  );
  meet();
  // of what both change at once, the higher number's stays
  const manager = new UndoManager(other.fields, { trackedOrigins: new Set(["own"]) });
  // One transaction makes one step, however many fields it sets.
  const write = (values: object) =>
    other.document.transact(
      () => Object.entries(values).forEach(([key, at]) => other.fields.set(key, at)),
      "own",
    );
  return { one, other, meet, manager, write };
}

it("gives a field that two people changed at once its value of before, and goes back and forth", () => {
  const { one, other, meet, manager, write } = openTwo();
  // No `meet` comes before the write below, so 300 and 200 both replace 100 without knowing of
  // each other.
  one.fields.set("x", 300);
  write({ x: 200, y: 200, shadow: "grey" });
  meet();
  expect(one.fields.toJSON()).toEqual({ x: 200, y: 200, shadow: "grey" });
  // x goes back to 100, which this step had replaced, and not to 300, which lost against 200.
  takeStep(manager, "undo");
  meet();
  expect(one.fields.toJSON()).toEqual({ x: 100, y: 100 });
  takeStep(manager, "redo");
  expect(other.fields.toJSON()).toMatchObject({ y: 200, shadow: "grey" });
  expect(other.fields.has("x")).toBe(true);
  takeStep(manager, "undo");
  meet();
  expect(one.fields.toJSON()).toEqual({ x: 100, y: 100 });
  expect(takeStep(manager, "undo")).toBeNull();
});

it("leaves what others have done since", () => {
  const { one, meet, manager, write } = openTwo();
  write({ x: 200, y: 200 });
  meet();
  // This time 200 has arrived first, so 300 is a later change and the undo may only touch y.
  one.fields.set("x", 300);
  meet();
  takeStep(manager, "undo");
  meet();
  expect(one.fields.toJSON()).toEqual({ x: 300, y: 100 });
});

it("brings something back whole that somebody else changed while it was deleted", () => {
  const { one, other, meet, manager } = openTwo();
  const boat = new SharedMap(Object.entries({ x: 100, y: 100 }));
  one.fields.set("boat", boat);
  meet();
  other.document.transact(() => other.fields.delete("boat"), "own");
  // The first window doesn't know of the deletion yet and still writes into the map.
  boat.set("x", 300);
  meet();
  takeStep(manager, "undo");
  meet();
  expect(one.fields.toJSON()["boat"]).toEqual({ x: 100, y: 100 });
});

it("brings a deleted list back in the same order everywhere", () => {
  const { one, other, meet } = openTwo();
  const list = () => other.fields.get("list") as SharedArray<string>;
  other.fields.set("list", SharedArray.from(["a", "b", "c"]));
  meet();
  // Without the zero, edits in quick succession would merge into one step, and the last undo would
  // take back more than the deletion of the list.
  const manager = new UndoManager(other.fields, { trackedOrigins: new Set(["own"]), captureTimeout: 0 });
  const edit = (change: () => void) => other.document.transact(change, "own");
  // Removes "c" and then "a" and brings each back, so the list reads a, b, c again but partly with
  // new items.
  for (const place of [2, 0]) {
    edit(() => list().delete(place));
    takeStep(manager, "undo");
  }
  edit(() => list().delete(0));
  edit(() => list().push(["d"]));
  edit(() => other.fields.delete("list"));
  takeStep(manager, "undo");
  meet();
  expect([one, other].map(({ fields }) => fields.toJSON()["list"])).toEqual(Array(2).fill(["b", "c", "d"]));
});
