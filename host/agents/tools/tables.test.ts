/*
 * Drives whole runs of an agent against a started engine, with a script in the place of the model.
 * Each time the script is asked, it keeps the last text it was given and answers with the next
 * tool call, or with closing words once none is left. So the first kept text is the opening
 * request, and each later one is the result of the call before it. The tests compare these texts
 * and, where it matters, what the person was asked to approve and what the engine has stored. Each
 * test puts its engine into the shared `test`, which is closed afterwards.
 */
import { afterEach, expect, it } from "vitest";
import { FIELD, RECORD, TABLE, VIEW } from "#protocol/api/table.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { type Script, textOf } from "../../../tests/models/scriptedServer.ts";
import type { TestEngine } from "../../../tests/startEngine.ts";
import { startWork } from "../../../tests/startWork.ts";

let test: TestEngine;
afterEach(() => test.close());

it("an agent makes tables, links, reads and changes their records, and leaves them as tabs", async () => {
  const words: string[] = [];
  const known = new Map<string, string>();
  // The steps are built anew at each turn, because their ids and the token are known only from
  // earlier answers. A step that needs the id of "Customers" therefore has to come after the one
  // that makes that table.
  const script: Script = ({ messages }) => {
    const last = textOf(messages.at(-1)!.content);
    words.push(last);
    for (const [, name, id] of last.matchAll(/"(\w+)" \(table_id ([\w-]+)/g)) known.set(name!, id!);
    // Most answers hold no record id, so the last one found stays known: the record made by the
    // first `create_record` serves the later updates and the deletion.
    const [, record] = /"Orders": ([\w-]+)\./.exec(last) ?? [];
    if (record) known.set("record", record);
    // The token is taken from the latest answer alone, so the call that confirms must directly
    // follow the one that tells the token.
    const [, token] = /"confirm_token":"([^"]+)"/.exec(last) ?? [];
    const [customers, orders] = [known.get("Customers"), known.get("Orders")];
    const title = { name: "Name", type: "text" };
    const filters = [{ field: "Sum", operator: "greater_than", value: 1 }];
    const steps: [string, Record<string, unknown>][] = [
      [
        "create_table",
        {
          name: "Customers",
          fields: [title, { name: "Met", type: "date" }],
          records: [{ Name: "Wang", Met: "2027-03-05 10:00" }, { Name: "Li" }],
        },
      ],
      [
        "create_table",
        {
          name: "Orders",
          fields: [
            { name: "No", type: "number" },
            { name: "Sum", type: "number" },
          ],
        },
      ],
      ["add_fields", { table_id: orders, fields: [{ name: "Customer", type: "link", link_to: customers }] }],
      ["create_record", { table_id: orders, data: { No: 1, Sum: 5, Customer: "Wang" } }],
      ["create_record", { table_id: orders, data: { No: 2, Customer: "Nobody" } }],
      [
        "batch_update_records",
        { table_id: orders, records: [{ record_id: known.get("record"), data: { Nam: 1 } }] },
      ],
      ["update_record", { table_id: customers, record_id: known.get("record"), data: { Name: "x" } }],
      // of yesterday: nobody is asked about it
      ["update_by_filter", { table_id: orders, filters, data: { Sum: 7 }, confirm_token: "1.old" }],
      ["update_by_filter", { table_id: orders, filters, data: { Sum: 7 } }],
      ["update_by_filter", { table_id: orders, filters, data: { Sum: 7 }, confirm_token: token }],
      ["list_tables", { query: "orders" }],
      [
        "sql_query",
        { sql: "SELECT o.Sum, c.Name FROM Orders o JOIN Customers c ON instr(o.Customer, c.id) > 0" },
      ],
      ["delete_record", { table_id: orders, record_id: known.get("record") }],
    ];
    // The opening request is the first of `words`, so one text leads to step 0, and the answer to
    // step 0 leads to step 1. Past the last step there is no call, and the run ends with "Done.".
    const [call, input] = steps[words.length - 1] ?? [];
    return call ? [{ call, input: input! }] : [{ text: "Done." }];
  };
  const { test: engine, page, workingDir, approve } = await startWork(script);
  test = engine;
  await page.ask.startRun(test.request("Orders, please", { workingDir, spaceId: test.workspace.id }));
  const asked: string[] = [];
  // Thirteen calls lead to only six questions. Reading asks nobody, and neither does a write whose
  // trial fails in `check`.
  for (let count = 1; count <= 6; count++) asked.push(...(await approve(count)));
  expect(asked).toEqual([
    "create_table",
    "create_table",
    "add_fields",
    "create_record",
    // neither about a record that links to nobody, nor about one of another table
    "update_by_filter",
    "delete_record",
  ]);
  await page.ended();

  // Without the opening request, these are the answers to the steps, one for each and in the same
  // order.
  expect(words.slice(1)).toEqual([
    expect.stringContaining("[Customers](norvane://resource/kivdata/"),
    expect.stringContaining('"Orders"'),
    'Added Customer to "Orders".',
    expect.stringMatching(/^Created 1 record/),
    expect.stringContaining("there is no “Nobody”"),
    // of the values, not of what they were wrapped in
    expect.stringContaining(': "Nam"'),
    expect.stringContaining("There is no such"),
    expect.stringContaining("1 records match now"),
    expect.stringContaining('"matched_total":1'),
    expect.stringContaining('"updated_count":1'),
    expect.stringMatching(/1 records\)\n {2}No: number\n {2}Sum: number\n {2}Customer: link to "Customers"/),
    '["Sum","Name"]\n[7,"Wang"]',
    expect.stringMatching(/^Deleted 1 record/),
  ]);
  const { fields } = await test.requests.call(test.person.id, FIELD.LIST(known.get("Customers")!), {
    method: "GET",
  });
  // The agent gave "Met" as a plain date. Its first record holds "10:00", from which `suitedTo`
  // concludes that the field needs a time of day.
  expect(fields[1]!.options.formatting).toMatchObject({ time: "HH:mm" });
  // The last stored message is the agent's own. After its first block come the references to both
  // tables, one for each table although "Orders" was changed several times.
  const blocks = (await test.storedMessages()).at(-1)!.content_blocks_json!;
  const payload = (name: string) => ({ resource_type: "kivdata", resource_id: known.get(name) });
  expect(blocks.slice(1)).toMatchObject([
    { kind: "resource_ref", summary: "Orders", payload: payload("Orders") },
    { kind: "resource_ref", summary: "Customers", payload: payload("Customers") },
  ]);
});

