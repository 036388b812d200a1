/*
 * Checks how messages become history entries: documents are grouped by resource while files are
 * not, and the window's live messages correct a loaded list.
 */
import { expect, test } from "vitest";
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import type { IMMessage } from "../model/messages.ts";
import { messageOf } from "../model/testing.ts";
import { groupHistoryEntries, withLive } from "./kinds.ts";

const file = (id: number, more: Partial<IMMessage> = {}) =>
  messageOf(id, { message_type: MESSAGE_TYPE.FILE, ...more });
/**
 * Without an id the `resource_id` key is left out altogether, so that the table is grouped by its
 * own message.
 */
const table = (id: number, resource_id?: string) =>
  messageOf(id, {
    message_type: MESSAGE_TYPE.CARD,
    metadata: { message_ref: `m${id}`, card: { type: "table", ...(resource_id && { resource_id }) } },
  });
const ids = (messages: readonly IMMessage[]) => messages.map(({ id }) => id);

test("a document that was sent several times stands once, by its newest message; files stay apart", () => {
  // The order is mixed on purpose of the sort: 1 and 3 share "a" and stand as 3 with a count of 2,
  // while 4 has no resource and stands alone.
  const documents = groupHistoryEntries([table(1, "a"), table(3, "a"), table(2, "b"), table(4)], "documents");
  expect(documents.map(({ message, duplicateCount }) => [message.id, duplicateCount])).toEqual([
    [4, 1],
    [3, 2],
    [2, 1],
  ]);
  expect(groupHistoryEntries([file(1), file(2)], "files")).toHaveLength(2);
});

test("what has come or gone since the list was loaded shows at once", () => {
  // One case each: 2 was recalled and leaves the loaded list, 3 is no file, 4 is new and joins,
  // and 0 isn't sent yet.
  const live = [
    file(2, { is_deleted: true }),
    messageOf(3),
    file(4),
    file(0, { metadata: { message_ref: "on its way" }, _optimistic: true }),
  ];
  expect(ids(withLive([file(1), file(2)], live, "files"))).toEqual([1, 4]);
});
