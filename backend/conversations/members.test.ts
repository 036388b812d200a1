/*
 * Tests who belongs to a conversation and what follows from it, through the HTTP interface of one
 * running backend that all the tests share. Ann and Ben are editors of one team, whose owner is a
 * third person. The tests make their own conversations, so they don't meet in the data, but the
 * third one crashes the backend and the fourth goes on using it. `talk.need` gives the data of a
 * call that has to succeed, while `talk.as` gives the whole answer, so that a refusal can be
 * checked by status or code.
 */
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { afterAll, expect, it } from "vitest";
import { AGENT } from "#protocol/api/agent.ts";
import { DEVICE, type DeviceRecord } from "#protocol/api/device.ts";
import { DOCUMENT, type DocumentAnswer } from "#protocol/api/document.ts";
import { type ConversationWithMembers, IM, MESSAGE_TYPE } from "#protocol/api/im.ts";
import { NOTIFICATIONS, type NotificationList } from "#protocol/api/notifications.ts";
import { PROJECT, type ProjectInvitationRecord, type ProjectRecord } from "#protocol/api/project.ts";
import { RESOURCE_SHARING } from "#protocol/api/resource.ts";
import { newId } from "#protocol/ids.ts";
import type { TestPerson } from "../testing.ts";
import { startTalk } from "./testing.ts";

const {
  backend,
  team,
  talk,
  people: [ann, ben],
} = await startTalk("editor", "editor");
afterAll(() => backend.close());

const membersOf = async (person: TestPerson, id: string) =>
  (await talk.need<ConversationWithMembers>(person, "GET", IM.CONVERSATION(id))).members;

it("agents come with a workspace of whoever brings them, and leave with that person", async () => {
  const id = await talk.group(ann, ben);
  const body = { organization_id: team.id, name: "Ledger", description: "Checks invoices" };
  const agent = await talk.need<{ id: string }>(ann, "POST", AGENT.CREATE, body);
  const [anns, bens] = [
    await backend.createWorkspace(ann, team.id),
    await backend.createWorkspace(ben, team.id),
  ];
  // The agent is Ann's creation in both cases; what varies is who brings it and whose workspace it
  // gets.
  const bring = (person: TestPerson, workspace_id: string) =>
    talk.as(person, "POST", IM.ADD_MEMBERS(id), { agents: [{ agent_id: agent.id, workspace_id }] });
  // Ben can't bring the agent into Ann's workspace, and the answer is the same as for a workspace
  // that doesn't exist.
  expect((await bring(ben, anns.id)).status).toBe(404);
  expect((await bring(ben, bens.id)).status).toBe(200);
  // An agent sits in a group once, even if a second person offers a workspace of their own.
  expect((await bring(ann, anns.id)).code).toBe("AGENT_ALREADY_THERE");
  // The owner is Ben, who brought the agent, and not Ann, who created it. Ann is the one asking,
  // hence `can_rebind: false`.
  expect((await membersOf(ann, id)).at(-1)).toMatchObject({
    member_type: "agent",
    agent_id: agent.id,
    nickname: "Ledger",
    owner_user_id: ben.id,
    workspace_name: "Work",
    is_executable: true,
    is_execution_online: false,
    can_rebind: false,
  });
  const rebind = IM.UPDATE_MEMBER(id, agent.id);
  // Having created the agent doesn't let Ann move it to her own workspace.
  expect((await talk.as(ann, "PATCH", rebind, { workspace_id: anns.id })).status).toBe(404);
  await talk.need(ben, "DELETE", IM.REMOVE_MEMBER(id, ben.id));
  // An agent left behind would add a second entry to this list, so the single id shows that it
  // went with Ben.
  expect((await membersOf(ann, id)).map(({ user_id }) => user_id)).toEqual([ann.id]);
});

