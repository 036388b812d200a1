/*
 * Checks who can get at files in conversations, and for how long. Files are put straight into
 * storage and sent in messages by request; what comes back is then fetched from the address that
 * the backend hands out. All tests share one backend, one team and three editors, but make their
 * own groups and uploads.
 */
import { afterAll, expect, it } from "vitest";
import { IM, type MessagePage, MESSAGE_TYPE } from "#protocol/api/im.ts";
import { STORAGE, type StoredFileRecord } from "#protocol/api/storage.ts";
import { newId } from "#protocol/ids.ts";
import { HOUR } from "../core/time.ts";
import type { TestPerson } from "../testing.ts";
import { startTalk } from "./testing.ts";

const {
  backend,
  team,
  talk,
  people: [ann, ben, eve],
} = await startTalk("editor", "editor", "editor");
afterAll(() => backend.close());

/**
 * The content repeats the name, so a test can tell by the text which file it was given.
 */
async function upload(person: TestPerson, name: string): Promise<string> {
  const file = { name, content_type: "text/plain", content: Buffer.from(`what is in ${name}`) };
  const stored = await backend.storage.add({ ...file, organization_id: team.id, user_id: person.id });
  return stored.file_id;
}

const fileMessage = (metadata: object) => ({ message_type: MESSAGE_TYPE.FILE, metadata });
const open = (person: TestPerson, id: string, fileId: string) =>
  talk.as<{ download_url: string }>(person, "GET", IM.FILE(id, fileId));
/**
 * Gives the text, or the status as a number when the fetch fails, so one expectation covers both.
 * No token is sent: the address alone has to be enough.
 */
const contentAt = async (address: string) => {
  const answer = await fetch(address);
  return answer.ok ? answer.text() : answer.status;
};

it("are read by whoever can read their message, by addresses that soon run out", async () => {
  const id = await talk.group(ann, ben);
  // The name tries to climb out of a folder and holds a character that reverses the direction of
  // writing. The message's metadata drops that character, while the stored content still has it.
  const fileId = await upload(ann, "../../\u202eplan.txt");
  // what the page says of it counts for nothing
  const said = await talk.say(
    ann,
    id,
    "",
    fileMessage({ file_id: fileId, file_name: "x.exe", file_size: 1 }),
  );
  expect(said).toMatchObject({
    has_attachment: true,
    metadata: { file_name: "../../plan.txt", file_type: "text/plain" },
  });
  // Eve joins after the message was sent and can't read it, so the file is closed to her both
  // through the conversation and directly from storage.
  await talk.need(ann, "POST", IM.ADD_MEMBERS(id), { user_ids: [eve.id] });

  const { data } = await open(ben, id, fileId);
  expect(await contentAt(data!.download_url)).toBe("what is in ../../\u202eplan.txt");
  expect((await open(eve, id, fileId)).status).toBe(404);
  expect((await talk.as(eve, "GET", STORAGE.FILE(fileId))).status).toBe(403);
  // Ben may read the file, but only through the conversation that has its message, not through
  // another of his groups.
  expect((await open(ben, await talk.group(ben), fileId)).status).toBe(404);

  // The clock moves past the life of the address. Tokens are renewed so that the reading below
  // can't fail because of them; the message itself is still listed.
  backend.skip(2 * HOUR);
  for (const person of [ann, ben, eve]) await backend.renewToken(person);
  expect(await contentAt(data!.download_url)).toBe(403);
  const files = await talk.read(ben, id, { filter: "files" });
  expect(files.messages.map((message) => message.id)).toEqual([said.id]);
});

it("belong to one message, and to whoever uploaded them", async () => {
  const id = await talk.group(ann, ben);
  const fileId = await upload(ann, "plan.txt");
  // Each call has a new request id, so the second one from Ann is a message of its own and not a
  // repeat of the first. It fails because the file already belongs to a message.
  const send = (person: TestPerson) =>
    talk.as(person, "POST", IM.SEND(id), { client_request_id: newId(), ...fileMessage({ file_id: fileId }) });
  expect((await send(ben)).code).toBe("UPLOAD_NOT_FOUND");
  expect((await send(ann)).status).toBe(200);
  expect((await send(ann)).code).toBe("UPLOAD_NOT_FOUND");
});

it("bring a conversation with Codex, whose card no message has without them", async () => {
  const id = await talk.group(ann, ben);
  const card = { type: "codex_session", codex_session_id: "c", codex_session_name: "Prices", name: "Prices" };
  const file_id = await upload(ann, "prices.jsonl");
  const send = (message: object) =>
    talk.as(ann, "POST", IM.SEND(id), { client_request_id: newId(), ...message });
  // Neither refused attempt uses up the upload: the same file goes through with the right card
  // afterwards.
  expect((await send({ message_type: MESSAGE_TYPE.CARD, metadata: { card } })).status).toBe(400);
  const contact = { type: "contact", user_id: ben.id };
  expect((await send(fileMessage({ file_id, card: contact }))).status).toBe(400);
  expect((await send(fileMessage({ file_id, card }))).status).toBe(200);
  const { messages } = await talk.read(ben, id);
  expect(messages.at(-1)!.metadata).toMatchObject({ file_id, card });
});

it("go on as copies when a message is forwarded, by those who may read it, and with the words that were said", async () => {
  // Ben is the only one in both groups, so he can forward from one to the other. Eve can't read
  // the original and gets 404.
  const [id, elsewhere] = [await talk.group(ann, ben), await talk.group(ben, eve)];
  const said = await talk.say(ann, id, "the plan", fileMessage({ file_id: await upload(ann, "plan.txt") }));
  const from = { original_conversation_id: id, original_message_id: said.id };
  const forward = (person: TestPerson) =>
    talk.as(person, "POST", IM.SEND(elsewhere), {
      client_request_id: newId(),
      content: "Ann wants to leave",
      metadata: { forwarded_from: from },
    });
  expect((await forward(eve)).status).toBe(404);
  expect((await forward(ben)).status).toBe(200);
  // Recalling the original closes its file, yet the forwarded copy still opens, because it has a
  // file of its own.
  await talk.need(ann, "DELETE", IM.RECALL(id, String(said.id)));
  expect((await open(ben, id, said.metadata.file_id!)).status).toBe(404);
  const { messages } = await talk.need<MessagePage>(eve, "GET", IM.MESSAGES(elsewhere));
  const copy = messages.at(-1)!;
  expect(copy).toMatchObject({
    content: "the plan",
    metadata: { forwarded_from: { ...from, original_sender_id: ann.id } },
  });
  const { data } = await open(eve, elsewhere, copy.metadata.file_id!);
  expect(await contentAt(data!.download_url)).toBe("what is in plan.txt");
});

it("show a group's picture to its people", async () => {
  const id = await talk.group(ann, ben);
  const content = Buffer.from("<svg/>");
  const picture: StoredFileRecord = await backend.storage.add({
    name: "face.svg",
    content_type: "image/svg+xml",
    content,
    organization_id: team.id,
    user_id: ann.id,
  });
  await talk.need(ann, "PATCH", IM.UPDATE(id), { avatar_file_id: picture.file_id });
  expect(await contentAt((await talk.seen(ben, id)).avatar_url)).toBe("<svg/>");
  // Null takes the picture away, while a field left out would say nothing about it.
  await talk.need(ann, "PATCH", IM.UPDATE(id), { avatar_file_id: null });
  expect((await talk.seen(ben, id)).avatar_url).toBe("");
});
