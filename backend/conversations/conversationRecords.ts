import {
  CONVERSATION_TYPE,
  type ConversationRecord,
  IM_LIMITS,
  type LabelRecord,
  type MemberRecord,
} from "#protocol/api/im.ts";
import type { Backend } from "../core/backend.ts";
import { isOnLine } from "../devices/line.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { standing } from "./external/standing.ts";
import type { Person } from "./people.ts";
import { cardTypeOf, previewOf } from "./preview.ts";
import { type ConversationRow, keyOf, type MemberRow, type MessageRow, seqOf, STATE } from "./schema.ts";
import { hasManagers, roleOf, type Seat } from "./seats.ts";

/** What the storage calls the owner of a group's picture. */
export const PICTURE_CONTEXT = "im-picture";

type Seen = Pick<Seat, "conversation" | "member">;

interface PeerRow {
  no: number;
  member_id: string;
  organization_id: string;
  is_there: number;
}

/** Conversations as this person sees them. */
export function conversationRecords(
  { db, sessions, storage }: Backend,
  userId: string,
  seen: readonly Seen[],
): ConversationRecord[] {
  const shown = shownMessages(db, seen);
  const direct = seen.filter(({ conversation }) => isDirect(conversation));
  const peers = direct.length > 0 ? peersOf(db, userId, direct) : new Map<number, PeerRow>();
  const faces = facesOf(db, userId, seen);
  const labels = labelsOf(db, userId, seen);
  const roles = new Map<string, string | null>();
  return seen.map(({ conversation, member }) => {
    const { no, organization_id: organizationId } = conversation;
    const peer = peers.get(no);
    const last = shown.get(no);
    const isProject = conversation.space_id !== null;
    // the person's window doesn't know people of other organisations
    const stranger =
      organizationId || !peer ? undefined : profilesIn(db, peer.organization_id, [peer.member_id])[0];
    if (organizationId && !roles.has(organizationId))
      roles.set(organizationId, sessions.roleIn(organizationId, userId));
    return {
      id: conversation.id,
      organization_id: member.organization_id,
      participant_organization_id: organizationId ? null : (peer?.organization_id ?? null),
      space_id: conversation.space_id,
      space_name: isProject ? conversation.name : "",
      is_team_space_channel: isProject,
      is_external: organizationId === null,
      type: conversation.type,
      name: stranger?.nickname ?? conversation.name,
      avatar_url: conversation.has_picture
        ? (storage.filesOf(PICTURE_CONTEXT, conversation.id).at(-1)?.access_url ?? "")
        : (stranger?.avatar ?? ""),
      faces: faces.get(no) ?? [],
      member_count: conversation.people + conversation.agents,
      is_archived: false,
      last_message_at: conversation.last_message_at,
      ...shownFacts(last),
      unread_count: Math.max(0, conversation.counted - member.read_counted),
      created_at: conversation.created_at,
      dm_peer_user_id: peer?.member_id ?? null,
      dm_peer_organization_id: peer?.organization_id ?? null,
      dm_peer_membership_status: peer ? (peer.is_there ? "active" : "removed") : null,
      can_send: isDirect(conversation)
        ? mayWriteTo(db, { userId, organizationId: member.organization_id }, peer)
        : conversation.state === STATE.OPEN,
      pinned: Boolean(member.is_pinned),
      is_muted: Boolean(member.is_muted),
      labels: labels.get(no) ?? [],
      counted: conversation.counted,
      read_counted: member.read_counted,
      last_seq: conversation.last_seq,
      read_seq: member.read_seq,
      mention_seq: member.mention_seq,
      my_role: roleOf(member, hasManagers(conversation) ? roles.get(organizationId!)! : null),
    };
  });
}

/** Whoever is blocked by the other one learns it only when they write. */
function mayWriteTo(db: Backend["db"], me: Person, peer: PeerRow | undefined): boolean {
  if (!peer?.is_there) return false;
  if (peer.organization_id === me.organizationId) return true;
  const now = standing(db, me, { userId: peer.member_id, organizationId: peer.organization_id });
  return now === "open" || now === "refused";
}

