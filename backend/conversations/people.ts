import {
  type AgentToBring,
  CONVERSATION_TYPE,
  type ConversationUpdate,
  IM_LIMITS,
  MEMBER_ROLE,
  type MembershipChange,
  type SystemNote,
} from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import { requireAgentRight } from "../agents/rights.ts";
import type { Backend } from "../core/backend.ts";
import type { SpacePeople } from "../core/conversationDesk.ts";
import { failure } from "../core/failure.ts";
import { inSlices } from "../core/slices.ts";
import { isoTime } from "../core/time.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { ownsWorkspace } from "../workspaces/rights.ts";
import { conversationRecords, seenBy } from "./conversationRecords.ts";
import { conversationFailure } from "./failures.ts";
import { addNote } from "./messageLog.ts";
import type { ConversationRow, MemberRow } from "./schema.ts";
import { roleOf, type Seat } from "./seats.ts";

/** Somebody, and the organisation under which they have the conversation. */
export interface Person {
  userId: string;
  organizationId: string;
}

const MOST_NAMED = 10;

/** The one conversation of these two, for ever. Those of different organisations talk in none. */
export function openDirect(backend: Backend, me: Person, other: Person): string {
  const { db, events } = backend;
  const people = [me, other];
  const key = people
    .map(({ userId, organizationId }) => `${userId}@${organizationId}`)
    .toSorted()
    .join(" ");
  const known = db.get<{
    no: number;
    id: string;
  }>`SELECT no, id FROM conversations WHERE direct_key = ${key}`;
  if (known) {
    // one of them may have been away, and their windows still say so
    const [record] = conversationRecords(backend, me.userId, seenBy(db, me.userId, [known.no]));
    const { can_send, dm_peer_membership_status } = record!;
    const payload = {
      conversation_id: known.id,
      organization_id: me.organizationId,
      can_send,
      dm_peer_membership_status,
    };
    events.publish({ type: "im.conversation.updated", payload, audience: { userId: me.userId } });
    return known.id;
  }
  return db.transaction(() => {
    const { no, id } = insertConversation(backend, {
      type: CONVERSATION_TYPE.DIRECT,
      organizationId: me.organizationId === other.organizationId ? me.organizationId : null,
      createdBy: me.userId,
      directKey: key,
    });
    insertPeople(backend, no, people, { seesAll: true });
    countMembers(db, no);
    // the other one learns of it by the first message
    tellNew(backend, no, [me.userId]);
    return id;
  });
}

export interface NewGroup {
  maker: Person;
  name: string;
  people: readonly Person[];
  agents?: readonly AgentToBring[];
  requestId: string;
}

/** The same request again answers the same group. */
export function createGroup(
  backend: Backend,
  { maker, name, people, agents = [], requestId }: NewGroup,
): string {
  const { db } = backend;
  const requestKey = `${maker.userId}/${requestId}`;
  const known = db.get<{ id: string }>`SELECT id FROM conversations WHERE request_key = ${requestKey}`;
  if (known) return known.id;
  const others = [...new Map(people.map((person) => [person.userId, person])).values()].filter(
    ({ userId }) => userId !== maker.userId,
  );
  const isInside = others.every(({ organizationId }) => organizationId === maker.organizationId);
  return db.transaction(() => {
    const { no, id } = insertConversation(backend, {
      type: CONVERSATION_TYPE.GROUP,
      organizationId: isInside ? maker.organizationId : null,
      createdBy: maker.userId,
      name,
      requestKey,
    });
    insertPeople(backend, no, [maker, ...others], { seesAll: true });
    db.run`UPDATE conversation_members SET is_maker = 1 WHERE no = ${no} AND member_id = ${maker.userId}`;
    insertAgents(backend, findConversation(db, no)!, maker, agents);
    countMembers(db, no);
    addNote(backend, no, noteOf(backend, "created", maker));
    tellNew(
      backend,
      no,
      [maker, ...others].map(({ userId }) => userId),
    );
    return id;
  });
}

