import {
  COLLABORATION_TOPIC_PREFIX,
  type CreateSessionShareRequest,
  GUEST_TOPIC_PREFIX,
  type SessionShareDetail,
  type SessionShareEvents,
  type SharePhase,
  type UpdateSessionShareRequest,
} from "#protocol/api/sessionShare.ts";
import { newId } from "#protocol/ids.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { isoTime } from "../../core/time.ts";
import { isOnLine } from "../../devices/line.ts";
import { profilesIn } from "../../organizations/profiles.ts";
import { homeOf } from "../home.ts";
import { isOwnSession, requireOwnSession } from "../rights.ts";
import { liveOf } from "./live.ts";
import type { ShareRow } from "./schema.ts";

/** The share by which this person has joined somebody's task, as long as the task is still its owner's. */
export function guestShareOf({ db }: Pick<Backend, "db">, userId: string, sessionId: string) {
  const share = db.get<ShareRow>`SELECT * FROM session_shares
    WHERE session_id = ${sessionId} AND grantee_id = ${userId} AND status = 'active'`;
  return share && isStanding({ db }, share) ? share : undefined;
}

/** Whether both people of a share still belong to the organisation. */
export const isStanding = ({ db }: Pick<Backend, "db">, share: ShareRow): boolean =>
  isOwnSession({ db }, share.owner_id, share.session_id) &&
  db.get`SELECT 1 FROM members
    WHERE organization_id = ${share.organization_id} AND user_id = ${share.grantee_id}` !== undefined;

/** A share for the two who have it; to all others it doesn't exist. */
export function requireShare({ db }: Pick<Backend, "db">, userId: string, shareId: string): ShareRow {
  const share = db.get<ShareRow>`SELECT * FROM session_shares
    WHERE id = ${shareId} AND ${userId} IN (owner_id, grantee_id)`;
  if (!share || !isMember({ db }, share.organization_id, userId)) throw failure("NOT_FOUND");
  return share;
}

const isMember = ({ db }: Pick<Backend, "db">, organizationId: string, userId: string) =>
  db.get`SELECT 1 FROM members WHERE organization_id = ${organizationId} AND user_id = ${userId}` !==
  undefined;

/**
 * Puts a card for it into the direct conversation of the two. The same request again changes nothing; another one for
 * the same pair changes what the colleague may do, or brings back what had ended, and has a card of its own.
 */
export function createShare(backend: Backend, userId: string, request: CreateSessionShareRequest): ShareRow {
  const { db, now } = backend;
  const { session_id: sessionId, grantee_user_id: granteeId, client_request_id: requestId } = request;
  requireOwnSession(backend, userId, sessionId);
  const session = db.get<{ organization_id: string }>`SELECT organization_id FROM chat_sessions
    WHERE id = ${sessionId}`!;
  const { organization_id: organizationId } = session;
  if (granteeId === userId || !isMember(backend, organizationId, granteeId)) throw failure("NOT_FOUND");

  return db.transaction(() => {
    const known = db.get<ShareRow>`SELECT * FROM session_shares
      WHERE session_id = ${sessionId} AND grantee_id = ${granteeId}`;
    if (known?.request_id === requestId) return known;
    if (known) {
      db.run`UPDATE session_shares SET request_id = ${requestId} WHERE id = ${known.id}`;
      placeCard(known);
      const { can_fork, can_chat } = request;
      return changeShare(backend, known, { can_fork, can_chat, status: "active" });
    }
    const share =
      db.get<ShareRow>`INSERT INTO session_shares (id, organization_id, session_id, owner_id, grantee_id,
        status, can_fork, can_chat, request_id, created_at)
      VALUES (${newId(now())}, ${organizationId}, ${sessionId}, ${userId}, ${granteeId}, 'pending',
        ${Number(request.can_fork)}, ${Number(request.can_chat)}, ${requestId}, ${isoTime(now())})
      RETURNING *`!;
    placeCard(share);
    tellShare(backend, share.id);
    return find(backend, share.id);
  });

  function placeCard({ id, version }: ShareRow) {
    const card = { type: "session_share_v2", schema_version: 1, object_id: id, version };
    const { title } = db.get<{ title: string }>`SELECT title FROM chat_sessions WHERE id = ${sessionId}`!;
    const sent = backend.conversations.sendCard(
      { userId, toUserId: granteeId, organizationId },
      { ref: newId(now()), card: { ...card, session_id: sessionId, title } },
    );
    db.run`UPDATE session_shares SET conversation_id = ${sent.conversation_id}, message_id = ${sent.message_id}
      WHERE id = ${id}`;
  }
}

/** Changes a share. Whoever had joined before has so again. */
export function changeShare(
  backend: Backend,
  share: ShareRow,
  { can_fork, can_chat, status }: UpdateSessionShareRequest,
): ShareRow {
  const { db } = backend;
  const isBack = share.status === "revoked" && status === "active";
  const next = isBack ? (share.joined_at ? "active" : "pending") : share.status;
  db.transaction(() => {
    db.run`UPDATE session_shares SET version = version + 1, status = ${next},
        can_fork = ${Number(can_fork ?? share.can_fork)}, can_chat = ${Number(can_chat ?? share.can_chat)},
        revoked_at = ${isBack ? null : share.revoked_at}
      WHERE id = ${share.id}`;
    tellShare(backend, share.id);
  });
  return find(backend, share.id);
}