it("an agent asks about the records that the person has pointed to", async () => {
  const answers: string[] = [];
  const {
    test: engine,
    page,
    workingDir,
  } = await startWork(({ messages }) => {
    const last = textOf(messages.at(-1)!.content);
    answers.push(last);
    return answers.length === 1
      ? [{ call: "sql_query", input: { sql: "SELECT Amount FROM selection" } }]
      : [{ text: "Done." }];
  });
  test = engine;
  const { id: userId } = test.person;
  const ask = { organization_id: test.organizationId };
  const table = await test.requests.call(userId, TABLE.CREATE, {
    method: "POST",
    body: { ...ask, name: "Orders" },
  });
  const { id: table_id } = table;
  const fields = [{ name: "Amount", field_type: "number" }];
  await test.requests.call(userId, FIELD.BULK_CREATE(table_id), { method: "POST", body: { fields } });
  // Each record's Amount is its place in the list, from 0 to 29, so the rows of the answer tell
  // which records were picked.
  const records = Array.from({ length: 30 }, (_, Amount) => ({ Amount }));
  const made = await test.requests.call(userId, RECORD.BULK_CREATE, {
    method: "POST",
    body: { table_id, records, fieldKeyType: "name" },
  });
  // Places 5 up to and including 26 make 22 records. That is why the answer has to begin with [5]
  // and end with [26].
  const record_ids = made.records.slice(5, 27).map((record) => record.id);
  const blocks = [{ type: "table_selection", table_id, record_ids }];
  const pointing = { workingDir, contextBlocks: blocks, userMessageBlocks: blocks };
  await page.ask.startRun(test.request("How much?", pointing));
  await page.ended();
  expect(answers[0]).toContain('record_ids: 22 records, which sql_query reads as the table "selection"');
  expect(answers[1]).toMatch(/^\["Amount"\]\n\[5\]\n[^]*\[26\]$/);
});

