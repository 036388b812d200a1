/*
 * Tries claiming, copying, dropping and finding files on a running test backend, over HTTP for
 * what people ask and through `backend.storage` for what a document does. `team` sets the scene:
 * an owner with an uploaded but unclaimed picture, a reader whom the judge admits to one document,
 * and another member whom it doesn't. Each test gets a backend of its own, so nothing carries over
 * between them.
 */
import { readdirSync } from "node:fs";
import { basename, join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  STORAGE,
  type ArrivedFile,
  type PresignAnswer,
  type StoredFileRecord,
} from "#protocol/api/storage.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../testing.ts";

let backend: TestBackend;
beforeEach(async () => void (backend = await startTestBackend()));
afterEach(() => backend.close());

async function upload({ token }: TestPerson, content: string, more: object = {}) {
  // `content.length` counts characters while the stored size is in bytes, so contents here stay
  // plain ASCII: "picture" is 7 of both.
  const file = { file_name: "报告 1.txt", file_size: content.length, content_type: "text/plain" };
  const { data } = await backend.request<PresignAnswer>("POST", STORAGE.PRESIGN, {
    token,
    body: { ...file, ...more },
  });
  const headers = { "Content-Type": file.content_type };
  await fetch(data!.presigned_url, { method: "PUT", body: content, headers });
  const body = { object_key: data!.object_key };
  return (await backend.request<StoredFileRecord>("POST", STORAGE.CONFIRM, { token, body })).data!;
}

/** Two people of a team, of whom one may read the document. */
async function team() {
  const { id: organization_id, owner, add } = await backend.createTeam();
  const [reader, other] = [await add("editor"), await add("editor")];
  const documentId = `document of ${owner.id}`;
  // Registers who may read a document. It is a function so that a test can register the same judge
  // anew after a restart.
  const judge = () =>
    backend.storage.judge("document", (userId, id) => id === documentId && userId === reader.id);
  judge();
  const picture = await upload(owner, "picture", { organization_id });
  return { organization_id, owner, reader, other, documentId, picture, judge };
}
const read = ({ token }: TestPerson, id: string) =>
  backend.request<StoredFileRecord>("GET", STORAGE.FILE(id), { token });
const copy = ({ token }: TestPerson, id: string) =>
  backend.request<StoredFileRecord>("POST", STORAGE.COPY(id), { token, body: {} });
const objects = () =>
  readdirSync(join(backend.dataDir, "backend", "objects"), { recursive: true }).map((path) =>
    basename(String(path)),
  );

it("lets whoever reads a document read its files, from the moment it has taken them, also after a restart", async () => {
  const { owner, reader, other, documentId, picture, judge } = await team();
  // Nothing has claimed the picture yet, so no judge is asked, and being in the same team is not
  // enough.
  expect((await read(reader, picture.file_id)).status).toBe(403);
  const { storage } = backend;
  expect(storage.claim(picture.file_id, owner.id, "document", documentId)).toMatchObject({
    file_name: "报告 1.txt",
    content_type: "text/plain",
    file_size: 7,
  });
  await backend.crash();
  // The claim lies in the database, but the judge is a mere function and has to be registered
  // again.
  judge();
  const { data } = await read(reader, picture.file_id);
  expect(await (await fetch(data!.access_url)).text()).toBe("picture");
  expect((await read(other, picture.file_id)).status).toBe(403);
});

it("gives a document the files that it has taken, from whoever uploaded them, and each to one alone", async () => {
  const { owner, other, documentId, picture } = await team();
  const { storage } = backend;
  const take = (by: TestPerson, context = documentId) =>
    storage.claim(picture.file_id, by.id, "document", context).file_id;
  // the uploader's word alone makes no file part of somebody's document
  const foreign = await upload(other, "foreign", { context_type: "document", context_id: documentId });
  const refusal = expect.objectContaining({ code: "UPLOAD_NOT_FOUND" });
  expect(() => take(other)).toThrow(refusal);
  expect(take(owner)).toBe(picture.file_id);
  // Once the file is taken, the context decides instead of the person, so claiming it again for
  // the same document succeeds for the other member too and changes no row.
  expect(take(other)).toBe(picture.file_id);
  // The first claim holds: not even the uploader can move the file to a second document.
  expect(() => take(owner, "another document")).toThrow(refusal);

  // `foreign` names this document as its context but has no `claimed_at`, so neither this list nor
  // `contentOf` admits it.
  expect(storage.filesOf("document", documentId).map(({ file_id }) => file_id)).toEqual([picture.file_id]);
  expect(await storage.contentOf(foreign.file_id, "document", documentId)).toBeNull();
  const content = await storage.contentOf(picture.file_id, "document", documentId);
  expect(Buffer.from(content!).toString()).toBe("picture");
});

it("copies files for whoever may read them, and deletes a document's own with it", async () => {
  const { owner, reader, other, documentId, picture, organization_id } = await team();
  const { storage } = backend;
  storage.claim(picture.file_id, owner.id, "document", documentId);
  const drawn = await storage.add(
    {
      name: "chart.svg",
      content_type: "image/svg+xml",
      content: Buffer.from("<svg/>"),
      organization_id,
      user_id: owner.id,
    },
    "document",
    documentId,
  );
  expect((await copy(other, picture.file_id)).code).toBe("UPLOAD_NOT_FOUND");
  // This copy has the reader as its uploader and belongs to nothing yet; the next one is claimed
  // for a conversation at once.
  const { data: pasted } = await copy(reader, picture.file_id);
  const forwarded = await storage.copy(picture.file_id, reader.id, "im", "conversation");

  storage.drop("document", documentId);
  expect((await read(owner, picture.file_id)).status).toBe(404);
  // `drop` deletes the rows at once but leaves the contents to a cleaning that runs later, hence
  // the polling.
  for (const { file_id } of [picture, drawn]) await expect.poll(objects).not.toContain(file_id);
  for (const { access_url } of [pasted!, forwarded])
    expect(await (await fetch(access_url)).text()).toBe("picture");
  expect(storage.claim(pasted!.file_id, reader.id, "document", "their own").file_size).toBe(7);
});

it("finds by the id under which it waited what has arrived, or a copy, for whoever may read it", async () => {
  const { organization_id, owner, reader, other, documentId } = await team();
  const { file_id } = await upload(owner, "late", { organization_id, waiting_id: "local:1" });
  const find = async ({ token }: TestPerson) =>
    (await backend.request<ArrivedFile>("GET", STORAGE.ARRIVED("local:1"), { token })).data!.file_id;
  // An unclaimed file is found by its uploader; the reader gets null as an ordinary answer, not a
  // refusal.
  expect([await find(owner), await find(reader)]).toEqual([file_id, null]);
  backend.storage.claim(file_id, owner.id, "document", documentId);
  expect([await find(reader), await find(other)]).toEqual([file_id, null]);
  const { data: pasted } = await copy(reader, file_id);
  backend.storage.drop("document", documentId);
  // A copy keeps the `waiting_id` of its original, so the same id still leads to it after the
  // original's row is deleted.
  expect(await find(reader)).toBe(pasted!.file_id);
});
