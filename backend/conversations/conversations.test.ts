import { afterAll, expect, it } from "vitest";
import {
  type ChangedMessage,
  IM,
  IM_LIMITS,
  type MessagePage,
  type MessageReceipts,
  type MessageRecord,
  type MessageThread,
  type RecalledMessage,
} from "#protocol/api/im.ts";
import { NOTIFICATIONS, type NotificationList } from "#protocol/api/notifications.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { newId } from "#protocol/ids.ts";
import { IM_CHANNEL } from "#protocol/im.ts";
import { HOUR } from "../core/time.ts";
import type { TestPerson } from "../testing.ts";
import { createTalk, startTalk } from "./testing.ts";

const {
  backend,
  team,
  talk,
  people: [ann, ben, eve],
} = await startTalk("editor", "viewer", "editor");
afterAll(() => backend.close());

/** Everything that windows hear in a conversation, or that a person hears anywhere. */
function listen(where: { chat: string } | TestPerson) {
  const heard = new Array<{ type: string; payload: Record<string, unknown> }>();
  const stop = backend.events.subscribe(({ type, payload, audience }) => {
    const isHere =
      "chat" in where
        ? "topic" in audience && audience.topic === IM_CHANNEL.chat(where.chat)
        : ("userIds" in audience && audience.userIds.includes(where.id)) ||
          ("userId" in audience && audience.userId === where.id);
    if (isHere && type.startsWith("im.")) heard.push({ type, payload });
  });
  return { heard, stop };
}

it("belong to those who are in them, and don't exist for anybody else", async () => {
  const id = await talk.group(ann, ben);
  const { id: seq } = await talk.say(ann, id, "hello");
  const message = String(seq);
  for (const [method, path, body] of [
    ["GET", IM.CONVERSATION(id)],
    ["GET", IM.MESSAGES(id)],
    ["GET", IM.PINS(id)],
    ["GET", IM.THREAD(id, message)],
    ["POST", IM.SEND(id), { client_request_id: newId(), content: "x" }],
    ["PATCH", IM.EDIT(id, message), { content: "x" }],
    ["DELETE", IM.RECALL(id, message)],
    ["PUT", IM.REACT(id, message, "👍")],
    ["POST", IM.ADD_MEMBERS(id), { user_ids: [eve.id] }],
  ] as const)
    // the organisation's owner neither
    for (const person of [eve, team.owner])
      expect((await talk.as(person, method, path, body)).status).toBe(404);
  expect((await talk.list(eve)).conversations).toEqual([]);
  expect(backend.messaging.mayHear({ userId: ben.id } as never, IM_CHANNEL.chat(id))).toBe(true);
  expect(backend.messaging.mayHear({ userId: eve.id } as never, IM_CHANNEL.chat(id))).toBe(false);
});

it("take a message once, however often and in how many places it is sent", async () => {
  const id = await talk.direct(ann, ben);
  expect(await talk.direct(ben, ann)).toBe(id);
  const body = { client_request_id: newId(), content: "once" };
  const sent = await Promise.all(
    [1, 2, 3].map(() => talk.need<ChangedMessage>(ann, "POST", IM.SEND(id), body)),
  );
  expect(new Set(sent.map(({ message }) => message.id)).size).toBe(1);
  expect(await talk.words(ben, id)).toEqual(["once"]);
  // nobody can take the place of somebody else's message
  for (const [person, place] of [
    [ben, id],
    [ann, await talk.group(ann, ben)],
  ] as const)
    expect((await talk.as(person, "POST", IM.SEND(place), { ...body, content: "mine" })).status).toBe(400);
});