it("those of a project's conversation are the project's, and read all of it", async () => {
  await backend.createWorkspace(ann);
  const { devices } = await talk.need<{ devices: DeviceRecord[] }>(ann, "GET", DEVICE.LIST);
  const workspace = { device_id: devices[0]!.id, working_dir: "/launch" };
  const { project } = await talk.need<{ project: ProjectRecord }>(ann, "POST", PROJECT.CREATE, {
    organization_id: team.id,
    name: "Launch",
    workspace,
  });
  const open = (person: TestPerson) =>
    talk.as<{ conversation_id: string }>(person, "POST", IM.OF_PROJECT(project.id));
  // Being in the same team isn't enough: Ben finds the conversation only once he has joined the
  // project.
  expect((await open(ben)).status).toBe(404);
  const id = (await open(ann)).data!.conversation_id;
  // Said before Ben joins, so that reading it later shows that he sees the time before him, too.
  // People added to an ordinary group go in with `seesAll: false` instead.
  await talk.say(ann, id, "Who joins?");

  const invite = { user_id: ben.id, role: "editor" };
  const invitation = await talk.need<ProjectInvitationRecord>(
    ann,
    "POST",
    PROJECT.INVITE(project.id),
    invite,
  );
  await talk.need(ben, "POST", PROJECT.RESPOND(invitation.id), { accept: true });
  // Opening again answers the conversation that is there and makes no second one.
  expect((await open(ben)).data!.conversation_id).toBe(id);
  expect(await talk.words(ben, id)).toEqual(["Who joins?"]);
  // The project decides who is in, so even Ann, who created it, can't add people by way of the
  // conversation.
  expect((await talk.as(ann, "POST", IM.ADD_MEMBERS(id), { user_ids: [team.owner.id] })).status).toBe(403);

  const rename = { name: "Lift-off", expected_version: project.config_version };
  await talk.need(ann, "PATCH", PROJECT.UPDATE(project.id), rename);
  await talk.need(ann, "POST", PROJECT.ARCHIVE(project.id));
  // The new name and the archiving both reach the conversation without a call to it. Ben still
  // reads it, but can't write.
  expect(await talk.seen(ben, id)).toMatchObject({ name: "Lift-off", space_id: project.id, can_send: false });
  const send = { client_request_id: newId(), content: "Too late" };
  expect((await talk.as(ben, "POST", IM.SEND(id), send)).code).toBe("PROJECT_ARCHIVED");
  await talk.need(ann, "POST", PROJECT.RESTORE(project.id));
  await talk.need(ann, "POST", PROJECT.TRASH(project.id));
  // The trash goes further than the archive: here even reading is refused. The messages are kept,
  // though, as the last line of the test shows after the restoring.
  expect((await talk.as(ben, "GET", IM.MESSAGES(id))).status).toBe(404);
  await talk.need(ann, "POST", PROJECT.RESTORE_FROM_TRASH(project.id));
  expect(await talk.words(ben, id)).toEqual(["Who joins?"]);
});

it("leave nothing behind when the last of them goes", async () => {
  const id = await talk.group(ann);
  const file = { name: "plan.txt", content_type: "text/plain", content: Buffer.from("plan") };
  const { file_id } = await backend.storage.add({ ...file, organization_id: team.id, user_id: ann.id });
  // The message points to the stored file, so there are two rows in different tables that have to
  // go with the conversation.
  const said = await talk.say(ann, id, "", { message_type: MESSAGE_TYPE.FILE, metadata: { file_id } });
  await talk.need(ann, "DELETE", IM.REMOVE_MEMBER(id, ann.id));
  const path = join(backend.dataDir, "backend/norvane.db");
  // Looks into the database file itself, since nobody is left who could ask for the conversation.
  // A new read-only connection for each look sees what has been committed by then.
  const countRemains = () => {
    const db = new DatabaseSync(path, { readOnly: true });
    const { ref } = { ref: said.metadata.message_ref };
    // `UNION ALL` keeps both rows apart; a plain `UNION` would merge the two equal 1s, and a
    // remaining pair would count as one.
    const rows = db.prepare(
      "SELECT 1 FROM im_messages WHERE ref = ? UNION ALL SELECT 1 FROM files WHERE id = ?",
    );
    const left = rows.all(ref, file_id).length;
    db.close();
    return left;
  };
  await backend.crash();
  // The clearing needn't be finished when the removal is answered, nor before the crash, so the
  // count is polled until it reaches 0.
  await expect.poll(countRemains).toBe(0);
});

it("tells whoever may share a document which people of a conversation couldn't open its card", async () => {
  const id = await talk.group(ann, ben);
  const request = { organization_id: team.id, title: "Plan" };
  const { document } = await talk.need<DocumentAnswer>(ann, "POST", DOCUMENT.CREATE, request);
  const ask = async (person: TestPerson) => {
    const about = { resource_type: "kivdoc", resource_id: document.id };
    // The stranger is in no conversation named here and is missing from the answers below, so
    // naming an id doesn't reveal anything about it.
    const readers = { conversation_ids: [id], user_ids: ["stranger"] };
    const { data } = await talk.as<{ user_ids: string[] }>(person, "POST", IM.CARD_ACCESS, {
      ...about,
      ...readers,
    });
    return data?.user_ids;
  };
  // Ben can't share the document, so he gets no data at all, which is different from an empty
  // list.
  expect([await ask(ann), await ask(ben)]).toEqual([[ben.id], undefined]);
  const invitation = { user_ids: [ben.id], permission: "viewer" };
  await talk.need(ann, "POST", RESOURCE_SHARING.INVITE("kivdoc", document.id), invitation);
  // As a viewer Ben has left Ann's list, and his own question is now answered with an empty list
  // instead of a refusal.
  expect([await ask(ann), await ask(ben)]).toEqual([[], []]);

  // whoever takes the card back takes back what came with it
  const card = { type: "document", resource_id: document.id, name: "Plan" };
  const message = await talk.say(ann, id, "", { message_type: MESSAGE_TYPE.CARD, metadata: { card } });
  await talk.need(ann, "DELETE", IM.RECALL(id, String(message.id)));
  // Ben's permission ends with the recall, although he was invited before the card was sent.
  expect((await talk.as(ben, "GET", DOCUMENT.DETAIL(document.id))).status).toBe(403);
  const { data: bell } = await talk.as<NotificationList>(ben, "GET", NOTIFICATIONS.LIST);
  // The notification of the sharing goes as well, so that Ben's list doesn't point to a document
  // he can't open.
  expect(bell!.notifications.filter(({ type }) => type === "resource_shared")).toEqual([]);
});
