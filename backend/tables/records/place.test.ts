/*
 * Fills the gap between two records until no key fits in any more, then has `placeIn` put two
 * further records there and checks that all the others keep their order. `placeIn` only answers
 * with keys and writes nothing, so the test stores both of its lists itself before it reads the
 * order again.
 */
import { expect, it } from "vitest";
import { newId } from "#protocol/ids.ts";
import { allocatePositionIdBetween } from "#protocol/tables/positions.ts";
import { openDatabase } from "../../core/database.ts";
import { createRecordsTable, recordsTable } from "../physical.ts";
import { placeIn } from "./place.ts";

const table = { no: 1 };

it("gives the records around a gap new keys when nothing more fits in, and none of them another place", () => {
  const db = openDatabase(":memory:");
  createRecordsTable(db, table.no);
  const name = recordsTable(table.no);
  const order = () =>
    db.query<{ id: string }>({ text: `SELECT id FROM ${name} ORDER BY position` }).map(({ id }) => id);
  const add = (id: string, position: string) =>
    db.query({
      text: `INSERT INTO ${name} VALUES (NULL, ?, ?, 1, 1, '', '', '', ''${", NULL".repeat(24)})`,
      values: [id, position],
    });

  // as if somebody put one record after another into the same gap
  let [left, right] = [newKey(null, null), ""];
  right = newKey(left, null);
  add("first", left);
  add("last", right);
  const between: string[] = [];
  // The new key becomes the right end first, then the left end, and so on by turns. The gap
  // narrows from both sides until the allocator throws, which is the only way out of this loop.
  for (let isLeft = false; ; isLeft = !isLeft) {
    const id = newId();
    let key: string;
    try {
      key = allocatePositionIdBetween(left, right, id);
    } catch {
      break;
    }
    add(id, key);
    between.push(id);
    if (isLeft) left = key;
    else right = key;
  }
  const before = order();
  // With more than 1100 records, both sides hold more than the 500 neighbours that get new keys,
  // so those keys must also fit between records that keep theirs.
  expect(before.length).toBeGreaterThan(1100);

  const { placed, spread } = placeIn(db, table, { left, right }, ["new", "newer"]);
  for (const { id, position } of spread)
    db.query({ text: `UPDATE ${name} SET position = ? WHERE id = ?`, values: [position, id] });
  for (const { id, position } of placed) add(id, position);
  const after = order();
  expect(after.filter((id) => !id.startsWith("new"))).toEqual(before);
  expect(after.slice(after.indexOf("new")).slice(0, 2)).toEqual(["new", "newer"]);
  expect(Math.max(...placed.map(({ position }) => position.length))).toBeLessThan(250);
  db.close();

  function newKey(low: string | null, high: string | null) {
    return allocatePositionIdBetween(low, high, newId());
  }
});
