import { afterAll, beforeAll, expect, it } from "vitest";
import { DOCUMENT } from "#protocol/api/document.ts";
import {
  FEISHU,
  type FeishuImportTask,
  type FeishuListedNode,
  type FeishuRelationPreview,
  type FeishuState,
} from "#protocol/api/feishu.ts";
import {
  COLLECTION,
  type ResourceCollection,
  CONTEXT_ITEM,
  type ContextItem,
} from "#protocol/api/resource.ts";
import { FIELD, RECORD } from "#protocol/api/table.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";
import { type StandIn, startFeishuStandIn } from "./standIn.ts";

let feishu: StandIn;
let backend: TestBackend;
let ada: TestPerson;
let ben: TestPerson;
let team: Awaited<ReturnType<TestBackend["createTeam"]>>;

beforeAll(async () => {
  feishu = await startFeishuStandIn();
  backend = await startTestBackend(undefined, undefined, {
    feishu: { api: feishu.address, accounts: feishu.address },
  });
  team = await backend.createTeam();
  ada = team.owner;
  ben = await team.add("editor");
  // All tests below work with the app that is entered here.
  await ask("PUT", FEISHU.SET_APP(team.id), { region: "feishu", app_id: "cli_1", app_secret: "hush" });
});
afterAll(async () => {
  feishu.close();
  await backend.close();
});

/**
 * The default for who is read at each call, not when this line runs, so it finds the Ada that
 * beforeAll has set.
 */
const ask = <Data>(method: string, path: string, body?: unknown, who = ada) =>
  backend.request<Data>(method, path, { token: who.token, body });

/**
 * Plays the browser's part in signing in: it takes the return address and the state out of the
 * authorize URL and calls back with a code. It does so twice with the same state, so that a test
 * can see how the repeat is answered.
 */
async function signIn(who = ada) {
  const { data } = await ask<{ authorize_url: string }>("POST", FEISHU.SIGN_IN(team.id), {}, who);
  const { searchParams } = new URL(data!.authorize_url);
  const back = `${searchParams.get("redirect_uri")}?code=c0de&state=${searchParams.get("state")}`;
  return { first: await fetch(back), second: await fetch(back) };
}

/**
 * What a test passes in choice wins over the defaults, which name no folder, no tables and no
 * documents.
 */
const begin = async (choice: object, who = ada) => {
  const place = { organization_id: team.id, space_id: null, collection_id: null };
  const request = { ...place, tables: [], documents: [], include_attachments: true, ...choice };
  return (await ask<{ task_id: string }>("POST", FEISHU.IMPORT, request, who)).data!.task_id;
};

/**
 * Asks every few milliseconds until the task is done or failed. A failed task is returned as well,
 * so callers have to look at the result; one that never ends runs into the time limit of the test.
 */
