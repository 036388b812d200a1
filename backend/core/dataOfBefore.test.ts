/*
 * Starts a backend on stored data of earlier times and reads it back through requests, so that the
 * whole way from old tables to today's answers is tried. Each test calls `open`, which fills the
 * data folder and hands out `signIn`; the readers that this makes follow ids from one answer to
 * the next. The backend runs until the test closes it.
 */
import { cpSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";
import { expect, it } from "vitest";
import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import { CHAT, type MessagePage, type SessionList } from "#protocol/api/chat.ts";
import { DOCUMENT } from "#protocol/api/document.ts";
import { ORGANIZATION, type OrganizationRecord } from "#protocol/api/organization.ts";
import type { ItemPage, ResourceType } from "#protocol/api/resource.ts";
import { SLIDE } from "#protocol/api/slide.ts";
import { STORAGE, type StoredFileRecord } from "#protocol/api/storage.ts";
import { RECORD, type RecordList } from "#protocol/api/table.ts";
import { startTestBackend } from "../testing.ts";

/**
 * "first" is what Norvane wrote before its database could shrink and files belonged to resources: two people in a team,
 * with a conversation, a document edited together and two uploads. "withTables" is of an evening when the last steps of
 * two areas came in another order than today.
 */
const DATA = join(import.meta.dirname, "dataOfBefore");
/**
 * An upload in "first" that the colleague may open as well as the owner.
 */
const ATTACHED = "919f068e-806e-46cc-8f42-170d14efb23c";
/**
 * The other upload in "first": the owner reads it, the colleague gets 403.
 */
const PRIVATE = "8e5eb6b1-366b-42a4-906e-8940ff56aa00";

it("opens the oldest data: people, conversations, documents and files", async () => {
  const { backend, signIn } = await open("first");
  const [owner, colleague] = [await signIn("13800000001"), await signIn("13800000002")];

  const { data: mine } = await owner<{ organizations: OrganizationRecord[] }>(ORGANIZATION.LIST);
  const team = mine!.organizations.find(({ name }) => name === "Team 1")!;
  const { data: list } = await owner<SessionList>(`${CHAT.SESSIONS}?organization_id=${team.id}`);
  const { data: page } = await owner<MessagePage>(CHAT.MESSAGES(list!.sessions[0]!.id));
  expect(page!.messages).toMatchObject([{ content: "你好" }]);

  const documents = backend.collaboration.documents("docs");
  // Reads the document anew at each call, so the same function serves before and after the change.
  const text = () =>
    documents.read(`org/${team.id}/notes`, (document) => document.getText("body").toString());
  expect(text()).toBe("written and edited");
  // Old text must still take edits, not just be readable: "re" put in at 0 makes "rewritten" of
  // "written".
  await documents.change(`org/${team.id}/notes`, (document) => document.getText("body").insert(0, "re"));
  expect(text()).toBe("rewritten and edited");

  for (const [id, content] of [
    [ATTACHED, "attached"],
    [PRIVATE, "private"],
  ] as const) {
    const { data: file } = await owner<StoredFileRecord>(STORAGE.FILE(id));
    // The record gives an address, and the content is fetched from there without the reader's
    // token.
    expect(await (await fetch(file!.access_url)).text()).toBe(content);
  }
  expect((await colleague(STORAGE.FILE(ATTACHED))).status).toBe(200);
  expect((await colleague(STORAGE.FILE(PRIVATE))).status).toBe(403);
  await backend.close();
});

it("opens data with tables, documents and presentations", async () => {
  const { backend, signIn } = await open("withTables");
  const read = await signIn("13800000001");
  const { data: mine } = await read<{ organizations: OrganizationRecord[] }>(ORGANIZATION.LIST);
  const team = mine!.organizations.find(({ name }) => name === "Team 1")!;
  const { data: page } = await read<ItemPage>(ORGANIZATION.CONTEXT_ITEMS(team.id));
  // Takes the first item of a type. If the old data shows none, the test ends here with a
  // TypeError.
  const idOf = (type: ResourceType) => page!.items.find(({ item_type }) => item_type === type)!.resource_id;

  const { data: table } = await read<RecordList>(RECORD.LIST(idOf("kivdata")));
  expect(table!.total).toBe(30);
  // Looks among the values, whatever their keys are. The fixed index also holds the records to
  // their order.
  expect(Object.values(table!.records[3]!.fields)).toContain("Customer 3");
  // Searches the whole answer as text, so it doesn't matter how deep in it the words lie.
  expect(JSON.stringify((await read(DOCUMENT.DETAIL(idOf("kivdoc")))).data)).toContain("Words of before");
  expect(JSON.stringify((await read(SLIDE.DETAIL(idOf("kivslide")))).data)).toContain("Sea");
  const { data: list } = await read<SessionList>(`${CHAT.SESSIONS}?organization_id=${team.id}`);
  expect(list!.sessions[0]).toMatchObject({ last_message_preview: "Hello from before" });
  await backend.close();
});

/** A backend of today with the data of before. */
async function open(name: "first" | "withTables") {
  const backend = await startTestBackend((dataDir) => {
    const folder = join(dataDir, "backend");
    mkdirSync(folder);
    cpSync(join(DATA, name), folder, { recursive: true });
    // The database is kept gzipped, so the copy alone isn't enough: it is unpacked under the name
    // norvane.db beside the copied files.
    writeFileSync(join(folder, "norvane.db"), gunzipSync(readFileSync(join(DATA, name, "norvane.db.gz"))));
  });
  async function signIn(username: string) {
    const body = { username, password: "Correct-horse-1", remember_me: true };
    const { data } = await backend.request<LoginResult>("POST", AUTH.LOGIN, { body });
    const token = data!.access_token;
    // Each reader holds its own token, so one test can ask as two people in turn.
    return async <Data>(path: string) => await backend.request<Data>("GET", path, { token });
  }
  return { backend, signIn };
}
