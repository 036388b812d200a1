/*
 * Exercises files in table cells by requests to a running backend, from announcing an upload to
 * using the finished file. A task gives an address for each part, the bytes go there, and only
 * completing the item gives a reference. With a record id, completing also puts that reference
 * into the record's cell; with null, it is left to a later request to write it there. Each test
 * starts with a new backend, a table, one field of files and one record, on which the helpers
 * rely.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { ATTACHMENT, type AttachmentUploadTask } from "#protocol/api/attachment.ts";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import { STORAGE } from "#protocol/api/storage.ts";
import { RECORD, UNDO_REDO, VIEW } from "#protocol/api/table.ts";
import type { AttachmentReference, TableField, TableInfo } from "#protocol/tables/model.ts";
import { DAY } from "../../core/time.ts";
import type { TestBackend, TestPerson } from "../../testing.ts";
import { startWithTable, type TableClient } from "../testing.ts";

let backend: TestBackend;
let client: TableClient;
let ann: TestPerson;
let bob: TestPerson;
let table: TableInfo;
let files: TableField;
let record: string;

beforeEach(async () => {
  ({ backend, client, ann, bob, table } = await startWithTable());
  files = (await client.createField(ann, table, { name: "Files", field_type: "attachment" })).data!;
  record = (await client.fill(ann, table, { 名称: "一" }))[0]!.id;
});
afterEach(() => backend.close());

/**
 * The size announced is the length of the string, which equals the bytes sent only as long as the
 * contents are plain ASCII.
 */
const announce = async (recordId: string | null, ...contents: string[]) =>
  (
    await client.send(ann, "POST", ATTACHMENT.CREATE_UPLOAD_TASK, {
      table_id: table.id,
      field_id: files.id,
      record_id: recordId,
      files: contents.map((content, index) => ({
        name: `图 ${index}.txt`,
        size: content.length,
        content_type: "text/plain",
      })),
    })
  ).data!;
const put = (url: string, body: string) => fetch(url, { method: "PUT", body });
const complete = ({ task_id, items }: AttachmentUploadTask, index = 0) =>
  client.send(ann, "POST", ATTACHMENT.COMPLETE_UPLOAD(task_id, items[index]!.upload_item_id));
async function upload(recordId: string | null, content: string) {
  const task = await announce(recordId, content);
  for (const [index, { presigned_url }] of task.items[0]!.parts.entries()) {
    const size = task.items[0]!.part_size;
    await put(presigned_url, content.slice(index * size, (index + 1) * size));
  }
  return (await complete(task)).data!.reference;
}
const cell = async (person = ann) => {
  const { data } = await client.send(person, "GET", RECORD.DETAIL(record));
  return (data!.fields[files.id] ?? []) as AttachmentReference[];
};
const contentOf = async ({ url }: { url?: string }) => {
  const response = await fetch(url!);
  return response.status === 200 ? await response.text() : response.status;
};

it("takes a large file in parts, each of which can be sent again, and puts it into its cell once", async () => {
  // 8 MiB and 3 bytes make two parts, the last being just "end". That is why the first part is
  // later cut as everything but the last 3 characters.
  const content = "x".repeat(8 * 1024 * 1024) + "end";
  const task = await announce(record, content);
  const [item] = task.items;
  expect(item!.parts.map(({ part_number }) => part_number)).toEqual([1, 2]);
  const [first, last] = item!.parts.map(({ presigned_url }) => presigned_url) as [string, string];
  // A part of the wrong length is refused and doesn't count, so completing fails although the last
  // part is there. The same address then takes the right bytes.
  expect((await put(first, "too short")).status).toBe(409);
  expect((await put(last, "end")).headers.get("ETag")).toBeTruthy();
  expect((await complete(task)).code).toBe("UPLOAD_INCOMPLETE");
  await put(first, content.slice(0, -3));

  // However often the item is completed, the reference id stays the same, and a cell that has it
  // already isn't written again. Hence the single entry below.
  const answers = await Promise.all([complete(task), complete(task)]);
  const again = await complete(task);
  expect(again.data!.reference.reference_id).toBe(answers[0]!.data!.reference.reference_id);
  const now = await cell();
  expect(now).toMatchObject([{ name: "图 0.txt", size: content.length, file_id: item!.upload_item_id }]);
  expect(await contentOf(now[0]!)).toBe(content);
  // Completing closes the upload: neither the last part's address nor the same one rewritten for
  // part 1 takes bytes any more.
  expect((await put(last, "bad")).status).toBe(403);
  expect((await put(last.replace(/\/2\?/, "/1?"), "bad")).status).toBe(403);
});

it("takes parts also by way of the server, and none from anybody else", async () => {
  const task = await announce(null, "hello");
  const [item] = task.items;
  const send = ({ token }: TestPerson) => {
    const body = new FormData();
    body.set("chunk", new Blob(["hello"]));
    const path = ATTACHMENT.UPLOAD_PART(task.task_id, item!.upload_item_id);
    // No content type is given here, as `fetch` sets that of a form itself, with the boundary that
    // the server needs to read it.
    const headers = { Authorization: `Bearer ${token}` };
    return fetch(`${backend.url}/api${path}?part_number=1`, { method: "POST", body, headers });
  };
  expect((await send(bob)).status).toBe(403);
  expect(await (await send(ann)).json()).toMatchObject({ data: { part_number: 1, size: 5 } });
  expect(await contentOf((await complete(task)).data!.reference)).toBe("hello");
});

