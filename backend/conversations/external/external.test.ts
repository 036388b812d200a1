/*
 * Runs contacts between two organisations from end to end, by requests against one backend that
 * all the tests share. The helpers build on each other: two firms are made with an owner each, one
 * owner searches for the other by phone and invites them, and the other accepts. Every test makes
 * firms of its own, so that neither contacts nor the hourly limit on searches reach from one test
 * into another.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import {
  type ConversationWithMembers,
  EXTERNAL_CONTACT,
  type ExternalContactRecord,
  type ExternalInvitationRecord,
  IM,
} from "#protocol/api/im.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { withQuery } from "#protocol/api/path.ts";
import { newId } from "#protocol/ids.ts";
import { startTestBackend, type TestBackend, type TestPerson } from "../../testing.ts";
import { createTalk } from "../testing.ts";

interface Contacts {
  contacts: ExternalContactRecord[];
  invitations: ExternalInvitationRecord[];
}

/** Somebody, and the organisation that they speak for. */
type Side = readonly [person: TestPerson, organizationId: string];

let backend: TestBackend;
// `void` keeps the hook from returning the backend, as Vitest takes a function returned here for a
// teardown.
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

/**
 * The contact routes read from the body under which organisation somebody acts, and check that
 * they belong to it.
 */
const ask = <Data>([person, organization_id]: Side, path: string, body: object = {}) =>
  backend.request<Data>("POST", path, { token: person.token, body: { organization_id, ...body } });

async function read([person, organization_id]: Side): Promise<Contacts> {
  const path = withQuery(EXTERNAL_CONTACT.LIST, { organization_id });
  return (await backend.request<Contacts>("GET", path, { token: person.token })).data!;
}

async function twoFirms() {
  const [here, there] = [await backend.createTeam(), await backend.createTeam()];
  const [ann, ben] = [[here.owner, here.id] as const, [there.owner, there.id] as const];
  return { here, there, ann, ben };
}

/**
 * What the search returns as `user_id` is a ticket made out to the sender, not the id of a user,
 * so it has to be passed on as it came. Each call uses up one of the sender's ten searches an
 * hour.
 */
async function invite(from: Side, to: Side, note = "") {
  const found = await ask<{ user_id: string }>(from, EXTERNAL_CONTACT.DISCOVER, { phone: to[0].phone });
  return ask<ExternalInvitationRecord>(from, EXTERNAL_CONTACT.INVITE, { user_id: found.data!.user_id, note });
}

/**
 * Gives both rows of the contact. Their ids differ, and each person can change the contact only by
 * the id of their own row.
 */
async function connected() {
  const firms = await twoFirms();
  const { data } = await invite(firms.ann, firms.ben);
  await ask(firms.ben, EXTERNAL_CONTACT.RESOLVE(data!.invitation_id, "accept"));
  const [contact] = (await read(firms.ann)).contacts;
  return { ...firms, contact: contact!, contactOfBen: (await read(firms.ben)).contacts[0]! };
}

test("whoever invites by number learns who it is only when they accept", async () => {
  const { ann, ben } = await twoFirms();
  const sent = await invite(ann, ben, "We met in Hamburg");
  expect(sent.data).toMatchObject({
    display_name: ben[0].phone,
    peer_user_id: "",
    peer_organization_name: "",
  });
  // Looks through the whole answer, so that Ben's id can't slip out in a field that the record
  // above doesn't check.
  expect(JSON.stringify(await read(ann))).not.toContain(ben[0].id);
  const [invitation] = (await read(ben)).invitations;
  expect(invitation).toMatchObject({
    direction: "incoming",
    peer_user_id: ann[0].id,
    peer_organization_id: ann[1],
    note: "We met in Hamburg",
  });
  // Ben isn't a member of Ann's firm, so he can't answer in its name. The invitation has to stay
  // open after this, as the next step answers it.
  const sameFirm = await ask([ben[0], ann[1]], EXTERNAL_CONTACT.RESOLVE(invitation!.invitation_id, "accept"));
  expect(sameFirm.status).toBe(403);

  // Whichever request deletes the invitation first gets 200, and the other no longer finds it and
  // gets 409. The statuses are sorted because either may win.
  const answers = await Promise.all([
    ask(ben, EXTERNAL_CONTACT.RESOLVE(invitation!.invitation_id, "accept")),
    ask(ann, EXTERNAL_CONTACT.RESOLVE(invitation!.invitation_id, "cancel")),
  ]);
  expect(answers.map(({ status }) => status).toSorted()).toEqual([200, 409]);
});

test("numbers can't be tried out, and one's own isn't somebody else's", async () => {
  const { ann } = await twoFirms();
  const discover = (phone: string) => ask(ann, EXTERNAL_CONTACT.DISCOVER, { phone });
  expect(await discover(ann[0].phone)).toMatchObject({ status: 409, code: "OWN_NUMBER" });
  expect((await discover("138")).status).toBe(404);
  // One's own number has already cost a search, while "138" is no valid number and cost none. Nine
  // of the ten are left, so the tenth try here gets 429.
  const tries = [];
  for (let number = 0; number < 10; number++) tries.push((await discover(`1990000000${number}`)).status);
  expect(tries).toEqual([...Array<number>(9).fill(404), 429]);
  // A real user id is no ticket, so knowing one isn't enough to invite somebody.
  const guess = { user_id: ann[0].id };
  expect((await ask(ann, EXTERNAL_CONTACT.INVITE, guess)).status).toBe(404);
});

