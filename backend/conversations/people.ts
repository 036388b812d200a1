import { type AgentToBring, IM_LIMITS } from "#protocol/api/im.ts";
import { requireAgentRight } from "../agents/rights.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";
import { ownsWorkspace } from "../workspaces/rights.ts";
import { conversationFailure } from "./failures.ts";
import type { ConversationRow, MemberRow } from "./schema.ts";
import { roleOf } from "./seats.ts";
import { forgetMention } from "./unread.ts";

/** Somebody, and the organisation under which they have the conversation. */
export interface Person {
  userId: string;
  organizationId: string;
}

/** The key of a conversation of two, the same for both, whoever writes first. */
export const directKey = (...people: [Person, Person]): string =>
  people
    .map(({ userId, organizationId }) => `${userId}@${organizationId}`)
    .toSorted()
    .join(" ");

export const findConversation = (db: Backend["db"], no: number) =>
  db.get<ConversationRow>`SELECT * FROM conversations WHERE no = ${no}`;

export const membersOf = (db: Backend["db"], no: number) =>
  db.all<MemberRow>`SELECT * FROM conversation_members WHERE no = ${no}`;

export function rankOf(
  { sessions }: Backend,
  { organization_id }: ConversationRow,
  member: MemberRow,
): number {
  return roleOf(member, organization_id && sessions.roleIn(organization_id, member.member_id));
}

/** Adds people. Newcomers read from their coming on, unless they see all. */
export function insertPeople(
  { db, now }: Backend,
  no: number,
  people: readonly Person[],
  { seesAll }: { seesAll: boolean },
) {
  if (people.length === 0) return;
  const { last_seq, counted, people: there, space_id } = findConversation(db, no)!;
  // a project has its own limits
  if (!space_id && there + people.length > IM_LIMITS.people) throw conversationFailure("GROUP_FULL");
  const time = isoTime(now());
  const first = seesAll ? 0 : last_seq;
  for (const { userId, organizationId } of people)
    db.run`INSERT INTO conversation_members (no, member_id, organization_id, joined_at, from_seq, read_seq,
        read_counted)
      VALUES (${no}, ${userId}, ${organizationId}, ${time}, ${first}, ${last_seq}, ${counted})`;
  if (first > 0) db.run`UPDATE conversations SET joined_seq = ${first} WHERE no = ${no}`;
}

/** Adds agents, each by whoever brings it, with one of their own workspaces. */
export function insertAgents(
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

/**
 * Takes somebody out of a conversation, with the agents that they brought and what called them there; answers who left,
 * they themselves first.
 */
export function takeOut(backend: Backend, no: number, memberId: string): string[] {
  const { db } = backend;
  const gone = db.all<{ member_id: string }>`DELETE FROM conversation_members
    WHERE no = ${no} AND (member_id = ${memberId} OR brought_by = ${memberId})
    RETURNING member_id`;
  forgetMention(backend, findConversation(db, no)!, memberId);
  return gone
    .map(({ member_id }) => member_id)
    .toSorted((one, other) => Number(other === memberId) - Number(one === memberId));
}

/** The longest member follows the maker. Without people a group ends, which answers false. */
export function settleAfterLeaving({ db }: Backend, no: number): boolean {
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

export function countMembers(db: Backend["db"], no: number) {
  db.run`UPDATE conversations SET
      people = (SELECT count(*) FROM conversation_members WHERE no = ${no} AND is_agent = 0),
      agents = (SELECT count(*) FROM conversation_members WHERE no = ${no} AND is_agent = 1)
    WHERE no = ${no}`;
}