/** Answers who came, and who was there already. */
export function addMembers(
  backend: Backend,
  { conversation, member, userId }: Seat,
  people: readonly Person[],
  agents: readonly AgentToBring[],
): { added: string[]; skipped: string[] } {
  const { db } = backend;
  const { no } = conversation;
  if (conversation.type !== CONVERSATION_TYPE.GROUP || (conversation.space_id && people.length > 0))
    throw failure("PERMISSION_DENIED");
  const me = { userId, organizationId: member.organization_id };
  return db.transaction(() => {
    const there = new Set(membersOf(db, no).map(({ member_id }) => member_id));
    const skipped = people.filter((person) => there.has(person.userId)).map((person) => person.userId);
    const newcomers = people.filter((person) => !there.has(person.userId));
    insertPeople(backend, no, newcomers, { seesAll: false });
    insertAgents(backend, conversation, me, agents);
    countMembers(db, no);
    const added = [...newcomers.map((person) => person.userId), ...agents.map(({ agent_id }) => agent_id)];
    if (added.length === 0) return { added, skipped };
    addNote(backend, no, noteOf(backend, "joined", me, namesOf(backend, no, added)));
    tellNew(
      backend,
      no,
      newcomers.map((person) => person.userId),
    );
    tellMembership(backend, no, "im.member.joined", added);
    return { added, skipped };
  });
}

/** Oneself, or somebody below; an agent goes by whoever brought it, too. */
export function removeFromGroup(backend: Backend, seat: Seat, memberId: string) {
  const { db } = backend;
  const { conversation, userId, role } = seat;
  const { no } = conversation;
  const gone = membersOf(db, no).find(({ member_id }) => member_id === memberId);
  if (!gone) throw failure("NOT_FOUND");
  const isSelf = memberId === userId;
  const isOwnAgent = gone.brought_by === userId;
  const isProjects = conversation.space_id !== null && !gone.is_agent;
  if (conversation.type !== CONVERSATION_TYPE.GROUP || isProjects) throw failure("PERMISSION_DENIED");
  if (!isSelf && !isOwnAgent && role < MEMBER_ROLE.ADMIN) throw failure("PERMISSION_DENIED");
  if (!isSelf && !gone.is_agent && rankOf(backend, conversation, gone) >= role)
    throw failure("PERMISSION_DENIED");

  db.transaction(() => {
    const me = { userId, organizationId: seat.member.organization_id };
    const names = namesOf(backend, no, [memberId]);
    const left = takeOut(db, no, memberId);
    if (settleAfterLeaving(backend, no)) {
      addNote(backend, no, isSelf ? noteOf(backend, "left", me) : noteOf(backend, "removed", me, names));
      tellMembership(backend, no, "im.member.left", left, gone.is_agent ? [] : [memberId]);
    } else tellGone(backend, conversation, [memberId]);
  });
}

/**
 * Somebody belongs to an organisation no longer: its groups are closed to them at that moment. What the others are told
 * of it may take a while. Their direct conversations stay, for the other person, and for the day they come back.
 */
export function leaveOrganization(backend: Backend, { userId, organizationId }: Person) {
  const { db } = backend;
  const seats = db.all<ConversationRow>`SELECT conversations.* FROM conversation_members
    JOIN conversations USING (no)
    WHERE conversation_members.organization_id = ${organizationId} AND member_id = ${userId}`;
  const groups = seats.filter(({ type }) => type === CONVERSATION_TYPE.GROUP);
  const left = new Map(groups.map(({ no }) => [no, takeOut(db, no, userId)]));
  const me = { userId, organizationId };
  db.afterCommit(() => {
    const steps = function* () {
      for (const { no, id, type } of seats) {
        if (type === CONVERSATION_TYPE.DIRECT) tellAway(backend, no, id, userId);
        else
          db.transaction(() => {
            if (!settleAfterLeaving(backend, no)) return;
            addNote(backend, no, noteOf(backend, "left", me));
            tellMembership(backend, no, "im.member.left", left.get(no)!);
          });
        yield;
      }
    };
    inSlices(steps()).catch((error: unknown) =>
      console.error("[backend] people could not be told who left their conversations:", error),
    );
  });
}