it("an agent asks about the records that the person sees in a view", async () => {
  const answers: string[] = [];
  const { test: engine, page } = await startWork(({ messages }) => {
    const last = textOf(messages.at(-1)!.content);
    answers.push(last);
    return answers.length === 1
      ? [{ call: "sql_query", input: { sql: "SELECT count(*) AS orders FROM current_view" } }]
      : [{ text: "Done." }];
  });
  test = engine;
  const { requests, organizationId: organization_id } = test;
  const { id: userId } = test.person;
  const method = "POST";
  const { id: table_id } = await requests.call(userId, TABLE.CREATE, {
    method,
    body: { organization_id, name: "Orders" },
  });
  const [title] = (await requests.call(userId, FIELD.LIST(table_id), { method: "GET" })).fields;
  // These values are keyed by the title field's id, as the request below names no other kind of
  // key. The test before this one uses names and has to say so with `fieldKeyType`.
  const records = ["Boat", "Boat", "Sail"].map((name) => ({ [title!.id]: name }));
  await requests.call(userId, RECORD.BULK_CREATE, { method, body: { table_id, records } });
  const view = await requests.call(userId, VIEW.CREATE, {
    method,
    body: { table_id, name: "Boats", view_type: "grid" },
  });
  // The stored view is made without filters, and this one is told only as part of what the person
  // sees. Counting 2 of the 3 records thus proves that the query follows the screen and not just
  // the view.
  const filters = [{ id: "", field_id: title!.id, operator: "equals", value: "Boat" }];
  const seen = { current_view_id: view.id, current_view_filters: filters };
  const request = test.request("How many orders are these?");
  // The context belongs to the session of the request and has to be set before the run starts,
  // since the query reads it while running.
  await page.ask.setSessionContext({ sessionId: request.sessionId, context: seen });
  await page.ask.startRun(request);
  await page.ended();
  expect(answers[1]).toMatch(/^\["orders"\]\n\[2\]/);
});

it("an agent looks into a file, then makes a table of it, and leaves none when its rows don't fit", async () => {
  const path = "orders.csv";
  const answers: string[] = [];
  const steps = [
    { path, preview: true },
    { path, name: "Orders" },
    { path: "broken.xlsx", name: "Broken" },
  ];
  const script: Script = ({ messages }) => {
    // The opening request counts as the first answer, so the preview is step 0 and the broken
    // workbook is step 2.
    answers.push(textOf(messages.at(-1)!.content));
    const input = steps[answers.length - 1];
    return input ? [{ call: "import_table_file", input }] : [{ text: "Done." }];
  };
  // The CSV has semicolons between its columns and commas in its decimals, and "Sum" must still be
  // found to be a number. The workbook holds four characters, too few for any sheet.
  const files = { [path]: "No;Sum\n007;1,5\n008;2,5\n", "broken.xlsx": "PK\u0003\u0004" };
  const { test: engine, page, workingDir, approve } = await startWork(script, files);
  test = engine;
  await page.ask.startRun(test.request("Make a table of it", { workingDir, spaceId: test.workspace.id }));
  // The preview only reads and needs no approval. The two questions are about the imports, also
  // the one that fails, since its `check` looks only for the file and the place, not into the
  // rows.
  await approve(1);
  await approve(2);
  await page.ended();
  expect(answers.slice(1)).toEqual([
    expect.stringContaining('{"name":"Sum","type":"number","new_field":true}'),
    expect.stringMatching(/^Imported 2 record\(s\) into the table "Orders"/),
    expect.stringContaining("damaged"),
  ]);
  const query = { organization_id: test.organizationId };
  const { tables } = await test.requests.call(test.person.id, TABLE.LIST, { method: "GET", query });
  // The table for the broken workbook had been made before its import failed. That it isn't listed
  // shows that `orRemove` has taken it away again.
  expect(tables.map(({ name, metadata }) => [name, metadata.field_names])).toEqual([
    ["Orders", ["No", "Sum"]],
  ]);
});

it("an agent makes no table where its person does without them, and hears why", async () => {
  const answers: string[] = [];
  const {
    test: engine,
    page,
    workingDir,
  } = await startWork(({ messages }) => {
    answers.push(textOf(messages.at(-1)!.content));
    return answers.length === 1
      ? [{ call: "create_table", input: { name: "Orders", fields: [{ name: "No", type: "number" }] } }]
      : [{ text: "As a file, then." }];
  });
  test = engine;
  // The app is switched off for the workspace in which the run then wants to make its table.
  await test.requests.call(test.person.id, WORKSPACE.APP_SETTINGS(test.workspace.id), {
    method: "PUT",
    body: { disabled_apps: ["kivdata"] },
  });
  await page.ask.startRun(test.request("A table, please", { workingDir, spaceId: test.workspace.id }));
  // Nothing is approved in this test, so the run can end only because the refusal comes before
  // anybody is asked.
  await page.ended();
  expect(answers[1]).toContain("switched this app off");
});
