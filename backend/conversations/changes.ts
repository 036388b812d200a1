/*
 * Turns changes to conversations into events for the windows of the people concerned. Each
 * function works out payload and audience at once from the current rows, but publishes only after
 * the commit, so callers make their changes first and nobody hears of a change that was rolled
 * back. Where people would see different things, they are grouped and each group gets its own
 * event.
 */
import { CONVERSATION_TYPE, type ConversationUpdate, type MembershipChange } from "#protocol/api/im.ts";
import type { Backend } from "../core/backend.ts";
import { conversationRecords, seenBy } from "./conversationRecords.ts";
import { findConversation, membersOf, rankOf } from "./people.ts";
import type { ConversationRow, MemberRow } from "./schema.ts";

/** Tells people of a new conversation. Those for whom it looks the same get the same. */
export function tellNew(backend: Backend, no: number, userIds: readonly string[]) {
  const { db, events, sessions } = backend;
  const conversation = findConversation(db, no)!;
  const newcomers = membersOf(db, no).filter(({ member_id }) => userIds.includes(member_id));
  const isDirect = conversation.type === CONVERSATION_TYPE.DIRECT;
  // In a direct conversation everybody is a group of their own. Elsewhere organization and rank
  // decide: three members of one organization with the same rank share one record and one event.
  const kindOf = (member: MemberRow) =>
    isDirect
      ? member.member_id
      : `${member.organization_id} ${rankOf({ sessions } as Backend, conversation, member)}`;
  for (const alike of Map.groupBy(newcomers, kindOf).values()) {
    // A group is never empty, and its first member stands for the rest when the record is built.
    const [member] = alike as [MemberRow];
    const [record] = conversationRecords(backend, member.member_id, [{ conversation, member }]);
    const audience = { userIds: alike.map(({ member_id }) => member_id) };
    db.afterCommit(() => events.publish({ type: "im.conversation.new", payload: { ...record! }, audience }));
  }
}

/** Tells the people of a conversation what is another now, which is the same for each of them. */
export function tellUpdate(
  { db, events }: Backend,
  no: number,
  changes: Omit<ConversationUpdate, "organization_id">,
  isFor: (member: MemberRow) => boolean = () => true,
) {
  // Agents get no such event, and isFor can narrow the audience further.
  const people = membersOf(db, no).filter((member) => !member.is_agent && isFor(member));
  // The payload names the recipient's own organization, so people from two organizations need two
  // events.
  for (const [organization_id, alike] of Map.groupBy(people, (person) => person.organization_id)) {
    const audience = { userIds: alike.map(({ member_id }) => member_id) };
    const payload = { ...changes, organization_id };
    db.afterCommit(() => events.publish({ type: "im.conversation.updated", payload, audience }));
  }
}

/** Whether the other person of a direct conversation can still be written to. */
export function tellPeer(backend: Backend, no: number, userId: string) {
  const { db, events } = backend;
  const [record] = conversationRecords(backend, userId, seenBy(db, userId, [no]));
  // Without a record for this person there is nothing to tell.
  if (!record) return;
  const { id: conversation_id, organization_id, can_send, dm_peer_membership_status } = record;
  const payload = { conversation_id, organization_id, can_send, dm_peer_membership_status };
  db.afterCommit(() => events.publish({ type: "im.conversation.updated", payload, audience: { userId } }));
}

/** Tells everybody in a conversation of a changed membership, and those whom it concerns. */
export function tellMembership(
  { db, events }: Backend,
  no: number,
  type: "im.member.joined" | "im.member.left",
  ids: readonly string[],
  alsoTo: readonly string[] = [],
) {
  // The count comes from the conversation's row as it stands now, so the membership change has to
  // be written before this is called.
  const { id, people, agents } = findConversation(db, no)!;
  const there = membersOf(db, no).flatMap(({ is_agent, member_id }) => (is_agent ? [] : [member_id]));
  // ids must hold at least one person, as the first also fills the single user_id.
  const payload: MembershipChange = {
    conversation_id: id,
    user_id: ids[0]!,
    user_ids: [...ids],
    member_count: people + agents,
  };
  // Those who have just left are no longer among the members, so they hear of it only through
  // alsoTo.
  const audience = { userIds: [...there, ...alsoTo] };
  db.afterCommit(() => events.publish({ type, payload: { ...payload }, audience }));
}

/** The conversation is no more. */
export function tellGone({ db, events }: Backend, { id }: ConversationRow, userIds: readonly string[]) {
  const payload = { conversation_id: id, user_id: userIds[0]!, user_ids: [...userIds], member_count: 0 };
  db.afterCommit(() => events.publish({ type: "im.member.left", payload, audience: { userIds } }));
}