const isDirect = ({ type }: ConversationRow) => type === CONVERSATION_TYPE.DIRECT;

/** What lists show of the last message. */
export const shownFacts = (last: MessageRow | undefined) =>
  ({
    last_message_preview: last ? previewOf(last, IM_LIMITS.preview) : "",
    last_message_type: last?.type ?? 0,
    last_message_card: last ? cardTypeOf(last) : "",
    last_message_reference: last
      ? { kind: "norvane_ref", message_ref: last.ref, norvane_message_id: String(seqOf(last.key)) }
      : null,
    last_message_sender_id: last?.sender_id ?? "",
    last_message_sender_name: last?.sender_name ?? "",
  }) satisfies Partial<ConversationRecord>;

/** The message that the list shows of each, where this person may read it. */
function shownMessages(db: Backend["db"], seen: readonly Seen[]): Map<number, MessageRow> {
  const keys = seen
    .filter(
      ({ conversation, member }) => conversation.shown_seq > Math.max(member.from_seq, member.cleared_seq),
    )
    .map(({ conversation }) => keyOf(conversation.no, conversation.shown_seq));
  const rows = db.all<MessageRow & { no: number }>`SELECT *, key / 16777216 AS no FROM im_messages
    WHERE key IN (SELECT value FROM json_each(${JSON.stringify(keys)}))`;
  return new Map(rows.map((row) => [row.no, row]));
}

const numbersOf = (seen: readonly Seen[]) => JSON.stringify(seen.map(({ conversation }) => conversation.no));

function peersOf(db: Backend["db"], userId: string, seen: readonly Seen[]): Map<number, PeerRow> {
  const rows = db.all<PeerRow>`SELECT no, member_id, organization_id, EXISTS (SELECT 1 FROM members
      WHERE members.organization_id = peer.organization_id AND user_id = member_id) AS is_there
    FROM conversation_members AS peer
    WHERE no IN (SELECT value FROM json_each(${numbersOf(seen)})) AND member_id <> ${userId}`;
  return new Map(rows.map((row) => [row.no, row]));
}

function facesOf(db: Backend["db"], userId: string, seen: readonly Seen[]): Map<number, string[]> {
  const groups = seen.filter(({ conversation }) => !isDirect(conversation));
  if (groups.length === 0) return new Map();
  const others = db.all<{ no: number; first: string | null; second: string | null }>`SELECT value AS no,
      (SELECT member_id FROM conversation_members
        WHERE no = value AND is_agent = 0 AND member_id <> ${userId} ORDER BY member_id LIMIT 1) AS first,
      (SELECT member_id FROM conversation_members
        WHERE no = value AND is_agent = 0 AND member_id <> ${userId} ORDER BY member_id LIMIT 1 OFFSET 1) AS second
    FROM json_each(${numbersOf(groups)})`;
  return new Map(others.map(({ no, first, second }) => [no, [first, second].filter((id) => id !== null)]));
}

function labelsOf(db: Backend["db"], userId: string, seen: readonly Seen[]): Map<number, LabelRecord[]> {
  const rows = db.all<{ no: number; id: string; name: string; color: string }>`SELECT no, id, name, color
    FROM im_labelled JOIN im_labels ON id = label_id
    WHERE no IN (SELECT value FROM json_each(${numbersOf(seen)})) AND user_id = ${userId} ORDER BY im_labels.rowid`;
  const labels = new Map<number, LabelRecord[]>();
  for (const { no, ...label } of rows)
    labels.set(no, [...(labels.get(no) ?? []), { ...label, is_system: false, conversation_count: 0 }]);
  return labels;
}

