/*
 * Checks the routes for comments on table records by sending requests as people with different
 * rights. Before each test a new backend gets one table with two records, and the variables below
 * are set anew, so no test sees what another wrote. The helpers send as the person they are given
 * and act on the first record unless told otherwise. The tests write through them and then read
 * back comments, counts or notices, often as someone else, because the answers depend on who asks.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import type { CommentQuery, CommentRecord } from "#protocol/api/comment.ts";
import { type NotificationList, NOTIFICATIONS } from "#protocol/api/notifications.ts";
import { withQuery } from "#protocol/api/path.ts";
import { RESOURCE_SHARING, type SharedRole } from "#protocol/api/resource.ts";
import { RECORD, RECORD_COMMENT, TABLE, UNDO_REDO } from "#protocol/api/table.ts";
import type { TableInfo } from "#protocol/tables/model.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";
import { createTableClient, type TableClient } from "./testing.ts";

let backend: TestBackend;
let client: TableClient;
let table: TableInfo;
let record: string;
let other: string;
/** Owns the table; edits it; reads it; only belongs to the team. */
let ann: TestPerson, eve: TestPerson, rob: TestPerson, max: TestPerson;

beforeEach(async () => {
  backend = await startTestBackend();
  const team = await backend.createTeam();
  ann = team.owner;
  // All three join the team as editors. What they may do in the table comes from the shares below,
  // and Max gets none.
  [eve, rob, max] = [await team.add("editor"), await team.add("editor"), await team.add("editor")];
  client = createTableClient(backend, team.id);
  table = await client.createTable(ann);
  const share = (user: TestPerson, permission: SharedRole) =>
    client.send(ann, "POST", RESOURCE_SHARING.INVITE("kivdata", table.id), {
      user_ids: [user.id],
      permission,
    });
  await share(eve, "editor");
  await share(rob, "viewer");
  [record, other] = (await client.fill(ann, table, { 名称: "一" }, { 名称: "二" })).map(({ id }) => id) as [
    string,
    string,
  ];
});
afterEach(() => backend.close());

/**
 * The default for `on` is evaluated at each call, so it is the record of the current test. `more`
 * adds request fields such as `parent_id`.
 */
async function say(person: TestPerson, body: string, more: object = {}, on = record): Promise<CommentRecord> {
  const { data } = await client.send(person, "POST", RECORD_COMMENT.CREATE(table.id, on), { body, ...more });
  return data!;
}
const read = async (person: TestPerson, query: CommentQuery = {}) =>
  (await client.send(person, "GET", withQuery(RECORD_COMMENT.LIST(table.id, record), { ...query }))).data!;
const bodies = async (query?: CommentQuery) => (await read(ann, query)).comments.map(({ body }) => body);
const remove = (person: TestPerson, { id }: CommentRecord) =>
  client.send(person, "DELETE", RECORD_COMMENT.DELETE(table.id, record, id));
const setStatus = (person: TestPerson, { id }: CommentRecord, status: "open" | "resolved") =>
  client.send(person, "PATCH", RECORD_COMMENT.THREAD_STATUS(table.id, record, id), { status });
/**
 * Other kinds of notices, such as those a share might cause, are left out so that the tests can
 * compare whole lists.
 */
const noticesOf = async ({ token }: TestPerson) =>
  (await backend.request<NotificationList>("GET", NOTIFICATIONS.LIST, { token })).data!.notifications.filter(
    ({ type }) => type === "comment_mention",
  );

it("lets readers talk, editors resolve, authors and managers delete", async () => {
  const question = await say(rob, "对吗？");
  // A comment without a parent starts a thread that carries the comment's own id.
  expect(question).toMatchObject({ thread_id: question.id, thread_status: "open", author_user_id: rob.id });
  expect(question).toMatchObject({ can_delete: true, can_resolve: false });
  await say(eve, "对", { parent_id: question.id });

  // The flags are worked out for the reader: Eve may delete her own answer but not Rob's question,
  // and as an editor she may resolve the thread.
  const { comments } = await read(eve);
  expect(comments).toMatchObject([
    { body: "对吗？", can_delete: false, can_resolve: true, can_reopen: false },
    { body: "对", can_delete: true, thread_id: question.id, reply_to: { body: "对吗？", is_deleted: false } },
  ]);
  expect((await setStatus(rob, question, "resolved")).status).toBe(403);
  expect((await setStatus(eve, question, "resolved")).status).toBe(200);
  // The status belongs to the thread, so the answer vanishes from the open ones together with the
  // question.
  expect(await bodies({ status: "open" })).toEqual([]);
  expect((await read(eve, { status: "resolved" })).comments[0]).toMatchObject({ can_reopen: true });

  // Being an editor is enough to resolve but not to delete what someone else wrote; the owner of
  // the table may.
  expect((await remove(eve, question)).status).toBe(403);
  expect((await remove(ann, question)).status).toBe(200);
  // Max is an editor in the team, yet without a share the table stays closed to him.
  const stranger = await client.send(max, "GET", RECORD_COMMENT.LIST(table.id, record));
  expect(stranger).toMatchObject({ status: 403, code: "ACCESS_DENIED" });
});

