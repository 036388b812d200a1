import { type AgentToBring, CONVERSATION_TYPE, MEMBER_ROLE } from "#protocol/api/im.ts";
import { newId } from "#protocol/ids.ts";
import { requireAllowance } from "../billing/allowance.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { inSlices } from "../core/slices.ts";
import { isoTime } from "../core/time.ts";
import { tellGone, tellMembership, tellNew, tellPeer, tellUpdate } from "./changes.ts";
import { addNote } from "./messageLog.ts";
import { namesOf, noteOf } from "./notes.ts";
import {
  countMembers,
  directKey,
  findConversation,
  insertAgents,
  insertPeople,
  membersOf,
  type Person,
  rankOf,
  settleAfterLeaving,
  takeOut,
} from "./people.ts";
import { conversationFailure } from "./failures.ts";
import type { ConversationRow } from "./schema.ts";
import type { Seat } from "./seats.ts";

/** The one conversation of these two, for ever. Those of different organisations talk in none. */
export function openDirect(backend: Backend, me: Person, other: Person): string {
  const { db } = backend;
  const people = [me, other];
  const key = directKey(me, other);
  const known = db.get<{
    no: number;
    id: string;
  }>`SELECT no, id FROM conversations WHERE direct_key = ${key}`;
  if (known) {
    // one of them may have been away, and their windows still say so
    for (const { userId } of people) tellPeer(backend, known.no, userId);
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

/** Creates a group; the same request again answers the same one. */
export function createGroup(
  backend: Backend,
  { maker, name, people, agents = [], requestId }: NewGroup,
): string {
  const { db } = backend;
  const requestKey = `${maker.userId}/${requestId}`;
  const known = db.get<{ id: string }>`SELECT id FROM conversations WHERE request_key = ${requestKey}`;
  if (known) return known.id;
  requireAllowance(backend, maker.organizationId, "groups", () => {
    const { count } = db.get<{ count: number }>`SELECT count(*) AS count FROM conversations
      WHERE organization_id = ${maker.organizationId} AND type = ${CONVERSATION_TYPE.GROUP} AND people > 0`!;
    return count + 1;
  });
  const others = eachOnce(people).filter(({ userId }) => userId !== maker.userId);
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

const eachOnce = (people: readonly Person[]): Person[] => [
  ...new Map(people.map((person) => [person.userId, person])).values(),
];

/** Adds members. Answers who came, and who was there already. */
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
    const newcomers = eachOnce(people).filter((person) => !there.has(person.userId));
    insertPeople(backend, no, newcomers, { seesAll: false });
    insertAgents(backend, conversation, me, agents);
    countMembers(db, no);
    const added = [...newcomers.map((person) => person.userId), ...agents.map(({ agent_id }) => agent_id)];
    if (added.length === 0) return { added, skipped };
    const isOpened = newcomers.some((person) => person.organizationId !== conversation.organization_id);
    if (isOpened && conversation.organization_id) openToOthers(backend, no);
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

/** People of other organisations come in: from now on it lies in none, and what somebody is in theirs counts nothing. */
function openToOthers(backend: Backend, no: number) {
  const { db, events } = backend;
  const conversation = findConversation(db, no)!;
  if (conversation.agents > 0) throw conversationFailure("AGENTS_STAY_INSIDE");
  const managers = membersOf(db, no).filter(
    (member) => rankOf(backend, conversation, member) === MEMBER_ROLE.ADMIN,
  );
  db.run`UPDATE conversations SET organization_id = NULL WHERE no = ${no}`;
  const { id: conversation_id } = conversation;
  tellUpdate(backend, no, { conversation_id, is_external: true });
  for (const { member_id: userId, organization_id } of managers) {
    const payload = { conversation_id, organization_id, my_role: MEMBER_ROLE.MEMBER };
    db.afterCommit(() => events.publish({ type: "im.conversation.updated", payload, audience: { userId } }));
  }
}

/** Gives a group to somebody else, who looks after it from now on. */
export function handOver(backend: Backend, { conversation, userId, role }: Seat, heirId: string) {
  const { db, events } = backend;
  const { no, id: conversation_id } = conversation;
  if (conversation.type !== CONVERSATION_TYPE.GROUP || role < MEMBER_ROLE.OWNER)
    throw failure("PERMISSION_DENIED");
  const heir = membersOf(db, no).find(({ member_id, is_agent }) => member_id === heirId && !is_agent);
  if (!heir || heirId === userId) throw failure("NOT_FOUND");
  db.transaction(() => {
    db.run`UPDATE conversation_members SET is_maker = (member_id = ${heirId}) WHERE no = ${no}`;
    const people = membersOf(db, no).filter(({ member_id }) => member_id === heirId || member_id === userId);
    for (const member of people) {
      const { member_id, organization_id } = member;
      const payload = { conversation_id, organization_id, my_role: rankOf(backend, conversation, member) };
      const audience = { userId: member_id };
      db.afterCommit(() => events.publish({ type: "im.conversation.updated", payload, audience }));
    }
    const me = {
      userId,
      organizationId: people.find(({ member_id }) => member_id === userId)!.organization_id,
    };
    addNote(backend, no, noteOf(backend, "handed_over", me, namesOf(backend, no, [heirId])));
    // their windows read the members again
    tellMembership(backend, no, "im.member.joined", [heirId]);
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
    const left = takeOut(backend, no, memberId);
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
  const left = new Map<number, string[]>();
  for (const { no, type } of seats) {
    if (type !== CONVERSATION_TYPE.GROUP) continue;
    const gone = takeOut(backend, no, userId);
    if (settleAfterLeaving(backend, no)) left.set(no, gone);
  }
  db.afterCommit(() =>
    inSlices(tellAll()).catch((error: unknown) =>
      console.error("[backend] people could not be told who left their conversations:", error),
    ),
  );

  function* tellAll() {
    for (const { no, type } of seats) {
      if (type === CONVERSATION_TYPE.DIRECT) tellOther(no);
      else if (left.has(no) && findConversation(db, no)) tellGroup(no, left.get(no)!);
      yield;
    }
  }

  function tellGroup(no: number, gone: readonly string[]) {
    db.transaction(() => {
      addNote(backend, no, noteOf(backend, "left", { userId, organizationId }));
      tellMembership(backend, no, "im.member.left", gone);
    });
  }

  /** Tells the other person of a conversation. They go on reading, but write to nobody. */
  function tellOther(no: number) {
    const other = membersOf(db, no).find(({ member_id }) => member_id !== userId);
    if (other) tellPeer(backend, no, other.member_id);
  }
}

/** Ends an organisation's conversations with it; its people leave those that they have with others. */
export function endOrganization(backend: Backend, organizationId: string) {
  const outside = backend.db.all<{ userId: string }>`SELECT DISTINCT member_id AS userId
    FROM conversation_members JOIN conversations USING (no)
    WHERE conversation_members.organization_id = ${organizationId} AND conversations.organization_id IS NULL`;
  for (const { userId } of outside) leaveOrganization(backend, { userId, organizationId });
}

/** Renames a conversation for all who are in it. */
export function rename(backend: Backend, { no, id }: ConversationRow, name: string, by?: Person) {
  const { db } = backend;
  db.run`UPDATE conversations SET name = ${name} WHERE no = ${no}`;
  if (by) addNote(backend, no, { ...noteOf(backend, "renamed", by), name });
  tellUpdate(backend, no, { conversation_id: id, name });
}

interface NewConversation {
  type: number;
  organizationId: string | null;
  createdBy: string;
  name?: string;
  directKey?: string;
  requestKey?: string;
  spaceId?: string;
}

export function insertConversation({ db, now }: Backend, conversation: NewConversation): ConversationRow {
  const { type, organizationId, createdBy, name = "", directKey, requestKey, spaceId } = conversation;
  const time = isoTime(now());
  return db.get<ConversationRow>`INSERT INTO conversations (id, organization_id, type, name, space_id, direct_key,
      request_key, created_by, last_message_at, created_at)
    VALUES (${newId(now())}, ${organizationId}, ${type}, ${name}, ${spaceId ?? null}, ${directKey ?? null},
      ${requestKey ?? null}, ${createdBy}, ${time}, ${time})
    RETURNING *`!;
}
