/*
 * Runs a backend for each test and talks to it over HTTP, as colleagues through `client.send` and
 * as form visitors through `ask`, which sends no token unless a person is given. `beforeEach`
 * builds a table and a form view on it, and the helpers `share`, `configure`, `submit` and
 * `records` read that shared state, so they work only inside a test. A usual test shares the view
 * as ann, uses the returned `share_id` as a stranger, and then checks the answer or reads the
 * records back as ann. Time is moved by `backend.skip`, not waited for.
 */
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import {
  FORM,
  FORM_PASSWORD_HEADER,
  FORM_SHARE,
  type FormFileRecord,
  type FormShareRecord,
  type FormSubmitAnswer,
  type PasswordCheck,
  type SharedForm,
} from "#protocol/api/form.ts";
import { withQuery } from "#protocol/api/path.ts";
import { type LinkableRecords, RECORD, TABLE, VIEW } from "#protocol/api/table.ts";
import type { FormConfig } from "#protocol/tables/form.ts";
import type { AttachmentReference, TableField, TableInfo, TableView } from "#protocol/tables/model.ts";
import { createBackend } from "../../server.ts";
import { DAY, MINUTE } from "../../core/time.ts";
import type { TestBackend, TestPerson } from "../../testing.ts";
import { startWithTable, type TableClient } from "../testing.ts";

let backend: TestBackend;
let client: TableClient;
let ann: TestPerson;
let bob: TestPerson;
let table: TableInfo;
let view: TableView;
let title: TableField;
let fields: Record<"phone" | "files" | "secret" | "person" | "link", TableField>;

beforeEach(async () => {
  ({ backend, client, ann, bob, table } = await startWithTable());
  // The link field points to this table. Its two records have different titles, so that a search
  // can find one and leave out the other.
  const projects = await client.createTable(ann, { name: "项目" });
  await client.fill(ann, projects, { 名称: "海" }, { 名称: "山" });
  [title] = (await client.fieldsOf(ann, table)) as [TableField];
  const add = async (field: Parameters<TableClient["createField"]>[2]) =>
    (await client.createField(ann, table, field)).data!;
  // The fields are made one after another, since the tests expect them in this order on a form.
  // `secret` is for managers alone, and no form asks for it, even when the view names it.
  fields = {
    phone: await add({ name: "电话", field_type: "phone" }),
    files: await add({ name: "附件", field_type: "attachment" }),
    secret: await add({ name: "评价", field_type: "text", visibility_roles: ["manager"] }),
    person: await add({ name: "负责人", field_type: "user" }),
    link: await add({
      name: "项目",
      field_type: "link",
      options: { foreignTableId: projects.id, isOneWay: true },
    }),
  };
  // `person` and `link` are left out and `secret` is named in vain, so this form asks for the
  // title, phone and files until a test changes it.
  view = (
    await client.send(ann, "POST", VIEW.CREATE, {
      table_id: table.id,
      name: "报名",
      view_type: "form",
      visible_fields: [title, fields.phone, fields.files, fields.secret].map(({ id }) => id),
    })
  ).data!;
});
afterEach(() => backend.close());

/**
 * Without a password the request has no such key at all: for the server an absent password means
 * "leave it as it is", which on a first share is none.
 */
const share = async (password?: string): Promise<FormShareRecord> => {
  const request = password === undefined ? {} : { password };
  return (await client.send(ann, "POST", FORM_SHARE.CREATE(view.id), request)).data!.share;
};
/**
 * The config is sent whole and replaces the earlier one: `configure({})` takes back
 * `login_required`. Without `visible` the choice of fields stays as it was.
 */
const configure = (config: FormConfig, visible?: TableField[]) =>
  client.send(ann, "PATCH", VIEW.UPDATE(view.id), {
    config: { ...config },
    ...(visible && { visible_fields: visible.map(({ id }) => id) }),
  });

/** Asks as a browser without Norvane does, or one of somebody who is signed in. */
async function ask<Data>(
  method: string,
  path: string,
  { body, password, person }: { body?: object; password?: string; person?: TestPerson } = {},
): Promise<ApiEnvelope<Data> & { status: number }> {
  // A `FormData` body goes out without a Content-Type of ours, because `fetch` has to write the
  // one that names the multipart boundary.
  const isForm = body instanceof FormData;
  const response = await fetch(`${backend.url}/api${path}`, {
    method,
    headers: {
      "Accept-Language": "zh-CN",
      ...(!isForm && { "Content-Type": "application/json" }),
      ...(password !== undefined && { [FORM_PASSWORD_HEADER]: encodeURIComponent(password) }),
      ...(person && { Authorization: `Bearer ${person.token}` }),
    },
    ...(body && { body: isForm ? body : JSON.stringify(body) }),
  });
  // Refusals aren't thrown. The HTTP status stands beside the envelope, so a test can compare
  // `status`, `code` or `data` as it needs.
  return { status: response.status, ...((await response.json()) as ApiEnvelope<Data>) };
}
/**
 * `cells` go by field id, as the form's page sends them, while `client.fill` takes field names.
 */