/**
 * The conversation of a project, whose people are always the project's, and read all of it. Made at its first opening:
 * `create` says that this is one.
 */
export function keepWithSpace(
  backend: Backend,
  { spaceId, organizationId, name, userIds }: SpacePeople,
  { create }: { create: boolean },
): string | null {
  const { db } = backend;
  return db.transaction(() => {
    const known = db.get<ConversationRow>`SELECT * FROM conversations WHERE space_id = ${spaceId}`;
    if (!known && !create) return null;
    const { no, id } =
      known ??
      insertConversation(backend, {
        type: CONVERSATION_TYPE.GROUP,
        organizationId,
        createdBy: "",
        name,
        spaceId,
      });
    if (known && known.name !== name) rename(backend, known, name);
    const there = membersOf(db, no).filter(({ is_agent }) => !is_agent);
    const newcomers = userIds.filter((userId) => !there.some(({ member_id }) => member_id === userId));
    const gone = there.map(({ member_id }) => member_id).filter((userId) => !userIds.includes(userId));
    if (newcomers.length + gone.length === 0) return id;
    insertPeople(
      backend,
      no,
      newcomers.map((userId) => ({ userId, organizationId })),
      { seesAll: true },
    );
    const left = gone.flatMap((userId) => takeOut(db, no, userId));
    countMembers(db, no);
    tellNew(backend, no, newcomers);
    if (known && newcomers.length > 0) tellMembership(backend, no, "im.member.joined", newcomers);
    if (left.length > 0) tellMembership(backend, no, "im.member.left", left, gone);
    return id;
  });
}

/** For all who are in it. */
export function rename(backend: Backend, { no, id }: ConversationRow, name: string, by?: Person) {
  const { db } = backend;
  db.run`UPDATE conversations SET name = ${name} WHERE no = ${no}`;
  if (by) addNote(backend, no, { ...noteOf(backend, "renamed", by), name });
  tellUpdate(backend, no, { conversation_id: id, name });
}

/** Tells all people of a conversation what is another now, which is the same for each of them. */
export function tellUpdate(
  { db, events }: Backend,
  no: number,
  changes: Omit<ConversationUpdate, "organization_id">,
) {
  const people = membersOf(db, no).filter(({ is_agent }) => !is_agent);
  for (const [organization_id, alike] of Map.groupBy(people, (person) => person.organization_id)) {
    const audience = { userIds: alike.map(({ member_id }) => member_id) };
    const payload = { ...changes, organization_id };
    db.afterCommit(() => events.publish({ type: "im.conversation.updated", payload, audience }));
  }
}

export const membersOf = (db: Backend["db"], no: number) =>
  db.all<MemberRow>`SELECT * FROM conversation_members WHERE no = ${no}`;

const findConversation = (db: Backend["db"], no: number) =>
  db.get<ConversationRow>`SELECT * FROM conversations WHERE no = ${no}`;

interface NewConversation {
  type: number;
  organizationId: string | null;
  createdBy: string;
  name?: string;
  directKey?: string;
  requestKey?: string;
  spaceId?: string;
}

function insertConversation({ db, now }: Backend, conversation: NewConversation): ConversationRow {
  const { type, organizationId, createdBy, name = "", directKey, requestKey, spaceId } = conversation;
  const time = isoTime(now());
  return db.get<ConversationRow>`INSERT INTO conversations (id, organization_id, type, name, space_id, direct_key,
      request_key, created_by, last_message_at, created_at)
    VALUES (${newId(now())}, ${organizationId}, ${type}, ${name}, ${spaceId ?? null}, ${directKey ?? null},
      ${requestKey ?? null}, ${createdBy}, ${time}, ${time})
    RETURNING *`!;
}

