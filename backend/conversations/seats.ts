import { CONVERSATION_TYPE, MEMBER_ROLE } from "#protocol/api/im.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { projectFailure } from "../projects/failures.ts";
import { standing } from "./external/standing.ts";
import { conversationFailure } from "./failures.ts";
import { type ConversationRow, type MemberRow, STATE } from "./schema.ts";

/** Somebody's place in a conversation. */
export interface Seat {
  userId: string;
  conversation: ConversationRow;
  member: MemberRow;
  /** The person's role, one of `MEMBER_ROLE`. */
  role: number;
  /** The message behind which the person reads. */
  floor: number;
}

/**
 * Only whoever is in a conversation may know of it, whatever their role in the organisation; and nobody who has left
 * the organisation under which they have it.
 */
export function seatOf(
  { db, sessions }: Pick<Backend, "db" | "sessions">,
  userId: string,
  conversationId: string,
): Seat | undefined {
  const conversation = db.get<ConversationRow>`SELECT * FROM conversations WHERE id = ${conversationId}`;
  const member =
    conversation &&
    conversation.state !== STATE.AWAY &&
    db.get<MemberRow>`SELECT * FROM conversation_members
      WHERE no = ${conversation.no} AND member_id = ${userId} AND is_agent = 0`;
  const role = member ? sessions.roleIn(member.organization_id, userId) : null;
  if (!member || !role) return undefined;
  return {
    userId,
    conversation,
    member,
    role: roleOf(member, hasManagers(conversation) ? role : null),
    floor: Math.max(member.from_seq, member.cleared_seq),
  };
}

export function requireSeat(
  backend: Pick<Backend, "db" | "sessions">,
  userId: string,
  conversationId: string,
): Seat {
  const seat = seatOf(backend, userId, conversationId);
  if (!seat) throw failure("NOT_FOUND");
  return seat;
}

/**
 * Whether a conversation has managers. In groups it counts what somebody is in their organisation; two people who write
 * to each other are equals.
 */
export const hasManagers = ({ type, organization_id }: ConversationRow): boolean =>
  type === CONVERSATION_TYPE.GROUP && organization_id !== null;

/** `organizationRole` is what they are in the conversation's own organisation. */
export function roleOf({ is_maker }: Pick<MemberRow, "is_maker">, organizationRole: string | null): number {
  if (is_maker) return MEMBER_ROLE.OWNER;
  return organizationRole === "owner" || organizationRole === "admin"
    ? MEMBER_ROLE.ADMIN
    : MEMBER_ROLE.MEMBER;
}

/** Refuses changes in the conversation of an archived project. */
export function requireOpen({ conversation }: Seat) {
  if (conversation.state === STATE.CLOSED) throw projectFailure("PROJECT_ARCHIVED");
}

export function requireManager({ role }: Seat) {
  if (role < MEMBER_ROLE.ADMIN) throw failure("PERMISSION_DENIED");
}

/** The other person of a direct conversation, and whether they can still read what is written. */
function peerOf({ db }: Pick<Backend, "db">, no: number, userId: string) {
  return db.get<MemberRow & { is_there: number }>`SELECT *, EXISTS (SELECT 1 FROM members
      WHERE members.organization_id = peer.organization_id AND user_id = member_id) AS is_there
    FROM conversation_members AS peer WHERE no = ${no} AND member_id <> ${userId} AND is_agent = 0`;
}

export function requireMayWrite(backend: Pick<Backend, "db">, seat: Seat) {
  const { conversation, member, userId } = seat;
  requireOpen(seat);
  if (conversation.type !== CONVERSATION_TYPE.DIRECT) return;
  const peer = peerOf(backend, conversation.no, userId);
  if (!peer?.is_there) throw conversationFailure("READ_ONLY");
  if (conversation.organization_id) return;
  const me = { userId, organizationId: member.organization_id };
  const other = { userId: peer.member_id, organizationId: peer.organization_id };
  const now = standing(backend.db, me, other);
  if (now === "refused") throw conversationFailure("BLOCKED");
  if (now !== "open") throw conversationFailure("NOT_A_CONTACT");
}