it("number each change, so that whoever has missed some gets exactly those", async () => {
  const id = await talk.group(ann, ben);
  const { heard, stop } = listen({ chat: id });
  const first = await talk.say(ann, id, "first");
  const second = await talk.say(ben, id, "second", { reply_to_id: first.id });
  const known = await talk.read(ben, id);
  await talk.need(ann, "PATCH", IM.EDIT(id, String(first.id)), { content: "first, better" });
  await talk.need(ben, "PUT", IM.REACT(id, String(first.id), "👍"));
  await talk.need(ben, "PUT", IM.REACT(id, String(first.id), "👍"));
  await talk.need(ann, "PUT", IM.PIN(id, String(second.id)));
  await talk.need(ben, "DELETE", IM.RECALL(id, String(second.id)));
  await talk.say(ann, id, "third");
  stop();

  const numbered = heard.filter(({ payload }) => payload["revision"]);
  const revisions = numbered.map(({ payload }) => payload["revision"] as number);
  expect(revisions).toEqual(revisions.map((_, index) => revisions[0]! + index));
  const missed = await talk.read(ben, id, { since: known.revision });
  expect(missed).toMatchObject({ is_complete: true, revision: revisions.at(-1) });
  expect(missed.messages.map(({ content }) => content)).toEqual(["first, better", "", "third"]);
  expect(missed.messages[0]).toMatchObject({
    reactions: { "👍": [ben.id] },
    reply_count: 1,
    edited_at: expect.any(String),
  });
  const now = await talk.read(ben, id);
  const held = new Map([...known.messages, ...missed.messages].map((message) => [message.id, message]));
  expect([...held.values()]).toEqual(now.messages);
  // somebody who comes from a server that has forgotten begins anew
  expect((await talk.read(ben, id, { since: 1_000 })).is_complete).toBe(false);
});

it("let newcomers read from their coming on, and tell them nothing of before", async () => {
  const id = await talk.group(ann, ben);
  const old = await talk.say(ann, id, "our secret");
  // named twice, and there once
  await talk.need(ben, "POST", IM.ADD_MEMBERS(id), { user_ids: [eve.id, eve.id] });
  const { heard, stop } = listen({ chat: id });
  await talk.need(ann, "PATCH", IM.EDIT(id, String(old.id)), { content: "our old secret" });
  await talk.need(ann, "PUT", IM.PIN(id, String(old.id)));
  const answer = await talk.say(ann, id, "as I said", { reply_to_id: old.id });
  stop();
  expect(JSON.stringify(heard)).not.toContain("secret");
  expect(heard.map(({ type }) => type)).toContain("im.message.changed");

  expect(await talk.words(eve, id)).toEqual(["as I said"]);
  expect(await talk.words(eve, id, { since: 0 })).toEqual(["as I said"]);
  expect(await talk.words(ben, id, { since: 0 })).toContain("our old secret");
  const quoted = async (person: TestPerson) =>
    (await talk.read(person, id)).messages.find((one) => one.id === answer.id)!.reply_to_preview?.content;
  expect([await quoted(ben), await quoted(eve)]).toEqual(["our old secret", undefined]);
  const pins = await talk.need<{ messages: MessageRecord[] }>(eve, "GET", IM.PINS(id));
  expect(pins.messages).toEqual([]);
  const thread = IM.THREAD(id, String(answer.id));
  expect((await talk.need<MessageThread>(eve, "GET", thread)).root.content).toBe("as I said");
  expect((await talk.need<MessageThread>(ben, "GET", thread)).root.content).toBe("our old secret");
  expect((await talk.as(eve, "GET", IM.THREAD(id, String(old.id)))).status).toBe(404);
});

