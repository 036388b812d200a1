/*
 * Checks the event log on an in-memory database with a clock that the tests set by hand. Both fill
 * the log, run `dropOld` to its end, and compare what is left with what `hasLost` reports.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { openDatabase, type Database } from "../core/database.ts";
import { DAY } from "../core/time.ts";
import { createEventLog, type EventLog } from "./eventLog.ts";
import { DROPPED_AT_ONCE } from "./limits.ts";

let db: Database;
let time: number;
beforeEach(() => {
  db = openDatabase(":memory:");
  time = Date.now();
});
afterEach(() => db.close());

const open = (keptBytes?: number) => createEventLog(db, () => time, keptBytes);
const count = () => db.get<{ count: number }>`SELECT count(*) AS count FROM gateway_events`!.count;

function append(log: EventLog, stream: string, amount: number, text = "{}") {
  const events = Array.from({ length: amount }, () => ({ position: log.nextPosition(), stream, text }));
  log.append(events);
  return events;
}

it("opens at once after a long absence, and drops what is old in small steps", () => {
  const [first] = append(open(), "old", 5_000);
  // Far enough ahead that the first 5,000 events count as expired, while the next ten are new.
  time += 8 * DAY;
  const log = open();
  append(log, "new", 10);
  expect(count()).toBe(5_010);

  let before = count();
  for (const _pause of log.dropOld()) {
    // Measured at each pause, so no single step may drop more than the limit.
    expect(before - count()).toBeLessThanOrEqual(DROPPED_AT_ONCE);
    before = count();
  }
  expect(count()).toBe(10);
  expect([log.hasLost("old", first!.position), log.hasLost("new", first!.position)]).toEqual([true, false]);
});

it("makes room for the newest when events are large", () => {
  // 9,000 events of 1,000 bytes are offered for 5,000,000 bytes of room, so about 5,000 stay; room
  // is measured in batches, which may keep some more.
  const log = open(5_000_000);
  const events = append(log, "busy", 9_000, "x".repeat(1_000));
  for (const _pause of log.dropOld());
  expect(count()).toBeGreaterThanOrEqual(5_000);
  expect(count()).toBeLessThan(9_000);
  expect(log.newestOf("busy")).toBe(events.at(-1)!.position);
  expect(log.hasLost("busy", events[0]!.position)).toBe(true);
});
