import { z } from "zod";
import {
  SESSION_SHARE,
  SHARE_LIMITS,
  SHARED_TASK,
  type SessionShareDetail,
} from "#protocol/api/sessionShare.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../../core/http.ts";
import { defaultAgentOf } from "../../agents/records.ts";
import { ownsWorkspace } from "../../workspaces/rights.ts";
import { readSession } from "../records.ts";
import { requireOwnSession } from "../rights.ts";
import { tellSessionChanged } from "../tellSession.ts";
import { serveContinuations } from "./continuationRoutes.ts";
import { copyForGuest } from "./copy.ts";
import { editGuestMessage } from "./editMessage.ts";
import { judgeSharedTopics, requireReader, tellGuests } from "./guests.ts";
import { tellRunLive } from "./live.ts";
import { closedTo, sharedResources } from "./materials.ts";
import type { ShareRow } from "./schema.ts";
import {
  changeShare,
  createShare,
  detailOf,
  endShare,
  endSharesOf,
  forgetShares,
  isStanding,
  joinShare,
  requireShare,
} from "./shares.ts";
import { dropFiles } from "./taskFiles.ts";

const id = z.string().min(1).max(200);
const requests = {
  list: z.union([
    z.object({ session_id: id }),
    z.object({ conversation_id: id }),
    z.object({ received: z.literal(["true", "1"]).optional(), organization_id: id }),
  ]),
  create: z.object({
    session_id: id,
    grantee_user_id: id,
    can_fork: z.boolean(),
    can_chat: z.boolean(),
    client_request_id: id,
  }),
  read: z.object({ ids: z.array(id).max(SHARE_LIMITS.read) }),
  update: z.object({
    can_fork: z.boolean().optional(),
    can_chat: z.boolean().optional(),
    status: z.literal("active").optional(),
  }),
  fork: z.object({ workspace_id: id }),
  edit: z.object({
    content: z.string().trim().min(1).max(SHARE_LIMITS.message),
    old_content: z.string(),
  }),
  closed: z.object({ user_id: id }),
  resources: z.object({
    share_id: id,
    limit: z.coerce.number().int().min(1).max(50).default(50),
    cursor: z.string().max(5_000).optional(),
    q: z.string().max(200).optional(),
  }),
};

/** The task is about to be deleted. What was handed over of it stays. */
export function forgetSharing(backend: Backend, sessionId: string) {
  forgetShares(backend, sessionId);
  dropFiles(backend, { sessionId });
}

interface Surroundings {
  /** Tells the owner's devices that a session's message is another one than they know. */
  tellEdited(ownerId: string, sessionId: string, messageId: string): void;
}