it("count what each person has not read, and tell all of their windows", async () => {
  const id = await talk.group(ann, ben, eve);
  const { heard, stop } = listen(ben);
  const said = [];
  for (const words of ["one", "two", "three"]) said.push(await talk.say(ann, id, words));
  const of = (person: TestPerson) => talk.seen(person, id).then(({ unread_count }) => unread_count);
  expect([await of(ann), await of(ben)]).toEqual([0, 3]);
  expect(await talk.need(ben, "POST", IM.READ(id), { seq: said[1]!.id })).toMatchObject({ unread_count: 1 });
  // positions only grow, and nobody can read ahead
  await talk.need(ben, "POST", IM.READ(id), { seq: said[0]!.id });
  expect(await of(ben)).toBe(1);
  await talk.need(ben, "POST", IM.READ(id), { seq: 9_999 });
  await talk.say(ann, id, "four", { metadata: { mentioned_user_ids: [ben.id, "nobody"] } });
  expect(await talk.seen(ben, id)).toMatchObject({ unread_count: 1, mention_seq: said[2]!.id + 1 });
  // whoever writes has read
  await talk.say(eve, id, "five");
  expect([await of(eve), await of(ben)]).toEqual([0, 2]);
  await expect
    .poll(() => heard.filter(({ type }) => type === "im.unread.update").at(-1)?.payload)
    .toMatchObject({ conversation_id: id, counted: 5, preview: "five" });
  // on its own, or together with the next
  expect(heard.some(({ payload }) => payload["mention"] === true)).toBe(true);
  expect(heard.map(({ type, payload }) => type === "im.unread.update" && payload["read_counted"])).toContain(
    2,
  );
  stop();

  const bell = async () =>
    (await talk.need<NotificationList>(ben, "GET", NOTIFICATIONS.LIST)).notifications.map(({ type }) => type);
  await expect.poll(bell).toContain("im_mention");
  const total = async () => (await talk.list(ben)).total_unread;
  const before = await total();
  await talk.need(ben, "PATCH", IM.MINE(id), { is_muted: true });
  expect(await total()).toBe(before - 2);

  await talk.need(ben, "POST", IM.READ(id), { seq: said[2]!.id + 1 });
  expect(await bell()).not.toContain("im_mention");
  const call = { mentioned_user_ids: [ben.id] };
  const slip = await talk.say(ann, id, "our secret", { metadata: call });
  await expect.poll(bell).toContain("im_mention");
  const edit = (content: string, more: object) =>
    talk.need(ann, "PATCH", IM.EDIT(id, String(slip.id)), { content, ...more });
  await edit("never mind", call);
  const { notifications } = await talk.need<NotificationList>(ben, "GET", NOTIFICATIONS.LIST);
  expect(notifications.find(({ type }) => type === "im_mention")!.body).toBe("never mind");
  await edit("never mind", {});
  expect(await bell()).not.toContain("im_mention");

  // what is recalled waits for nobody, and doesn't call them any more
  const read = (await talk.seen(ben, id)).read_seq;
  const unread = await of(ben);
  const [first, , third] = [
    await talk.say(ann, id, "the first call", { metadata: call }),
    await talk.say(ann, id, "a word"),
    await talk.say(ann, id, "a mistake", { metadata: call }),
  ];
  const recall = (seq: number) => talk.need(ann, "DELETE", IM.RECALL(id, String(seq)));
  await recall(third.id);
  expect(await talk.seen(ben, id)).toMatchObject({ unread_count: unread + 2, mention_seq: first.id });
  const calls = await talk.need<NotificationList>(ben, "GET", NOTIFICATIONS.LIST);
  expect(calls.notifications.find(({ type }) => type === "im_mention")!.body).toBe("the first call");
  await recall(first.id);
  expect(await talk.seen(ben, id)).toMatchObject({
    unread_count: unread + 1,
    mention_seq: 0,
    read_seq: read,
  });
  expect(await bell()).not.toContain("im_mention");
  expect(await talk.need(ben, "POST", IM.READ(id), { seq: read + 1 })).toMatchObject({
    unread_count: unread,
  });

  const receipts = IM.RECEIPTS(id, String(said[2]!.id));
  const { readers, unreaders } = await talk.need<MessageReceipts>(ann, "GET", receipts);
  expect([readers, unreaders].map((people) => people.map(({ user_id }) => user_id))).toEqual([
    expect.arrayContaining([ben.id, eve.id]),
    [],
  ]);
  expect((await talk.as(ben, "GET", receipts)).status).toBe(403);
  const own = (await talk.read(ann, id)).messages.find(({ content }) => content === "four");
  expect(own!.read_receipt).toEqual({ read_count: 2, recipient_count: 2 });
  await talk.say(ann, id, "are you there?", { metadata: call });
  await expect.poll(bell).toContain("im_mention");
  await talk.need(ben, "PATCH", IM.MINE(id), { clear_history: true });
  expect(await bell()).not.toContain("im_mention");
});