/** The members of a conversation as whoever asks sees them; the makers and the longest members first. */
export function memberRecords(
  backend: Backend,
  { conversation, member: reader, userId }: Seat,
  ids?: readonly string[],
): MemberRecord[] {
  const { db, sessions } = backend;
  const wanted = ids ? JSON.stringify(ids) : null;
  const rows = db.all<MemberRow>`SELECT * FROM conversation_members WHERE no = ${conversation.no}
    AND (${wanted} IS NULL OR member_id IN (SELECT value FROM json_each(${wanted})))
    ORDER BY is_agent, is_maker DESC, joined_at, member_id`;
  const people = new Map(
    [...Map.groupBy(rows, (row) => row.organization_id)].flatMap(([organizationId, members]) =>
      profilesIn(
        db,
        organizationId,
        members.map(({ member_id, brought_by }) => brought_by ?? member_id),
      ).map((profile) => [`${organizationId}/${profile.id}`, profile] as const),
    ),
  );
  const organizations = new Map(
    db.all<{ id: string; name: string }>`SELECT id, name FROM organizations WHERE id IN (
      SELECT organization_id FROM conversation_members
        WHERE no = ${conversation.no} AND organization_id <> ${reader.organization_id})`.map(
      ({ id, name }) => [id, name],
    ),
  );
  const roles = conversation.organization_id ? rolesIn(db, conversation.organization_id) : undefined;
  return rows.map((row) => {
    const profile = people.get(`${row.organization_id}/${row.brought_by ?? row.member_id}`);
    const organization_name = organizations.get(row.organization_id);
    const shared = {
      is_external: row.organization_id !== reader.organization_id,
      participant_organization_id: conversation.organization_id ? null : row.organization_id,
      joined_at: row.joined_at,
      ...(organization_name && { organization_name }),
    };
    if (!row.is_agent)
      return {
        member_type: "user",
        user_id: row.member_id,
        agent_id: null,
        nickname: profile?.nickname ?? "",
        username: shared.is_external ? "" : (profile?.username ?? ""),
        avatar: profile?.avatar ?? "",
        role: roleOf(row, roles?.get(row.member_id) ?? null),
        ...shared,
      };
    return {
      member_type: "agent",
      user_id: null,
      agent_id: row.member_id,
      username: "",
      role: 1,
      ...shared,
      ...agentFacts(backend, row),
      owner_user_id: row.brought_by!,
      owner_display_name: profile?.nickname ?? "",
      can_rebind: row.brought_by === userId && sessions.roleIn(row.organization_id, userId) !== null,
    };
  });
}

function rolesIn(db: Backend["db"], organizationId: string): Map<string, string> {
  const managers = db.all<{ user_id: string; role: string }>`SELECT user_id, role FROM members
    WHERE organization_id = ${organizationId} AND role IN ('owner', 'admin')`;
  return new Map(managers.map(({ user_id, role }) => [user_id, role]));
}

/** What an agent is called, and whether it could answer now. */
function agentFacts(backend: Backend, { member_id, brought_by, workspace_id }: MemberRow) {
  const { db } = backend;
  const agent = db.get<{ name: string; avatar: string; is_active: number }>`SELECT name, avatar, is_active
    FROM agents WHERE id = ${member_id}`;
  const workspace = db.get<{ name: string; device_id: string | null }>`SELECT name, device_id FROM workspaces
    WHERE id = ${workspace_id} AND user_id = ${brought_by} AND is_archived = 0`;
  const deviceId = workspace?.device_id;
  return {
    nickname: agent?.name ?? "",
    avatar: agent?.avatar ?? "",
    workspace_id,
    workspace_name: workspace?.name ?? "",
    is_executable: Boolean(agent?.is_active && workspace),
    is_execution_online: Boolean(deviceId && isOnLine(backend, { userId: brought_by!, deviceId })),
  };
}

/** The conversations of these numbers that this person is in, in this order. */
export function seenBy(db: Backend["db"], userId: string, numbers: readonly number[]): Seen[] {
  const list = JSON.stringify(numbers);
  const conversations = new Map(
    db.all<ConversationRow>`SELECT * FROM conversations
      WHERE no IN (SELECT value FROM json_each(${list}))`.map((row) => [row.no, row]),
  );
  const members = new Map(
    db.all<MemberRow>`SELECT * FROM conversation_members
      WHERE no IN (SELECT value FROM json_each(${list})) AND member_id = ${userId}`.map((row) => [
      row.no,
      row,
    ]),
  );
  return numbers.flatMap((no) => {
    const [conversation, member] = [conversations.get(no), members.get(no)];
    return conversation && member ? [{ conversation, member }] : [];
  });
}
