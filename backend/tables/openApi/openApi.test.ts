/*
 * Runs the token routes and the token check against a real test backend over HTTP. Every test
 * starts with Ann, her team, one workspace and two tables, of which only one lies in that
 * workspace. Tokens are issued through the API and then used in two ways: through the test client
 * as a person whose token is swapped, or by a bare fetch that yields just the status. Time moves
 * by backend.skip, so that limits and expiry need no waiting.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  API_TOKEN,
  type CreateApiTokenRequest,
  OPEN_API_INFO,
  SCOPE_PRESETS,
} from "#protocol/api/openApi.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { FIELD, IMPORT_EXPORT, RECORD, TABLE, TABLE_QUERY, VIEW } from "#protocol/api/table.ts";
import type { TableInfo } from "#protocol/tables/model.ts";
import { DAY, isoTime, MINUTE } from "../../core/time.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";
import { createTableClient, type TableClient } from "../testing.ts";

let backend: TestBackend;
let client: TableClient;
let ann: TestPerson;
let team: string;
let space: string;
let inside: TableInfo;
/**
 * Made without a space_id, so a token limited to the workspace must not reach it, although Ann
 * herself can.
 */
let outside: TableInfo;

// The order matters: the client needs the team, the workspace needs its owner, and the first table
// needs the workspace. Each table ends up with one record, on which later counts rely.
beforeEach(async () => {
  backend = await startTestBackend();
  const { id, owner } = await backend.createTeam();
  [team, ann] = [id, owner];
  client = createTableClient(backend, team);
  space = (await backend.createWorkspace(ann, team)).id;
  inside = await client.createTable(ann, { name: "Inside", space_id: space });
  outside = await client.createTable(ann, { name: "Outside" });
  await client.fill(ann, inside, { 名称: "一" });
  await client.fill(ann, outside, { 名称: "二" });
});
afterEach(() => backend.close());

/**
 * Without arguments the token has the full scopes and no limit to workspaces or tables. The
 * request is spread last, so a test can override either.
 */
async function issue(request: Partial<CreateApiTokenRequest> = {}) {
  const scopes = SCOPE_PRESETS.full;
  const { data } = await client.send(ann, "POST", API_TOKEN.CREATE, { name: "CRM", scopes, ...request });
  // Keeps Ann's other data and swaps only the token, so the client sends the program's requests as
  // it would hers. Tests use `as` for a token that was renewed later.
  const program = (plain: string): TestPerson => ({ ...ann, token: plain });
  return { ...data!, program: program(data!.plain_token), as: program };
}
/** Asks as any program would, without what our own host sends. */
const ask = async (token: string, path: string) => {
  const response = await fetch(`${backend.url}/api${path}`, {
    headers: { Authorization: `Bearer ${token}` },
  });
  return response.status;
};

it("lets a program work on the tables of one workspace, and see no other", async () => {
  // A space_id without table_ids makes the create route store space_ids as a list of that one
  // workspace, and this list is what limits the token.
  const { program, plain_token, token } = await issue({ space_id: space });
  expect(plain_token).toMatch(/^nvt_[\w-]{40}$/);
  expect(plain_token.startsWith(token.token_prefix)).toBe(true);
  expect((await client.send(program, "GET", TABLE.LIST)).data!.tables.map(({ id }) => id)).toEqual([
    inside.id,
  ]);
  expect(await ask(plain_token, RECORD.LIST(inside.id))).toBe(200);
  expect(await ask(plain_token, RECORD.LIST(outside.id))).toBe(403);
  await client.fill(program, inside, { 名称: "三" });

  const sql = (text: string) =>
    client.send(program, "POST", TABLE_QUERY.SQL, { organization_id: team, sql: text });
  // Two records: the one from the setup and the one the program has just added.
  expect((await sql("SELECT count(*) FROM Inside")).data!.rows).toEqual([[2]]);
  expect((await sql("SELECT * FROM Outside")).code).toBe("QUERY_REFUSED");
  // A link would open a way to the other table's records, so the program may not create one to a
  // table out of its reach.
  const link = { name: "L", field_type: "link", options: { foreignTableId: outside.id, isOneWay: true } };
  expect((await client.send(program, "POST", FIELD.CREATE, { table_id: inside.id, ...link })).status).toBe(
    403,
  );
  // the person's own links lead there, and an import doesn't tell which names there are
  await client.createField(ann, inside, link as object);
  const refusalOf = async (name: string) => {
    const file = { table_id: inside.id, csv_content: `名称,L\n四,${name}\n` };
    return JSON.stringify((await client.send(program, "POST", IMPORT_EXPORT.IMPORT_CSV, file)).data!.errors);
  };
  // The first name exists in the outside table, the second doesn't. With the names made equal,
  // both refusals must read the same, or a program could find out records by guessing.
  expect((await refusalOf("二")).replace("二", "五")).toBe(await refusalOf("五"));
  const made = { organization_id: team, name: "New" };
  // With no workspace named, the new table lands in the token's own one and not beside the
  // workspaces, where the token couldn't reach it.
  expect((await client.send(program, "POST", TABLE.CREATE, made)).data!.space_id).toBe(space);
  const { id: other } = await backend.createWorkspace(ann, team);
  const elsewhere = { ...made, space_id: other };
  // Ann owns this workspace too, so it is the token's limit that refuses here, not her rights.
  expect((await client.send(program, "POST", TABLE.CREATE, elsewhere)).code).toBe("OUT_OF_REACH");
});