it("shows a table's files to whoever reads it, by addresses that open no other file", async () => {
  // Uploaded without a record, the file belongs to the table but is in no cell until the update
  // writes its reference there.
  const mine = await upload(null, "mine");
  await client.send(ann, "POST", RECORD.BULK_UPDATE, {
    updates: [{ record_id: record, fields: { [files.id]: [mine] } }],
  });
  const access = { file_id: mine.file_id, table_id: table.id };
  expect((await client.send(bob, "POST", ATTACHMENT.ACCESS_URL, access)).status).toBe(403);
  const invite = { user_ids: [bob.id], permission: "viewer" as const };
  await client.send(ann, "POST", RESOURCE_SHARING.INVITE("kivdata", table.id), invite);

  const [view] = (await client.send(bob, "GET", VIEW.LIST(table.id))).data!.views;
  const page = (await client.send(bob, "POST", VIEW.RECORDS(view!.id), {})).data!;
  const [shown] = (page.records[0] as { fields: Record<string, unknown> }).fields[
    files.id
  ] as AttachmentReference[];
  const resolved = (await client.send(bob, "POST", ATTACHMENT.ACCESS_URL, access)).data!;
  expect([await contentOf(shown!), await contentOf(resolved)]).toEqual(["mine", "mine"]);
  expect(
    (await client.send(bob, "GET", ATTACHMENT.RECORD_ATTACHMENTS(record))).data!.attachments,
  ).toMatchObject([{ file_id: mine.file_id, field_id: files.id, record_id: record }]);

  // This file isn't one of the table's. Its id put into Bob's address is refused, and asking for
  // it by way of the table finds nothing.
  const foreign = await client.upload(ann, "foreign");
  expect(await contentOf({ url: shown!.url!.replace(mine.file_id, foreign) })).toBe(403);
  expect(
    (await client.send(bob, "POST", ATTACHMENT.ACCESS_URL, { ...access, file_id: foreign })).status,
  ).toBe(404);
  // Addresses run out: after three days the one that Bob was shown is refused.
  backend.skip(3 * DAY);
  expect(await contentOf(shown!)).toBe(403);
});

it("uses a file again, and takes one reference out without the other; undo brings it back", async () => {
  const first = await upload(record, "one");
  const place = { table_id: table.id, field_id: files.id, record_id: record };
  // Reusing a file of the same table adds a second reference to the same file id, while one from
  // elsewhere is copied and gets an id of its own. Bob's file isn't even found for Ann.
  const again = (await client.send(ann, "POST", ATTACHMENT.REUSE, { file_id: first.file_id, ...place }))
    .data!;
  expect(again.file_id).toBe(first.file_id);
  const elsewhere = await client.upload(ann, "two");
  const copy = (await client.send(ann, "POST", ATTACHMENT.REUSE, { file_id: elsewhere, ...place })).data!;
  expect(copy.file_id).not.toBe(elsewhere);
  const secret = await client.upload(bob, "secret");
  expect((await client.send(ann, "POST", ATTACHMENT.REUSE, { file_id: secret, ...place })).status).toBe(404);

  // Compares reference ids, since the first two entries share their file id and couldn't be told
  // apart by it. The order counts too, as new files go behind those already there.
  const ids = async () => (await cell()).map(({ reference_id }) => reference_id);
  expect(await ids()).toEqual([first, again, copy].map(({ reference_id }) => reference_id));
  const remove = (person: TestPerson) =>
    client.send(person, "DELETE", ATTACHMENT.REMOVE_REFERENCE(first.reference_id));
  expect((await remove(bob)).status).toBe(403);
  await remove(ann);
  expect(await ids()).toEqual([again.reference_id, copy.reference_id]);
  await client.send(ann, "POST", UNDO_REDO.UNDO(table.id));
  expect(await contentOf((await cell())[0]!)).toBe("one");
});

it("forgets uploads that were given up, at once, or a week after their draft was closed", async () => {
  const task = await announce(null, "a");
  await client.send(ann, "POST", ATTACHMENT.ABORT_UPLOAD(task.task_id, task.items[0]!.upload_item_id));
  expect((await complete(task)).status).toBe(404);
  // One file stays outside any cell, the other is in one. Eight days take both past the week, so
  // only its place in a cell keeps the second.
  const left = await upload(null, "left");
  await upload(record, "kept");
  backend.skip(8 * DAY);
  await backend.crash();
  await backend.renewToken(ann);
  expect((await backend.request("GET", STORAGE.FILE(left.file_id), ann)).status).toBe(404);
  // The cell is read again to get a new address, as one from before the eight days would be
  // refused.
  const [kept] = await cell();
  expect(await contentOf(kept!)).toBe("kept");
});

it("lets a field of texts take files from now on", async () => {
  const text = (await client.createField(ann, table, { name: "Text", field_type: "text" })).data!;
  // The record from the setup has no text, so of two cells only this one is cleared, and the count
  // is 1.
  await client.fill(ann, table, { Text: "words" });
  const { data } = await client.send(ann, "PUT", ATTACHMENT.CONVERT_FIELD(text.id));
  expect(data).toMatchObject({ field: { field_type: "attachment" }, cleared_count: 1 });
});