const submit = (
  id: string,
  cells: Record<string, unknown>,
  more: { password?: string; person?: TestPerson } = {},
) => ask<FormSubmitAnswer>("POST", FORM.SUBMIT(id), { body: { fields: cells }, ...more });
const records = async () => (await client.send(ann, "GET", RECORD.LIST(table.id))).data!.records;

it("always asks for the title, and for colleagues or the record above only where somebody wants that", async () => {
  // A sub-record is made first because that gives the table its parent field, whose id the answer
  // carries.
  const [first] = await client.fill(ann, table, { 名称: "王芳" });
  const body = { table_id: table.id, parent_record_id: first!.id };
  const { parent_field_id } = (await client.send(ann, "POST", RECORD.CREATE_SUB_RECORD, body)).data!;
  const { share_id } = await share();
  const asked = async (...visible_fields: string[]) => {
    await client.send(ann, "PATCH", VIEW.UPDATE(view.id), { visible_fields });
    return (await ask<SharedForm>("GET", FORM.DETAIL(share_id))).data!.form_meta!.fields.map(({ id }) => id);
  };
  const { phone, files, person, link } = fields;
  // With no fields chosen the form falls back on its own choice, which leaves out the person, the
  // parent and the managers' field.
  expect(await asked()).toEqual([title, phone, files, link].map(({ id }) => id));
  // The title comes first although the view doesn't name it.
  expect(await asked(person.id)).toEqual([title.id, person.id]);
  expect(await asked(phone.id, parent_field_id)).toEqual([title.id, phone.id, parent_field_id]);
});

it("goes on asking strangers for what it asked when it was shared, whatever the table gets later", async () => {
  // Only an empty choice makes sharing write down the fields of that moment. With the fields from
  // `beforeEach` the new field would stay away anyway, and the test would prove nothing.
  await client.send(ann, "PATCH", VIEW.UPDATE(view.id), { visible_fields: [] });
  const { share_id } = await share();
  const asked = async () =>
    (await ask<SharedForm>("GET", FORM.DETAIL(share_id))).data!.form_meta!.fields.map(({ id }) => id);
  const before = await asked();
  // Makes sure that the list has something in it, as two empty lists would be equal too.
  expect(before).toContain(fields.phone.id);
  await client.createField(ann, table, { name: "内部备注", field_type: "text" });
  expect(await asked()).toEqual(before);
});

it("takes what strangers fill in on the form, and tells them nothing else of the table", async () => {
  const cover_file_id = await client.upload(ann, "cover");
  await configure({ success_message: "谢谢", redirect_url: "javascript:alert(1)", cover_file_id });
  const { share_id } = await share();
  const form = (await ask<SharedForm>("GET", FORM.DETAIL(share_id))).data!.form_meta!;
  expect(form.fields.map(({ id }) => id)).toEqual([title.id, fields.phone.id, fields.files.id]);
  // Strangers get the fields' ids, since they must answer by them, but not the table's.
  expect(JSON.stringify(form)).not.toContain(table.id);
  // Fetched without a token, as the browser of a stranger loads the cover.
  expect(await (await fetch(form.cover_url!)).text()).toBe("cover");

  const cells = { [title.id]: "王芳", [fields.phone.id]: "13812345678" };
  // nobody reads "submitted" for words that nobody gets
  const more = { [fields.secret.id]: "好", [fields.person.id]: null };
  // Only filled values count as written on a field that is gone: the null for `person` is blank
  // and passes, while "好" for `secret` is refused and named.
  expect(await submit(share_id, { ...cells, ...more })).toMatchObject({
    code: "FORM_CHANGED",
    data: { field_id: fields.secret.id },
  });
  const done = await submit(share_id, { ...cells, [fields.person.id]: null });
  // The script address chosen above comes out empty, so the page gets nowhere to go.
  expect(done.data).toEqual({ message: "谢谢", redirect_url: "" });
  // The null for `person` isn't stored, as only fields on the form reach the record. The empty
  // creator stands for somebody who isn't signed in.
  expect((await records()).map((record) => [record.fields, record.created_by_id])).toEqual([[cells, ""]]);

  // A lone space is trimmed before the check, so it counts as blank for the required title.
  expect(await submit(share_id, { ...cells, [title.id]: " " })).toMatchObject({
    code: "FORM_FIELD_REQUIRED",
  });
  // The reason is in Chinese because `ask` sends `Accept-Language: zh-CN`, and it begins with the
  // field's name.
  expect(await submit(share_id, { ...cells, [fields.phone.id]: "abc" })).toMatchObject({
    status: 400,
    message: "电话: 不是有效的电话号码",
    data: { field_id: fields.phone.id },
  });
  // Still the one record from before: none of the refused answers left anything behind.
  expect(await records()).toHaveLength(1);
});