/** Newcomers read from their coming on, unless they see all. */
function insertPeople(
  { db, now }: Backend,
  no: number,
  people: readonly Person[],
  { seesAll }: { seesAll: boolean },
) {
  if (people.length === 0) return;
  const { last_seq, counted, people: there } = findConversation(db, no)!;
  if (there + people.length > IM_LIMITS.people) throw conversationFailure("GROUP_FULL");
  const time = isoTime(now());
  const first = seesAll ? 0 : last_seq;
  for (const { userId, organizationId } of people)
    db.run`INSERT INTO conversation_members (no, member_id, organization_id, joined_at, from_seq, read_seq,
        read_counted)
      VALUES (${no}, ${userId}, ${organizationId}, ${time}, ${first}, ${last_seq}, ${counted})`;
  if (first > 0) db.run`UPDATE conversations SET joined_seq = ${first} WHERE no = ${no}`;
}

/** Each by whoever brings it, with one of their own workspaces. */
function insertAgents(
  backend: Backend,
  { no, organization_id, agents: there, last_seq }: ConversationRow,
  { userId, organizationId }: Person,
  agents: readonly AgentToBring[],
) {
  const { db, now } = backend;
  if (agents.length === 0) return;
  if (!organization_id) throw conversationFailure("AGENTS_STAY_INSIDE");
  if (there + agents.length > IM_LIMITS.agents) throw conversationFailure("GROUP_FULL");
  for (const { agent_id, workspace_id } of agents) {
    const agent = db.get`SELECT 1 FROM agents WHERE id = ${agent_id} AND organization_id = ${organization_id}
      AND is_active = 1`;
    if (!agent) throw failure("NOT_FOUND");
    requireAgentRight(backend, userId, "use", { organization_id });
    requireOwnWorkspace(backend, { userId, organizationId }, workspace_id);
    const isNew = db.run`INSERT OR IGNORE INTO conversation_members (no, member_id, organization_id, is_agent,
        joined_at, from_seq, read_seq, read_counted, brought_by, workspace_id)
      VALUES (${no}, ${agent_id}, ${organizationId}, 1, ${isoTime(now())}, ${last_seq}, ${last_seq}, 0, ${userId},
        ${workspace_id})`;
    if (!isNew) throw conversationFailure("AGENT_ALREADY_THERE");
  }
}

/** An agent works in a folder of whoever brought it. */
export function requireOwnWorkspace(
  backend: Backend,
  { userId, organizationId }: Person,
  workspaceId: string,
) {
  const { db } = backend;
  const isThere = db.get`SELECT 1 FROM workspaces WHERE id = ${workspaceId} AND is_archived = 0
    AND organization_id = ${organizationId}`;
  if (!isThere || !ownsWorkspace(backend, userId, workspaceId)) throw failure("NOT_FOUND");
}

function countMembers(db: Backend["db"], no: number) {
  db.run`UPDATE conversations SET
      people = (SELECT count(*) FROM conversation_members WHERE no = ${no} AND is_agent = 0),
      agents = (SELECT count(*) FROM conversation_members WHERE no = ${no} AND is_agent = 1)
    WHERE no = ${no}`;
}

/** With the agents that they brought; answers who left. */
const takeOut = (db: Backend["db"], no: number, memberId: string): string[] =>
  db.all<{ member_id: string }>`DELETE FROM conversation_members
    WHERE no = ${no} AND (member_id = ${memberId} OR brought_by = ${memberId})
    RETURNING member_id`.map(({ member_id }) => member_id);

/** The longest member follows the maker. Without people a group ends, which answers false. */
function settleAfterLeaving({ db }: Backend, no: number): boolean {
  countMembers(db, no);
  const conversation = findConversation(db, no);
  if (!conversation) return false;
  if (conversation.people === 0 && !conversation.space_id) {
    db.run`DELETE FROM conversations WHERE no = ${no}`;
    return false;
  }
  db.run`UPDATE conversation_members SET is_maker = 1 WHERE no = ${no}
    AND ${conversation.space_id} IS NULL
    AND NOT EXISTS (SELECT 1 FROM conversation_members WHERE no = ${no} AND is_maker = 1)
    AND member_id = (SELECT member_id FROM conversation_members WHERE no = ${no} AND is_agent = 0
      ORDER BY joined_at, member_id LIMIT 1)`;
  return true;
}

