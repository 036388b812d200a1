/*
 * Tests how `buildRows` groups messages into rows, places the day and unread lines, and reuses
 * earlier rows. Small builders make the messages, and `told` turns rows into short strings to
 * compare. The reuse tests pass an earlier result back in as `before`, with the same options, as
 * the function requires.
 */
import { expect, test } from "vitest";
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import type { IMMessage } from "../model/messages.ts";
import { messageOf } from "../model/testing.ts";
import { buildRows, type IMRow } from "./rows.ts";

/**
 * Local time, as in the day bounds of `buildRows`, so the results don't hang on the time zone.
 * Negative minutes reach back: -24 * 60 is the day before.
 */
const at = (minute: number) => new Date(2027, 0, 2, 10, minute).toISOString();
const say = (id: number, sender_id: string, minute: number, more: Partial<IMMessage> = {}) =>
  messageOf(id, { sender_id, created_at: at(minute), ...more });
/**
 * The empty content matters: a file with words never stands beside another.
 */
const file = (id: number, minute: number) =>
  say(id, "ann", minute, { message_type: MESSAGE_TYPE.FILE, content: "" });
/**
 * `from` is exclusive and `to` inclusive, so equal numbers mean that nothing is unread.
 */
const options = (from: number, to: number) => ({ unread: { from, to }, ownId: "me" });

/**
 * "+" marks a row that continues the one above, and a comma joins messages in one row: "+ 4,5".
 */
const told = (rows: readonly IMRow[]) =>
  rows.map(
    ({ messages, startsDay, startsNew, continues }) =>
      `${startsDay ? "day " : ""}${startsNew ? "new " : ""}${continues ? "+ " : ""}${messages.map(({ id }) => id).join()}`,
  );

test("words of one breath stand below one name, and files beside each other", () => {
  const messages = [
    say(1, "ben", -24 * 60),
    say(2, "ann", 0),
    say(3, "ann", 1),
    file(4, 2),
    file(5, 2),
    say(6, "ann", 20),
    say(7, "", 20, { message_type: MESSAGE_TYPE.SYSTEM }),
    say(8, "ann", 21),
  ];
  const rows = buildRows(messages, options(8, 8));
  expect(told(rows)).toEqual(["day 1", "day 2", "+ 3", "+ 4,5", "6", "7", "8"]);
  // the page before it brings another file: nothing that was drawn becomes part of another row
  const page = buildRows(messages.slice(4), options(8, 8));
  // In `page` message 5 begins a row, so its key is known and it isn't merged into the row of 4.
  expect(told(buildRows(messages, options(8, 8), page)).slice(3, 5)).toEqual(["+ 4", "+ 5"]);
});

test("the line stands before what waited for the person, not before what comes while they look", () => {
  const messages = [say(1, "ann", 0), say(2, "me", 1), say(3, "ann", 2), say(4, "ann", 3), say(5, "ben", 4)];
  // Message 2 is one's own and 5 lies past the span. Of 3 and 4 just the first gets the line.
  expect(told(buildRows(messages, options(1, 4)))).toEqual(["day 1", "2", "new 3", "+ 4", "5"]);
  expect(told(buildRows(messages, options(4, 4))).join()).not.toContain("new");
});

test("what comes one by one stands as what comes at once", () => {
  const people = ["ann", "ann", "ben", "me"];
  // Three files open each run of seven, so rows grow, break and cross the unread span while
  // messages arrive.
  const messages = Array.from({ length: 60 }, (_, at) =>
    at % 7 < 3 ? file(at + 1, at * 2) : say(at + 1, people[at % 4]!, at * 2),
  );
  const rows = messages.reduce<readonly IMRow[]>(
    (before, _message, at) => buildRows(messages.slice(0, at + 1), options(20, 40), before),
    [],
  );
  expect(rows).toEqual(buildRows(messages, options(20, 40)));
});

test("only rows in which something has changed are drawn anew", () => {
  const messages = [say(1, "ann", 0), say(2, "ben", 1)];
  const before = buildRows(messages, options(2, 2));
  // The list is a new array, but its messages are the same objects, so even the outer array comes
  // back.
  expect(buildRows([...messages], options(2, 2), before)).toBe(before);
  // Both rows are built again here; the first equals its predecessor and is swapped for it.
  const after = buildRows([messages[0]!, { ...messages[1]!, content: "right" }], options(2, 2), before);
  expect([after[0] === before[0], after[1] === before[1]]).toEqual([true, false]);
});