it("close to whoever leaves or is put out, at that moment, and the longest member follows a maker", async () => {
  const id = await talk.group(ann, ben, eve);
  await talk.say(ann, id, "hello");
  const out = (person: TestPerson, who: TestPerson) =>
    talk.as(person, "DELETE", IM.REMOVE_MEMBER(id, who.id)).then(({ status }) => status);
  expect([await out(ben, eve), await out(ben, ann)]).toEqual([403, 403]);
  const bell = async () =>
    (await talk.need<NotificationList>(eve, "GET", NOTIFICATIONS.LIST)).notifications.map(({ type }) => type);
  await talk.say(ann, id, "our secret", { metadata: { mentioned_user_ids: [eve.id] } });
  await expect.poll(bell).toContain("im_mention");
  const { heard, stop } = listen(eve);
  expect(await out(ann, eve)).toBe(200);
  stop();
  expect(await bell()).not.toContain("im_mention");
  expect(heard.at(-1)).toMatchObject({
    type: "im.member.left",
    payload: { conversation_id: id, user_id: eve.id, member_count: 2 },
  });
  expect((await talk.as(eve, "GET", IM.MESSAGES(id))).status).toBe(404);
  expect(await out(ann, ann)).toBe(200);
  expect(await talk.seen(ben, id)).toMatchObject({ my_role: 3, member_count: 1 });
  expect(await out(ben, ben)).toBe(200);
});

it("stay readable for the other person when somebody has left the organization, and go on when they are back", async () => {
  const kim = await team.add("editor");
  const [direct, group] = [await talk.direct(ann, kim), await talk.group(kim, ann)];
  await talk.say(kim, direct, "bye");
  await talk.say(kim, group, "bye all");
  await backend.request("POST", ORGANIZATION.LEAVE(team.id), { token: kim.token });
  expect(await talk.words(ann, direct)).toEqual(["bye"]);
  expect(await talk.seen(ann, direct)).toMatchObject({
    can_send: false,
    dm_peer_membership_status: "removed",
  });
  const send = { client_request_id: newId(), content: "wait" };
  expect((await talk.as(ann, "POST", IM.SEND(direct), send)).code).toBe("READ_ONLY");
  for (const id of [direct, group]) expect((await talk.as(kim, "GET", IM.MESSAGES(id))).status).toBe(404);
  expect(await talk.seen(ann, group)).toMatchObject({ my_role: 3, member_count: 1 });

  await team.add("viewer", kim);
  expect(await talk.direct(kim, ann)).toBe(direct);
  await talk.say(ann, direct, "welcome back");
  expect(await talk.words(kim, direct)).toEqual(["bye", "welcome back"]);
  expect((await talk.as(kim, "GET", IM.MESSAGES(group))).status).toBe(404);
});

it("are between equals where two people talk, whatever their roles in the organization", async () => {
  const id = await talk.direct(team.owner, ann);
  const { id: seq } = await talk.say(ann, id, "I don't think so");
  expect(await talk.seen(team.owner, id)).toMatchObject({ my_role: 1 });
  expect((await talk.as(team.owner, "DELETE", IM.RECALL(id, String(seq)))).status).toBe(403);
});