function rankOf({ sessions }: Backend, { organization_id }: ConversationRow, member: MemberRow): number {
  return roleOf(member, organization_id && sessions.roleIn(organization_id, member.member_id));
}

/** What the system says in the conversation. */
export function noteOf(
  { db }: Backend,
  event: SystemNote["event"],
  { userId, organizationId }: Person,
  members: readonly { id: string; name: string }[] = [],
): SystemNote {
  const others = members.length - MOST_NAMED;
  return {
    event,
    user_id: userId,
    user_name: profilesIn(db, organizationId, [userId])[0]?.nickname ?? "",
    ...(members.length > 0 && { members: members.slice(0, MOST_NAMED) }),
    ...(others > 0 && { others }),
  };
}

function namesOf({ db }: Backend, no: number, ids: readonly string[]): { id: string; name: string }[] {
  const list = JSON.stringify(ids.slice(0, MOST_NAMED));
  const named = new Map(
    db.all<{ id: string; name: string }>`SELECT member_id AS id,
        coalesce(agents.name, members.nickname, users.nickname, '') AS name
      FROM conversation_members AS one
      LEFT JOIN agents ON is_agent = 1 AND agents.id = member_id
      LEFT JOIN members ON members.organization_id = one.organization_id AND members.user_id = member_id
      LEFT JOIN users ON users.id = member_id
      WHERE no = ${no} AND member_id IN (SELECT value FROM json_each(${list}))`.map(({ id, name }) => [
      id,
      name,
    ]),
  );
  return ids.map((id) => ({ id, name: named.get(id) ?? "" }));
}

/** Those for whom it looks the same get the same. */
export function tellNew(backend: Backend, no: number, userIds: readonly string[]) {
  const { db, events, sessions } = backend;
  const conversation = findConversation(db, no)!;
  const newcomers = membersOf(db, no).filter(({ member_id }) => userIds.includes(member_id));
  const isDirect = conversation.type === CONVERSATION_TYPE.DIRECT;
  const kindOf = (member: MemberRow) =>
    isDirect
      ? member.member_id
      : `${member.organization_id} ${rankOf({ sessions } as Backend, conversation, member)}`;
  for (const alike of Map.groupBy(newcomers, kindOf).values()) {
    const [member] = alike as [MemberRow];
    const [record] = conversationRecords(backend, member.member_id, [{ conversation, member }]);
    const audience = { userIds: alike.map(({ member_id }) => member_id) };
    db.afterCommit(() => events.publish({ type: "im.conversation.new", payload: { ...record! }, audience }));
  }
}

/** Everybody in it, and those whom it concerns. */
function tellMembership(
  { db, events }: Backend,
  no: number,
  type: "im.member.joined" | "im.member.left",
  ids: readonly string[],
  alsoTo: readonly string[] = [],
) {
  const { id, people, agents } = findConversation(db, no)!;
  const there = membersOf(db, no).flatMap(({ is_agent, member_id }) => (is_agent ? [] : [member_id]));
  const payload: MembershipChange = {
    conversation_id: id,
    user_id: ids[0]!,
    user_ids: [...ids],
    member_count: people + agents,
  };
  const audience = { userIds: [...there, ...alsoTo] };
  db.afterCommit(() => events.publish({ type, payload: { ...payload }, audience }));
}

/** The conversation is no more. */
function tellGone({ db, events }: Backend, { id }: ConversationRow, userIds: readonly string[]) {
  const payload = { conversation_id: id, user_id: userIds[0]!, user_ids: [...userIds], member_count: 0 };
  db.afterCommit(() => events.publish({ type: "im.member.left", payload, audience: { userIds } }));
}

/** The other person can go on reading, but writes to nobody. */
function tellAway({ db, events }: Backend, no: number, id: string, goneId: string) {
  const other = membersOf(db, no).find(({ member_id }) => member_id !== goneId);
  if (!other) return;
  const payload = {
    conversation_id: id,
    organization_id: other.organization_id,
    can_send: false,
    dm_peer_membership_status: "removed",
  };
  events.publish({ type: "im.conversation.updated", payload, audience: { userId: other.member_id } });
}