/** Tasks that colleagues follow. */
export function serveShares(backend: Backend, { tellEdited }: Surroundings): void {
  const { api, db, hooks, sessions } = backend;
  judgeSharedTopics(backend);
  serveContinuations(backend);

  api.get(SESSION_SHARE.LIST, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const query = readQuery(c, requests.list);
    const rows =
      "session_id" in query
        ? db.all<ShareRow>`SELECT * FROM session_shares
            WHERE session_id = ${query.session_id} AND owner_id = ${userId} ORDER BY created_at DESC, id DESC`
        : "conversation_id" in query
          ? db.all<ShareRow>`SELECT * FROM session_shares
              WHERE conversation_id = ${query.conversation_id} AND ${userId} IN (owner_id, grantee_id)
              ORDER BY created_at DESC, id DESC`
          : db.all<ShareRow>`SELECT * FROM session_shares
              WHERE iif(${Number(query.received !== undefined)}, grantee_id, owner_id) = ${userId}
                AND organization_id = ${query.organization_id} AND status <> 'revoked'
              ORDER BY created_at DESC, id DESC`;
    const shares = rows.filter(({ organization_id: organization }) => sessions.roleIn(organization, userId));
    return answer<typeof SESSION_SHARE.LIST>(c, {
      shares: shares.map((share) => detailOf(backend, userId, share)),
    });
  });

  api.post(SESSION_SHARE.CREATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const share = createShare(backend, userId, await readBody(c, requests.create));
    return answer<typeof SESSION_SHARE.CREATE>(c, detailOf(backend, userId, share));
  });

  api.post(SESSION_SHARE.READ, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { ids } = await readBody(c, requests.read);
    const rows = db.all<ShareRow>`SELECT * FROM session_shares
      WHERE id IN (SELECT value FROM json_each(${JSON.stringify(ids)})) AND ${userId} IN (owner_id, grantee_id)`;
    const found = new Map(
      rows
        .filter(({ organization_id: organization }) => sessions.roleIn(organization, userId))
        .map((share): [string, SessionShareDetail] => [share.id, detailOf(backend, userId, share)]),
    );
    return answer<typeof SESSION_SHARE.READ>(
      c,
      ids.map((object_id) => {
        const detail = found.get(object_id);
        return { object_id, ok: detail !== undefined, ...(detail && { detail }) };
      }),
    );
  });

  api.get(route(SESSION_SHARE.SHARE, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const share = requireShare(backend, userId, pathId(c, "id"));
    return answer<typeof SESSION_SHARE.SHARE>(c, detailOf(backend, userId, share));
  });

  api.patch(route(SESSION_SHARE.UPDATE, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const changes = await readBody(c, requests.update);
    const share = requireShare(backend, userId, pathId(c, "id"));
    requireOwnSession(backend, userId, share.session_id);
    return answer<typeof SESSION_SHARE.UPDATE>(
      c,
      detailOf(backend, userId, changeShare(backend, share, changes)),
    );
  });

  api.delete(route(SESSION_SHARE.END, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const share = endShare(backend, requireShare(backend, userId, pathId(c, "id")));
    return answer<typeof SESSION_SHARE.END>(c, detailOf(backend, userId, share));
  });

  api.post(route(SESSION_SHARE.JOIN, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const share = requireShare(backend, userId, pathId(c, "id"));
    if (share.grantee_id !== userId || share.status === "revoked" || !isStanding(backend, share))
      throw failure("PERMISSION_DENIED");
    return answer<typeof SESSION_SHARE.JOIN>(c, detailOf(backend, userId, joinShare(backend, share)));
  });

  api.post(route(SESSION_SHARE.FORK, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { workspace_id } = await readBody(c, requests.fork);
    const share = requireShare(backend, userId, pathId(c, "id"));
    if (!detailOf(backend, userId, share).actions.can_fork) throw failure("PERMISSION_DENIED");
    const { organization_id } = share;
    const isThere = db.get`SELECT 1 FROM workspaces WHERE id = ${workspace_id} AND organization_id = ${organization_id}`;
    if (!isThere || !ownsWorkspace(backend, userId, workspace_id)) throw failure("NOT_FOUND");
    const agent_id = defaultAgentOf(backend, organization_id);
    const sessionId = copyForGuest(backend, share, { workspace_id, agent_id });
    const session = readSession(backend, sessionId);
    tellSessionChanged(backend, userId, session, "created");
    return answer<typeof SESSION_SHARE.FORK>(c, session);
  });

  api.patch(route(SESSION_SHARE.EDIT_MESSAGE, "id", "messageId"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const edit = await readBody(c, requests.edit);
    const { session_id: sessionId } = requireShare(backend, userId, pathId(c, "id"));
    const share = requireReader(backend, userId, sessionId, pathId(c, "id"));
    if (!share?.can_chat) throw failure("PERMISSION_DENIED");
    const message_id = pathId(c, "messageId");
    editGuestMessage(backend, share, message_id, edit);
    tellEdited(share.owner_id, sessionId, message_id);
    return answer<typeof SESSION_SHARE.EDIT_MESSAGE>(c, { message_id });
  });

  api.get(route(SHARED_TASK.RESOURCES, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { share_id, ...query } = readQuery(c, requests.resources);
    const sessionId = pathId(c, "id");
    const share = requireReader(backend, userId, sessionId, share_id);
    const mayRefer = !share || Boolean(share.can_chat);
    const session = readSession(backend, sessionId);
    return answer<typeof SHARED_TASK.RESOURCES>(
      c,
      sharedResources(backend, userId, session, { ...query, mayRefer }),
    );
  });

  api.get(route(SHARED_TASK.CLOSED, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { user_id } = readQuery(c, requests.closed);
    const sessionId = pathId(c, "id");
    requireOwnSession(backend, userId, sessionId);
    return answer<typeof SHARED_TASK.CLOSED>(c, {
      resources: closedTo(backend, userId, sessionId, user_id),
    });
  });

  hooks.on("memberGone", (gone) => endSharesOf(backend, gone));
  hooks.on("messageRecalled", ({ conversationId, messageId }) => {
    const offered = db.get<ShareRow>`SELECT * FROM session_shares
      WHERE conversation_id = ${conversationId} AND message_id = ${messageId}`;
    if (offered) endShare(backend, offered);
  });
  hooks.on("spaceGone", ({ spaceId }) => {
    const shared = db.all<{ id: string }>`SELECT DISTINCT session_id AS id FROM session_shares
      JOIN chat_sessions ON chat_sessions.id = session_id WHERE workspace_id = ${spaceId}`;
    for (const session of shared) forgetSharing(backend, session.id);
  });
  hooks.on("runChanged", ({ sessionId, run }) =>
    db.afterCommit(() => {
      tellRunLive(backend, sessionId, run);
      tellGuests(backend, sessionId);
    }),
  );
}