it("refuse what goes too far, with the reason", async () => {
  const id = await talk.group(ann, ben);
  const said = String((await talk.say(ann, id, "hi")).id);
  const bens = String((await talk.say(ben, id, "ho")).id);
  const send = (more: object) => ({ client_request_id: newId(), ...more });
  const codeOf = async (person: TestPerson, method: string, path: string, body?: object) =>
    (await talk.as(person, method, path, body)).code;
  for (const [person, method, path, body, code] of [
    [ann, "POST", IM.SEND(id), send({ content: "x".repeat(IM_LIMITS.content + 1) }), "MESSAGE_TOO_LONG"],
    [ann, "POST", IM.SEND(id), send({ content: "  " }), "VALIDATION_ERROR"],
    [ann, "POST", IM.SEND(id), send({ content: "x", reply_to_id: 999 }), "NOT_FOUND"],
    [ann, "POST", IM.SEND(id), send({ message_type: 5, content: "joined" }), "VALIDATION_ERROR"],
    [
      ann,
      "POST",
      IM.SEND(id),
      send({ message_type: 4, metadata: { card: { type: "session_share_v2" } } }),
      "VALIDATION_ERROR",
    ],
    [ben, "PATCH", IM.EDIT(id, said), { content: "no" }, "PERMISSION_DENIED"],
    [ben, "DELETE", IM.RECALL(id, said), undefined, "PERMISSION_DENIED"],
    [ben, "PATCH", IM.UPDATE(id), { name: "Mine" }, "PERMISSION_DENIED"],
    [ben, "PUT", IM.REACT(id, said, "nope"), undefined, "VALIDATION_ERROR"],
    [ann, "PUT", IM.PIN(id, "1"), undefined, "NOT_FOUND"],
    [ann, "PUT", IM.HAND_OVER(id), { user_id: ann.id }, "NOT_FOUND"],
    [ann, "POST", IM.DIRECT, { organization_id: team.id, user_id: ann.id }, "VALIDATION_ERROR"],
    [ann, "POST", IM.ADD_MEMBERS(id), { user_ids: ["nobody"] }, "NOT_FOUND"],
  ] as const)
    expect([path, body, await codeOf(person, method, path, body)]).toEqual([path, body, code]);

  backend.skip(IM_LIMITS.recallHours * HOUR + 1_000);
  for (const person of [ann, ben]) await backend.renewToken(person);
  expect(await codeOf(ben, "DELETE", IM.RECALL(id, bens))).toBe("RECALL_TIMEOUT");
  // whoever made the group keeps it tidy, and learns no more than they have read
  const recalled = await talk.need<RecalledMessage>(ann, "DELETE", IM.RECALL(id, bens));
  expect(recalled).toMatchObject({
    recalled_content: null,
    message: { is_deleted: true, content: "", metadata: { recalled_by: { id: ann.id } } },
  });
  const preview = async () => (await talk.seen(ben, id)).last_message_preview;
  expect(await preview()).toBe("hi");
  await talk.say(ann, id, "***");
  expect(await preview()).toBe("***");
});

it("are read in pages, from wherever somebody jumps to", async () => {
  const id = await talk.group(ann, ben);
  for (let number = 1; number <= 120; number++) await talk.say(ann, id, String(number));
  const numbersIn = ({ messages }: MessagePage) => [messages[0]!.content, messages.at(-1)!.content];
  const newest = await talk.read(ben, id);
  expect([...numbersIn(newest), newest.has_more]).toEqual(["71", "120", true]);
  const older = await talk.read(ben, id, { before: newest.messages[0]!.id });
  expect([...numbersIn(older), older.has_more]).toEqual(["21", "70", true]);
  const around = await talk.read(ben, id, { around: older.messages[0]!.id });
  expect(around.messages.some(({ content }) => content === "21")).toBe(true);
  expect(around).toMatchObject({ has_more: false, has_newer: true });
  await talk.need(ben, "PATCH", IM.MINE(id), { clear_history: true });
  expect([await talk.words(ben, id), (await talk.words(ann, id)).length]).toEqual([[], 50]);
  // what stands above a recalled message is the last word again, but not for whoever has cleared it away
  const windows = [listen(ann), listen(ben)];
  await talk.need(ann, "DELETE", IM.RECALL(id, String((await talk.say(ann, id, "slip")).id)));
  const previews = windows.map(({ heard, stop }) => {
    stop();
    return heard.findLast(({ type }) => type === "im.conversation.updated")?.payload["last_message_preview"];
  });
  expect(previews).toEqual(["120", ""]);
});

it("go with their organization", async () => {
  const other = await backend.createTeam(ann);
  const theirs = createTalk(backend, other.id);
  const id = await theirs.group(ann);
  await theirs.say(ann, id, "soon gone");
  await talk.need(ann, "DELETE", ORGANIZATION.DELETE(other.id));
  expect((await talk.as(ann, "GET", IM.MESSAGES(id))).status).toBe(404);
});