it("keeps the place of a deleted comment as long as others answer it, and counts no empty thread", async () => {
  const first = await say(ann, "秘密");
  const answer = await say(eve, "好", { parent_id: first.id });
  await say(ann, "二", {}, other);
  await remove(ann, first);
  // The deleted comment stays as an empty entry because an answer hangs on it, and its text is
  // gone from the quote in that answer as well.
  expect((await read(eve)).comments).toMatchObject([
    { id: first.id, body: "", is_deleted: true },
    { body: "好", reply_to: { body: "", is_deleted: true } },
  ]);
  const count = async () => {
    const query = { record_ids: [record, other].join(","), status: "open" };
    return (await client.send(rob, "GET", withQuery(RECORD_COMMENT.COUNTS(table.id), query))).data!
      .thread_counts;
  };
  // The thread still counts, since the answer in it is alive.
  expect(await count()).toEqual({ [record]: 1, [other]: 1 });

  // With the last answer gone, the empty entry goes too. The record is then missing from the
  // counts instead of standing there with zero.
  await remove(eve, answer);
  expect(await bodies()).toEqual([]);
  expect(await count()).toEqual({ [other]: 1 });
});

it("answers pages backwards, and around a comment without a gap to the newest", async () => {
  const said = [];
  for (const word of "abcdefgh") said.push(await say(ann, word));
  // Without a mark the newest three of eight come, oldest first within the page.
  const page = await read(ann, { limit: 3 });
  expect(page.comments.map(({ body }) => body)).toEqual(["f", "g", "h"]);
  // whoever is gone still marks the place
  await remove(ann, said[5]!);
  expect(await bodies({ limit: 3, before: page.next_before! })).toEqual(["c", "d", "e"]);
  // Before "c" only "a" and "b" are left, fewer than the limit, so there is no further page to ask
  // for.
  expect(await read(ann, { limit: 3, before: said[2]!.id })).toMatchObject({ next_before: null });
  // The limit counts back from the anchor "d" and includes it, which gives "c" and "d"; all that
  // came later follows regardless of the limit. "f" was deleted above. The meaningless `before`
  // shows that the anchor wins.
  expect(await bodies({ limit: 2, anchor: said[3]!.id, before: "x" })).toEqual(["c", "d", "e", "g", "h"]);
  // what came after it may be done by now, and what was before it is still there
  await remove(ann, said[7]!);
  // A deleted anchor with a limit of zero gives an empty page whose mark still lets older comments
  // be fetched.
  expect(await read(ann, { limit: 0, anchor: said[7]!.id })).toMatchObject({
    comments: [],
    next_before: said[7]!.id,
  });
});

it("calls those who are mentioned, once, and shows no word to whoever may not read", async () => {
  // The list holds a reader, someone without access, the author herself and an id that belongs to
  // nobody.
  const request = { mention_user_ids: [rob.id, max.id, ann.id, "nobody"], client_request_id: "1" };
  const comment = await say(ann, "看一下", request);
  expect(comment.mention_user_ids).toEqual([rob.id, max.id, ann.id]);
  // The same `client_request_id` gives back the first comment, so sending again after a lost
  // answer adds neither a comment nor a second notice.
  expect((await say(ann, "看一下", request)).id).toBe(comment.id);

  const where = { resource_id: table.id, record_id: record, comment_id: comment.id };
  expect(await noticesOf(rob)).toMatchObject([{ body: "看一下", metadata: where }]);
  const [toStranger, ...more] = await noticesOf(max);
  expect(more).toEqual([]);
  // Max learns that he was called and where, but neither the text nor the table's name.
  expect(toStranger).toMatchObject({ body: "", metadata: where });
  expect(toStranger!.title).not.toContain(table.name);
  expect(await noticesOf(ann)).toEqual([]);

  // Deleting the comment also takes back the notice that quotes it.
  await remove(ann, comment);
  expect(await noticesOf(rob)).toEqual([]);
});

it("offers members by name, those who can read first", async () => {
  const ask = async (q?: string) => {
    const path = withQuery(RECORD_COMMENT.MENTION_CANDIDATES(table.id, record), { q, limit: 50 });
    return (await client.send(rob, "GET", path)).data!.candidates;
  };
  const all = await ask();
  // Both sides are sorted because only the group of three comes first; the order within it is left
  // open.
  expect(
    all
      .map(({ id }) => id)
      .slice(0, 3)
      .sort(),
  ).toEqual([ann.id, eve.id, rob.id].sort());
  expect(all.at(-1)!.id).toBe(max.id);
  expect((await ask(max.user.username.toUpperCase())).map(({ id }) => id)).toEqual([max.id]);
});

it("is silent in an archived table, and comes back with a record that is taken out of the bin", async () => {
  const comment = await say(ann, "一");
  await client.send(ann, "POST", TABLE.ARCHIVE(table.id));
  // Reading still works in the archive, but even the owner gets no right to change anything.
  expect((await read(ann)).comments).toMatchObject([{ can_delete: false, can_resolve: false }]);
  const later = await client.send(ann, "POST", RECORD_COMMENT.CREATE(table.id, record), { body: "二" });
  expect([later.code, (await remove(ann, comment)).code]).toEqual(["RESOURCE_ARCHIVED", "RESOURCE_ARCHIVED"]);
  await client.send(ann, "POST", TABLE.RESTORE(table.id));

  await client.send(ann, "DELETE", RECORD.DELETE(record));
  // A record in the bin hides its comments without losing them: the undo below brings back both.
  expect((await client.send(ann, "GET", RECORD_COMMENT.LIST(table.id, record))).code).toBe("RECORD_GONE");
  await client.send(ann, "POST", UNDO_REDO.UNDO(table.id));
  expect(await bodies()).toEqual(["一"]);
});