it("brings in rows by their fields' names, one by one, in bulk and as a file, in either spelling of programs", async () => {
  const { program, plain_token } = await issue();
  const table_id = inside.id;
  const byName = { table_id, field_key_type: "name" } as const;
  await client.send(program, "POST", RECORD.CREATE, { ...byName, fields: { 名称: "A" } });
  await client.send(program, "POST", RECORD.BULK_CREATE, { ...byName, records: [{ 名称: "B" }] });
  // The same option in camel case, which has to work like field_key_type above.
  const inOther = { table_id, fieldKeyType: "name" } as const;
  await client.send(program, "POST", RECORD.BULK_CREATE, { ...inOther, records: [{ 名称: "C" }] });
  const file = { table_id, csv_content: "名称\nD\n" };
  await client.send(program, "POST", IMPORT_EXPORT.IMPORT_CSV, file);
  const response = await fetch(`${backend.url}/api${RECORD.LIST(inside.id)}?fieldKeyType=name`, {
    headers: { Authorization: `Bearer ${plain_token}` },
  });
  const { data } = (await response.json()) as { data: { records: { fields: Record<string, string> }[] } };
  // The setup's record comes first, then one from each way of writing, in the order they were
  // sent.
  expect(data.records.map(({ fields }) => fields.名称)).toEqual(["一", "A", "B", "C", "D"]);
});

it("does only what its permissions name, and nothing beside the tables", async () => {
  const { program, plain_token } = await issue({ scopes: ["recordRead"] });
  expect(await ask(plain_token, RECORD.LIST(outside.id))).toBe(200);
  const change = { table_id: outside.id, records: [{}] };
  // The token is known and active but lacks the scope, so it is refused before the route itself
  // runs.
  expect(await client.send(program, "POST", RECORD.BULK_CREATE, change)).toMatchObject({
    status: 403,
    code: "SCOPE_MISSING",
  });
  expect(await ask(plain_token, TABLE.LIST)).toBe(403);
  const all = await issue();
  const statuses = [
    VIEW.LIST(outside.id),
    `/kivdata/tables/${outside.id}/history`,
    API_TOKEN.LIST,
    ORGANIZATION.LIST,
  ];
  // The full token may list views. The history path lies under /kivdata but belongs to no scope,
  // hence 403 from the catch-all. The token list asks for a signed-in person, which a program is
  // not, hence 401.
  expect(await Promise.all(statuses.map((path) => ask(all.plain_token, path)))).toEqual([200, 403, 401, 401]);
});

it("ends with its time, its switch, its renewal and its deletion; too many requests wait", async () => {
  const { token, plain_token, as } = await issue({ expired_at: isoTime(backend.now() + DAY), rate_limit: 2 });
  const path = RECORD.LIST(inside.id);
  const update = (change: object) => client.send(ann, "PATCH", API_TOKEN.UPDATE(token.id), change);
  // The elements are awaited one after another, so it is surely the third request that exceeds the
  // rate of two.
  expect([await ask(plain_token, path), await ask(plain_token, path), await ask(plain_token, path)]).toEqual([
    200, 200, 429,
  ]);
  backend.skip(2 * MINUTE);
  expect(await ask(plain_token, path)).toBe(200);
  const [listed] = (await client.send(ann, "GET", API_TOKEN.LIST)).data!;
  // Two requests before the pause and one after it. The refused one isn't counted, because the
  // limiter throws before the use is written.
  expect(listed).toMatchObject({ use_count: 3, last_used_at: expect.any(String) });
  expect(JSON.stringify(listed)).not.toContain(plain_token);

  await update({ is_active: false });
  expect(await ask(plain_token, path)).toBe(401);
  await update({ is_active: true });
  const renewed = (await client.send(ann, "POST", API_TOKEN.REGENERATE(token.id))).data!.plain_token;
  // Renewal replaces the hash, so the old token is unknown and gets the 403 of a stranger, not the
  // 401 of a token that is switched off. The id stays, and the limiter counts by it: this is the
  // second of two requests allowed since the pause.
  expect([await ask(plain_token, path), await ask(renewed, path)]).toEqual([403, 200]);
  backend.skip(2 * DAY);
  expect((await client.send(as(renewed), "GET", path)).code).toBe("TOKEN_INACTIVE");
  await backend.renewToken(ann);
  await client.send(ann, "DELETE", API_TOKEN.DELETE(token.id));
  // An expired token answers 401 as long as its row exists; 403 shows that the row is gone.
  expect(await ask(renewed, path)).toBe(403);
});

it("belongs to its maker alone, and says what queries call the tables of a workspace", async () => {
  const { token } = await issue({ space_id: space });
  const bob = await backend.signUp();
  // Tokens are looked up by id and owner together, so another person's token looks like one that
  // doesn't exist.
  expect((await client.send(bob, "DELETE", API_TOKEN.DELETE(token.id))).status).toBe(404);
  expect((await client.send(bob, "GET", API_TOKEN.LIST)).data).toEqual([]);
  expect((await client.send(bob, "GET", OPEN_API_INFO.SPACE_DB_INFO(space))).status).toBe(404);
  // The outside table is left out, though Ann can see it, because only tables of this workspace
  // are listed.
  expect((await client.send(ann, "GET", OPEN_API_INFO.SPACE_DB_INFO(space))).data!.tables).toMatchObject([
    { id: inside.id, name: "Inside", record_count: 1 },
  ]);
  expect((await client.send(ann, "POST", OPEN_API_INFO.CREATE_DB_CONNECTION(space))).code).toBe(
    "DB_CONNECTION_UNAVAILABLE",
  );
});
