import { cpSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { gunzipSync } from "node:zlib";
import { expect, it } from "vitest";
import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import { CHAT, type MessagePage, type SessionList } from "#protocol/api/chat.ts";
import { ORGANIZATION, type OrganizationRecord } from "#protocol/api/organization.ts";
import { STORAGE, type StoredFileRecord } from "#protocol/api/storage.ts";
import { startTestBackend } from "../testing.ts";

/**
 * What Norvane wrote before its database could shrink and files belonged to resources: two people in a team, with a
 * conversation, a document edited together and two uploads.
 */
const DATA = join(import.meta.dirname, "dataOfBefore");
const ATTACHED = "919f068e-806e-46cc-8f42-170d14efb23c";
const PRIVATE = "8e5eb6b1-366b-42a4-906e-8940ff56aa00";

it("opens the oldest data: people, conversations, documents and files", async () => {
  const backend = await startTestBackend((dataDir) => {
    const folder = join(dataDir, "backend");
    mkdirSync(folder);
    cpSync(DATA, folder, { recursive: true });
    writeFileSync(join(folder, "norvane.db"), gunzipSync(readFileSync(join(DATA, "norvane.db.gz"))));
  });
  async function signIn(username: string) {
    const body = { username, password: "Correct-horse-1", remember_me: true };
    const { data } = await backend.request<LoginResult>("POST", AUTH.LOGIN, { body });
    const token = data!.access_token;
    return async <Data>(path: string) => await backend.request<Data>("GET", path, { token });
  }
  const [owner, colleague] = [await signIn("13800000001"), await signIn("13800000002")];

  const { data: mine } = await owner<{ organizations: OrganizationRecord[] }>(ORGANIZATION.LIST);
  const team = mine!.organizations.find(({ name }) => name === "Team 1")!;
  const { data: list } = await owner<SessionList>(`${CHAT.SESSIONS}?organization_id=${team.id}`);
  const { data: page } = await owner<MessagePage>(CHAT.MESSAGES(list!.sessions[0]!.id));
  expect(page!.messages).toMatchObject([{ content: "你好" }]);

  const documents = backend.collaboration.documents("docs");
  const text = () =>
    documents.read(`org/${team.id}/notes`, (document) => document.getText("body").toString());
  expect(text()).toBe("written and edited");
  await documents.change(`org/${team.id}/notes`, (document) => document.getText("body").insert(0, "re"));
  expect(text()).toBe("rewritten and edited");

  for (const [id, content] of [
    [ATTACHED, "attached"],
    [PRIVATE, "private"],
  ] as const) {
    const { data: file } = await owner<StoredFileRecord>(STORAGE.FILE(id));
    expect(await (await fetch(file!.access_url)).text()).toBe(content);
  }
  expect((await colleague(STORAGE.FILE(ATTACHED))).status).toBe(200);
  expect((await colleague(STORAGE.FILE(PRIVATE))).status).toBe(403);
  await backend.close();
});