it("opens by its password, also a Chinese one, and not by guessing", async () => {
  const { share_id } = await share("芝麻开门");
  const closed = (await ask<SharedForm>("GET", FORM.DETAIL(share_id))).data!;
  // Compared whole, so that a `form_meta` slipping out before the password would fail here.
  expect(closed).toEqual({ title: "报名", needs_password: true, needs_login: false });
  const cells = { [title.id]: "一" };
  expect((await submit(share_id, cells)).code).toBe("FORM_PASSWORD_REQUIRED");
  expect((await submit(share_id, cells, { password: "芝麻开门" })).status).toBe(200);
  const verify = (password: string) =>
    ask<PasswordCheck>("POST", FORM.VERIFY(share_id), { body: { password } });
  expect((await verify("芝麻开门")).data).toMatchObject({ ok: true, form_meta: { title: "报名" } });
  // Sent one by one, so that all ten wrong guesses are counted before the next one is expected to
  // get 429.
  for (let time = 0; time < 10; time++) await verify(`guess ${time}`);
  expect((await verify("guess")).status).toBe(429);
  // whoever knows it isn't kept out by others' guesses
  expect((await submit(share_id, cells, { password: "芝麻开门" })).status).toBe(200);
});

it("ends with its address, its view, and an archived table; only who may share the table gives one", async () => {
  const { share_id } = await share();
  const isThere = async (id: string) => (await ask("GET", FORM.DETAIL(id))).status === 200;
  await client.send(ann, "POST", TABLE.ARCHIVE(table.id));
  expect(await isThere(share_id)).toBe(false);
  await client.send(ann, "POST", TABLE.RESTORE(table.id));
  const next = (await client.send(ann, "POST", FORM_SHARE.REFRESH(view.id))).data!.share;
  // The old address is dead although the table is active again, because refreshing put a new one
  // in its place.
  expect([await isThere(share_id), await isThere(next.share_id)]).toEqual([false, true]);
  expect((await client.send(bob, "POST", FORM_SHARE.CREATE(view.id), {})).status).toBe(403);
  // The share's row goes with its view by the foreign key's cascade, and the address with it.
  await client.send(ann, "DELETE", VIEW.DELETE(view.id));
  expect(await isThere(next.share_id)).toBe(false);
});

it("takes files by its address alone, and forgets those that nobody has submitted", async () => {
  const { share_id } = await share();
  async function upload(name: string) {
    const body = new FormData();
    // The part has to be called "file", the name under which the route looks for it.
    body.set("file", new File(["内容"], name, { type: "text/plain" }));
    return (await ask<FormFileRecord>("POST", FORM.FILES(share_id), { body })).data!;
  }
  const [kept, left] = [await upload("简历.txt"), await upload("b.txt")];
  const send = (file: object) => submit(share_id, { [title.id]: "一", [fields.files.id]: [file] });
  const foreign = await client.upload(ann, "secret");
  // Ann's upload wasn't made through this form's address, so a stranger who knows its id can't get
  // it into a record.
  expect((await send({ file_id: foreign, name: "x" })).code).toBe("FORM_CELL_REFUSED");
  expect((await send(kept)).status).toBe(200);
  const [file] = (await records())[0]!.fields[fields.files.id] as AttachmentReference[];
  expect([file!.name, await (await fetch(file!.url!)).text()]).toEqual(["简历.txt", "内容"]);
  // it is the table's now
  expect((await send(kept)).code).toBe("FORM_CELL_REFUSED");

  // Two days are more than the one day that unclaimed files are kept. Cleaning also runs when the
  // routes are set up, so coming back after the crash does it without waiting for the hourly turn.
  backend.skip(2 * DAY);
  await backend.crash();
  expect((await send(left)).code).toBe("FORM_CELL_REFUSED");
});