async function ended(id: string): Promise<FeishuImportTask> {
  for (;;) {
    const { data } = await ask<FeishuImportTask>("GET", FEISHU.TASK(id));
    if (data!.status === "done" || data!.status === "failed") return data!;
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
}

/**
 * Makes the two answers that a table needs. All fields come on one page, while each inner list of
 * records is a page of its own.
 */
const bitable = (table: string, fields: object[], records: object[][]) => ({
  [`/bitable/v1/apps/app/tables/${table}/fields`]: { pages: [{ items: fields }] },
  [`/bitable/v1/apps/app/tables/${table}/records/search`]: { pages: records.map((items) => ({ items })) },
});

it("an admin enters the app, each member signs in for themselves, and an answer of Feishu counts once", async () => {
  // Ben is only an editor, so he may not enter the app.
  expect((await ask("PUT", FEISHU.SET_APP(team.id), {}, ben)).status).toBe(403);
  const { first, second } = await signIn();
  // The second callback carries a state that was already used and is turned down.
  expect([first.status, second.status]).toEqual([200, 400]);
  const states = [ada, ben].map((who) => ask<FeishuState>("GET", FEISHU.STATE(team.id), undefined, who));
  // Ada's sign-in doesn't count for Ben, though both are in the same team.
  expect((await Promise.all(states)).map(({ data }) => data!.is_signed_in)).toEqual([true, false]);
  expect((await ask("GET", FEISHU.WIKI_SPACES(team.id), undefined, ben)).code).toBe("FEISHU_SIGNED_OUT");
});

it("lists folders and wikis, over empty pages, when Feishu wants a pause and when its token has run out", async () => {
  const shortcut = { token: "s", name: "Plan", type: "shortcut" };
  feishu.answers["/drive/v1/files"] = {
    pages: [
      { files: [{ token: "f", name: "Files", type: "folder" }] },
      { files: [] },
      { files: [{ ...shortcut, shortcut_info: { target_type: "docx", target_token: "doc" } }] },
    ],
  };
  // two at once: the token for renewal counts once
  feishu.tokens.delete([...feishu.tokens][0]!);
  const answers = await Promise.all(
    [1, 2].map(() => ask<{ items: FeishuListedNode[] }>("GET", FEISHU.DRIVE_FOLDER(team.id, "root"))),
  );
  // The empty page in the middle must not end the listing. The shortcut comes back as what it
  // leads to, with the token "doc" instead of "s", and the folder can be opened but not chosen.
  for (const { data } of answers)
    expect(data!.items).toMatchObject([
      { name: "Files", folder_token: "f", selectable: false, expandable: true },
      { name: "Plan", token: "doc", import_kind: "docx", selectable: true, expandable: false },
    ]);
  feishu.answers["/wiki/v2/spaces"] = "too fast";
  const slow = ask("GET", FEISHU.WIKI_SPACES(team.id));
  expect((await slow).code).toBe("FEISHU_GONE");
  // Two requests are expected: the first, and one more after the pause.
  expect(feishu.asked.filter((path) => path.endsWith("/wiki/v2/spaces"))).toHaveLength(2);
});

it("brings tables with their links and files, and documents that show them", async () => {
  const picture = new Uint8Array([137, 80, 78, 71]);
  // Owner and Tasks name each other as their other side, so they are two views of a single
  // relation.
  const owner = { field_name: "Owner", type: 21, property: { table_id: "people", back_field_name: "Tasks" } };
  const back = { field_name: "Tasks", type: 21, property: { table_id: "tasks", back_field_name: "Owner" } };
  const text = (words: string) => [{ type: "text", text: words }];
  Object.assign(
    feishu.answers,
    bitable(
      "tasks",
      [
        { field_name: "Task", type: 1, is_primary: true },
        owner,
        { field_name: "Phone", type: 13 },
        { field_name: "State", type: 3, property: { options: [{ name: "Open" }] } },
        { field_name: "Files", type: 17 },
        { field_name: "Days", type: 20 },
      ],
      [
        [
          {
            record_id: "t1",
            fields: {
              Task: text("Write"),
              Owner: { link_record_ids: ["p1"] },
              Phone: "ask Eve",
              State: "Open",
              Files: [{ file_token: "pic", name: "a.png", type: "image/png" }],
              Days: { type: 2, value: [3] },
            },
          },
        ],
        [{ record_id: "t2", fields: { Task: text("Read"), State: "Done", Phone: "+86 138 0000 0000" } }],
      ],
    ),
    bitable(
      "people",
      [{ field_name: "Name", type: 1, is_primary: true }, back],
      [[{ record_id: "p1", fields: { Name: text("Ada"), Tasks: { link_record_ids: ["t1"] } } }]],
    ),
    {
      "/drive/v1/medias/pic/download": picture,
      "/docx/v1/documents/doc/blocks": {
        pages: [
          {
            items: [
              {
                block_id: "1",
                block_type: 1,
                children: ["2", "3", "4"],
                page: { elements: [{ text_run: { content: "Plan" } }] },
              },
              { block_id: "2", block_type: 2, text: { elements: [{ text_run: { content: "Hello" } }] } },
              { block_id: "3", block_type: 18, bitable: { token: "app_tasks" } },
            ],
          },
          { items: [{ block_id: "4", block_type: 27, image: { token: "pic" } }] },
        ],
      },
    },
  );
  const tables = ["tasks", "people"].map((table_id) => ({ app_token: "app", table_id, name: table_id }));
  // Only "tasks" is scanned, so the relation has to be reported as leading to a table that wasn't
  // chosen.
  const scan = { organization_id: team.id, tables: tables.slice(0, 1) };
  const { data: preview } = await ask<FeishuRelationPreview>("POST", FEISHU.SCAN_RELATIONS, scan);
  expect(preview!.relations).toMatchObject([
    { field_name: "Owner", target_table_id: "people", is_chosen: false },
  ]);

  const documents = [{ doc_token: "doc" }, { doc_token: "gone", name: "Old" }];
  const { result } = await ended(await begin({ tables, documents }));
  expect(result).toMatchObject({
    phase: "done",
    created_tables: [{ table_id: "tasks" }, { table_id: "people" }],
    failed_tables: [],
    failed_documents: [{ doc_token: "gone", error: "This was deleted in Feishu.", code: "FEISHU_GONE" }],
    missing_files: 0,
  });
  // Relies on created tables being listed in the order in which they were asked for.
  const [tasks, people] = result!.created_tables;
  const fieldsOf = async (id: string) =>
    (await ask<{ fields: TableField[] }>("GET", FIELD.LIST(id))).data!.fields;
  // Phone becomes text because "ask Eve" stands in one of its cells, and Days becomes a number
  // because its formula holds one.
  const fields = await fieldsOf(tasks!.id);
  // what isn't a number to call stays as it was written
  expect(fields.map(({ name, field_type }) => `${name} ${field_type}`)).toEqual([
    "Task text",
    "Owner link",
    "Phone text",
    "State select",
    "Files attachment",
    "Days number",
  ]);
  // The relation must not add a second field here: Tasks stands once, as the other side of Owner.
  expect((await fieldsOf(people!.id)).map(({ name }) => name)).toEqual(["Name", "Tasks"]);
  const { data } = await ask<{ records: { fields: Record<string, unknown> }[] }>(
    "GET",
    RECORD.LIST(tasks!.id),
  );
  // Records hold their values by field id, so they are put under the names to be compared.
  const cells = data!.records.map((record) =>
    Object.fromEntries(fields.map(({ id, name }) => [name, record.fields[id]])),
  );
  // The link shows Ada although "people" comes after "tasks" in the request. "Done" survives
  // although the field declares only "Open", and the second record shows that the next page was
  // read.
  expect(cells).toMatchObject([
    { Task: "Write", Owner: [{ title: "Ada" }], Phone: "ask Eve", Files: [{ name: "a.png" }], Days: 3 },
    { Task: "Read", State: "Done" },
  ]);

  const { data: written } = await ask<{ content: { description_json: object } }>(
    "GET",
    DOCUMENT.DETAIL(result!.created_documents[0]!.id),
  );
  // The blocks came on two pages. The token "app_tasks" has to lead to the table made from
  // "tasks", and the picture to a stored file.
  expect(written!.content.description_json).toMatchObject({
    content: [
      { type: "paragraph", content: [{ text: "Hello" }] },
      { type: "kivdataBlock", attrs: { tableId: tasks!.id } },
      { type: "paragraph", content: [{ type: "image", attrs: { fileId: expect.any(String) } }] },
    ],
  });
});

it("leaves nothing of a table that is skipped, and never begins with one that was cancelled", async () => {
  let go = () => {};
  // Settles once the records of "slow" are asked for, which proves that this table is under way
  // while "people" still waits.
  const isAsked = new Promise<void>((resolve) => {
    Object.assign(feishu.answers, bitable("slow", [{ field_name: "Name", type: 1, is_primary: true }], []), {
      "/bitable/v1/apps/app/tables/slow/records/search": () => {
        resolve();
        // The answer is held back until the test calls go, so the import stands still in between.
        return new Promise((answer) => (go = () => answer({ items: [] })));
      },
    });
  });
  const [slow, people] = ["slow", "people"].map((table_id) => ({ app_token: "app", table_id }));
  const id = await begin({ tables: [slow, people] });
  await isAsked;
  // A table that has begun can't be cancelled any more, only skipped.
  expect((await ask("POST", FEISHU.CANCEL(id), slow)).status).toBe(404);
  // Ben gets a 404 as well, since the task is Ada's.
  expect((await ask("POST", FEISHU.SKIP_TABLE(id), slow, ben)).status).toBe(404);
  expect((await ask("POST", FEISHU.CANCEL(id), people)).status).toBe(200);
  expect((await ask("POST", FEISHU.SKIP_TABLE(id), slow)).status).toBe(200);
  // Released only after the skip, so the records arrive for a table that is no longer wanted and
  // must not be created.
  go();
  expect((await ended(id)).result).toMatchObject({
    created_tables: [],
    skipped_tables: [slow],
    cancelled_tables: [people],
  });
});

it("what was asked for into a folder that has gone meanwhile lies at the top, and the person hears of it", async () => {
  // A page with a title and no children is enough, since only the place of the document matters
  // here.
  const page = { block_id: "1", block_type: 1, page: { elements: [{ text_run: { content: "Late" } }] } };
  feishu.answers["/docx/v1/documents/late/blocks"] = { pages: [{ items: [page] }] };
  const [kept, gone] = await Promise.all(
    ["Kept", "Gone"].map(async (name) => {
      const body = { organization_id: team.id, name };
      return (await ask<ResourceCollection>("POST", COLLECTION.CREATE, body)).data!.id;
    }),
  );
  // Deleted before the import starts, while its id is still sent along below.
  await ask("DELETE", COLLECTION.DELETE(gone!));
  const ends = [];
  for (const collection_id of [kept, gone]) {
    const { result } = await ended(await begin({ collection_id, documents: [{ doc_token: "late" }] }));
    const [made] = result!.created_documents;
    // The empty change alters nothing; it serves to read from the answer in which folder the item
    // lies.
    const { data } = await ask<ContextItem>("PATCH", CONTEXT_ITEM.DETAIL(made!.id), {});
    ends.push([data!.collection_id, result!.is_misplaced]);
  }
  // In the folder that still exists nothing is reported. For the deleted one the item has no
  // folder, and is_misplaced says so.
  expect(ends).toEqual([
    [kept, false],
    [null, true],
  ]);
});