test("people of two organisations write to each other until one of them doesn't want it any more", async () => {
  const { ann, ben, contact, contactOfBen, here } = await connected();
  const talk = createTalk(backend, here.id);
  const opened = await ask<{ conversation_id: string }>(ann, IM.DIRECT, {
    external_contact_id: contact.contact_id,
  });
  const id = opened.data!.conversation_id;
  await talk.say(ann[0], id, "Hello");
  // Ben sees the conversation under his own organisation, though Ann opened it under hers.
  const seen = await talk.need<ConversationWithMembers>(ben[0], "GET", IM.CONVERSATION(id));
  expect(seen).toMatchObject({
    organization_id: ben[1],
    is_external: true,
    can_send: true,
    name: contactOfBen.display_name,
  });
  expect(seen.members.find(({ user_id }) => user_id === ann[0].id)).toMatchObject({
    username: "",
    organization_name: contactOfBen.peer_organization_name,
  });

  const write = ([person]: Side) =>
    backend.request("POST", IM.SEND(id), {
      token: person.token,
      body: { client_request_id: newId(), content: "Are you there?" },
    });
  const change = (action: "block" | "unblock" | "remove") =>
    ask(ben, EXTERNAL_CONTACT.CHANGE(contactOfBen.contact_id, action));
  // The block is set on Ben's row alone. Ann's standing becomes "refused" and Ben's "blocked",
  // hence the different codes for the same conversation.
  await change("block");
  expect(await write(ann)).toMatchObject({ status: 403, code: "BLOCKED" });
  expect((await talk.as(ann[0], "PUT", IM.REACT(id, "1", "👍"))).code).toBe("BLOCKED");
  expect(await write(ben)).toMatchObject({ status: 403, code: "NOT_A_CONTACT" });
  // Ann isn't told beforehand that she is blocked: she learns it only from a failed attempt.
  expect(await talk.seen(ann[0], id)).toMatchObject({ can_send: true });
  expect(await talk.seen(ben[0], id)).toMatchObject({ can_send: false });
  await change("unblock");
  expect((await write(ann)).status).toBe(200);

  // Removing marks the rows of both as parted, so Ann loses the contact as well, without having
  // done anything.
  await change("remove");
  expect(await talk.seen(ann[0], id)).toMatchObject({ can_send: false });
  expect((await read(ann)).contacts).toEqual([]);
  // Accepting again revives the two old rows instead of adding new ones, and the old conversation
  // goes on. "Are you there?" is in it once, as the refused attempts left nothing behind.
  const again = await invite(ann, ben);
  await ask(ben, EXTERNAL_CONTACT.RESOLVE(again.data!.invitation_id, "accept"));
  expect(await talk.words(ben[0], id)).toEqual(["Hello", "Are you there?"]);
  expect((await write(ann)).status).toBe(200);
});

test("a group that takes in somebody from elsewhere lies in no organisation any more", async () => {
  const { ann, ben, contact, here, there } = await connected();
  const talk = createTalk(backend, here.id);
  const [admin, colleague] = [await here.add("admin"), await here.add("viewer")];
  const id = await talk.group(colleague, ann[0], admin);
  expect(await talk.seen(admin, id)).toMatchObject({ my_role: 2, is_external: false });
  const strangers = { external_contact_ids: [contact.contact_id] };
  // The contact is Ann's. Her colleague can't use its id, though they are in the same firm and
  // group.
  expect((await talk.as(colleague, "POST", IM.ADD_MEMBERS(id), strangers)).status).toBe(404);
  await talk.need(ann[0], "POST", IM.ADD_MEMBERS(id), strangers);
  // The admin's role falls from 2 to 1 as soon as Ben joins, though nobody changed it.
  expect(await talk.seen(admin, id)).toMatchObject({ my_role: 1, is_external: true });
  expect((await createTalk(backend, there.id).list(ben[0])).conversations).toHaveLength(1);

  // Ben goes with his firm, but the group stays for the three from the other one.
  await backend.request("DELETE", ORGANIZATION.DELETE(there.id), { token: ben[0].token });
  expect((await talk.need<ConversationWithMembers>(admin, "GET", IM.CONVERSATION(id))).members).toHaveLength(
    3,
  );
});

test("a group is handed over by whoever looks after it", async () => {
  const { here, ann } = await twoFirms();
  const talk = createTalk(backend, here.id);
  const [maker, heir] = [await here.add("viewer"), await here.add("viewer")];
  const id = await talk.group(maker, heir, ann[0]);
  const handOver = (person: TestPerson, user_id: string) =>
    talk.as(person, "PUT", IM.HAND_OVER(id), { user_id });
  // Ann owns the firm, but that doesn't let her take over a group that somebody else made.
  expect((await handOver(ann[0], ann[0].id)).status).toBe(403);
  expect((await handOver(maker, heir.id)).status).toBe(200);
  expect([await talk.seen(maker, id), await talk.seen(heir, id)]).toMatchObject([
    { my_role: 1 },
    { my_role: 3 },
  ]);
});