export function joinShare(backend: Backend, share: ShareRow): ShareRow {
  const { db, now } = backend;
  if (share.status !== "pending") return share;
  db.transaction(() => {
    db.run`UPDATE session_shares SET version = version + 1, status = 'active', joined_at = ${isoTime(now())}
      WHERE id = ${share.id}`;
    tellShare(backend, share.id);
  });
  return find(backend, share.id);
}

/** The colleague hears nothing more from this moment on. */
export function endShare(backend: Backend, share: ShareRow): ShareRow {
  const { db, now } = backend;
  if (share.status === "revoked") return share;
  db.transaction(() => {
    db.run`UPDATE session_shares SET version = version + 1, access_epoch = access_epoch + 1, status = 'revoked',
      revoked_at = ${isoTime(now())} WHERE id = ${share.id}`;
    tellShare(backend, share.id);
    db.afterCommit(() => closeTopics(backend, share));
  });
  return find(backend, share.id);
}

/** The task is about to be deleted. */
export function forgetShares(backend: Backend, sessionId: string) {
  const { db } = backend;
  const shares = db.all<ShareRow>`SELECT * FROM session_shares WHERE session_id = ${sessionId}`;
  for (const share of shares) tellShare(backend, share.id);
  db.afterCommit(() => shares.forEach((share) => closeTopics(backend, share)));
}

/** Ends the shares of somebody who has left the organisation. */
export function endSharesOf(backend: Backend, { organizationId, userId }: Leaver) {
  const shares = backend.db.all<ShareRow>`SELECT * FROM session_shares
    WHERE organization_id = ${organizationId} AND ${userId} IN (owner_id, grantee_id) AND status <> 'revoked'`;
  for (const share of shares) endShare(backend, share);
}

interface Leaver {
  organizationId: string;
  userId: string;
}

function closeTopics({ gateway }: Backend, { id, access_epoch }: ShareRow) {
  gateway.reviewTopics(GUEST_TOPIC_PREFIX, id);
  gateway.reviewTopics(COLLABORATION_TOPIC_PREFIX, `${id}.${access_epoch}`);
}

export const find = ({ db }: Pick<Backend, "db">, id: string): ShareRow =>
  db.get<ShareRow>`SELECT * FROM session_shares WHERE id = ${id}`!;

function tellShare(backend: Backend, id: string) {
  const share = find(backend, id);
  const { version, access_epoch, session_id, conversation_id, organization_id } = share;
  backend.db.afterCommit(() =>
    backend.events.publish({
      type: "session.collaboration.changed",
      payload: {
        object_id: id,
        version,
        access_epoch,
        session_id,
        conversation_id,
      } satisfies SessionShareEvents["session.collaboration.changed"],
      audience: { userIds: [share.owner_id, share.grantee_id] },
      organizationId: organization_id,
    }),
  );
}

/** A shared conversation as one of its two people sees it. */
export function detailOf(backend: Backend, userId: string, share: ShareRow): SessionShareDetail {
  const { db } = backend;
  const isOwner = userId === share.owner_id;
  const { status, owner_id, grantee_id, organization_id } = share;
  const stands = isStanding(backend, share);
  const session = db.get<{
    title: string;
    workspace_id: string;
    name: string;
  }>`SELECT title, workspace_id, name
    FROM chat_sessions JOIN workspaces ON workspaces.id = workspace_id
    WHERE chat_sessions.id = ${share.session_id}`!;
  const people = new Map(
    profilesIn(db, organization_id, [owner_id, grantee_id]).map((profile) => [profile.id, profile]),
  );
  const isOpen = stands && (isOwner || status === "active");
  const device = homeOf(backend, share.session_id);
  return {
    id: share.id,
    version: share.version,
    access_epoch: share.access_epoch,
    status,
    phase: phaseOf(share, stands),
    role: isOwner ? "owner" : "recipient",
    organization_id,
    session_id: share.session_id,
    shared_session_id: share.session_id,
    effective_share_id: share.id,
    session_title: session.title,
    workspace_id: isOwner ? session.workspace_id : null,
    workspace_name: session.name,
    owner_user_id: owner_id,
    owner_display_name: people.get(owner_id)?.nickname ?? "",
    owner_avatar: people.get(owner_id)?.avatar ?? "",
    grantee_user_id: grantee_id,
    grantee_display_name: people.get(grantee_id)?.nickname ?? "",
    grantee_avatar: people.get(grantee_id)?.avatar ?? "",
    can_fork: Boolean(share.can_fork),
    can_chat: Boolean(share.can_chat),
    is_reachable: device !== null && isOnLine(backend, { userId: owner_id, deviceId: device }),
    forked_session_id: isOwner ? null : share.forked_session_id,
    conversation_id: share.conversation_id,
    message_id: share.message_id,
    created_at: share.created_at,
    joined_at: share.joined_at,
    revoked_at: share.revoked_at,
    actions: {
      can_open: isOpen,
      can_join: stands && !isOwner && status === "pending",
      can_fork: isOpen && !isOwner && Boolean(share.can_fork),
      can_end: status !== "revoked",
      can_restore: stands && isOwner && status === "revoked",
    },
    live: isOpen && status === "active" ? liveOf(backend, share.session_id) : null,
  };
}

function phaseOf({ status, can_chat }: ShareRow, stands: boolean): SharePhase {
  if (!stands) return "ineligible";
  if (status === "pending") return "awaitingJoin";
  if (status === "revoked") return "stopped";
  return can_chat ? "activeCollaborate" : "activeView";
}