it("names people and linked records only where the form asks for them", async () => {
  const { share_id } = await share();
  const people = async () =>
    (await ask<{ collaborators: { id: string }[] }>("GET", FORM.COLLABORATORS(share_id))).data!.collaborators;
  const titles = (search = "") =>
    ask<LinkableRecords>("GET", withQuery(FORM.LINK_RECORDS(share_id, fields.link.id), { search }));
  // Without a person field the list is empty, but without the link field on the form its records
  // are not found at all.
  expect([await people(), (await titles()).status]).toEqual([[], 404]);

  await configure({}, [title, fields.person, fields.link]);
  // Both sides are sorted, as the order of people isn't part of what is tested.
  expect((await people()).map(({ id }) => id).sort()).toEqual([ann.id, bob.id].sort());
  const found = (await titles("海")).data!.records;
  expect(found.map((record) => record.title)).toEqual(["海"]);
  // Has an account but doesn't belong to the table's organization, which is what a person cell is
  // checked for.
  const stranger = await backend.signUp();
  const cells = { [title.id]: "一", [fields.link.id]: [found[0]!.id] };
  expect((await submit(share_id, { ...cells, [fields.person.id]: stranger.id })).code).toBe(
    "FORM_CELL_REFUSED",
  );
  await submit(share_id, { ...cells, [fields.person.id]: bob.id });
  expect((await records())[0]!.fields).toMatchObject({
    [fields.person.id]: bob.id,
    [fields.link.id]: [{ title: "海" }],
  });
});

it("can ask people to sign in, and take one answer from each; too many at once wait", async () => {
  await configure({ login_required: true, allow_multiple: false });
  const { share_id } = await share();
  const cells = { [title.id]: "一" };
  expect((await submit(share_id, cells)).status).toBe(401);
  // Asking for the form doesn't fail where submitting does: the page needs the answer to know that
  // it must offer signing in.
  expect((await ask<SharedForm>("GET", FORM.DETAIL(share_id))).data).toMatchObject({ needs_login: true });
  expect((await submit(share_id, cells, { person: bob })).status).toBe(200);
  expect((await submit(share_id, cells, { person: bob })).code).toBe("FORM_SUBMITTED_ALREADY");
  const [record] = await records();
  expect(record!.created_by_id).toBe(bob.id);
  // An earlier answer counts only while its record is there, so deleting the record lets bob
  // answer again.
  await client.send(ann, "DELETE", RECORD.DELETE(record!.id));
  expect((await submit(share_id, cells, { person: bob })).status).toBe(200);

  await configure({});
  // Bob's three tries since signing in have been counted too, even the one refused as a repeat.
  // With these 30 that makes 33 in a minute, where 30 are allowed.
  const codes = await Promise.all(Array.from({ length: 30 }, () => submit(share_id, cells)));
  expect(codes.filter(({ status }) => status === 429).length).toBeGreaterThan(0);
  backend.skip(MINUTE);
  expect((await submit(share_id, cells)).status).toBe(200);
});

it("is filled in within Norvane by those who may edit the table", async () => {
  const send = (person: TestPerson) =>
    client.send(person, "POST", FORM.SUBMIT_VIEW(table.id, view.id), { fields: { [title.id]: "一" } });
  // This way needs no address but the right to edit, which bob lacks here and ann has.
  expect([(await send(bob)).status, (await send(ann)).status]).toEqual([403, 200]);
  expect((await records())[0]!.created_by_id).toBe(ann.id);
});

it("gives any browser the built page of a form, and the files that it loads", async () => {
  const dist = mkdtempSync(join(tmpdir(), "norvane-pages-"));
  mkdirSync(join(dist, "assets"));
  writeFileSync(join(dist, "form.html"), "<script>let look</script><div id=root></div>");
  // Ten characters 200 times make 2,000 bytes, which are expected gzipped below, while the short
  // page comes as it is.
  writeFileSync(join(dist, "assets", "form.js"), "export {};".repeat(200));
  // Lies beside `assets` and not in it, to be asked for by a path that climbs out.
  writeFileSync(join(dist, "secret.txt"), "");
  const { url } = await share();
  // Only the path is kept, because the full address leads to the first backend and the pages are
  // served by the second.
  const address = new URL(url).pathname;
  const dataDir = join(dist, "data");
  // The second backend works on a copy of the data, so it knows the shared address while the first
  // goes on with its own files.
  cpSync(backend.dataDir, dataDir, { recursive: true });
  const served = await createBackend({ dataDir, port: 0, pagesDir: dist });
  const get = async (path: string) => {
    const response = await fetch(served.url + path);
    const type = response.headers.get("Content-Type")?.split(";")[0];
    return [response.status, type, response.headers.get("Content-Encoding")];
  };
  expect(await get(address)).toEqual([200, "text/html", null]);
  expect(await get("/assets/form.js")).toEqual([200, "text/javascript", "gzip"]);
  expect(await get(`${address}x`)).toEqual([404, "text/html", null]);
  // The slash is percent-encoded because `fetch` would resolve a plain `../` itself, and the
  // server would never see it.
  expect((await get("/assets/..%2fsecret.txt"))[0]).toBe(404);
  // Closed before the folder is removed, as its data lies in there.
  await served.close();
  rmSync(dist, { recursive: true });
});
