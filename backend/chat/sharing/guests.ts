import { GATEWAY_TOPIC } from "#protocol/gateway.ts";

import type { StreamBatch } from "#protocol/agent/elsewhere.ts";
import type {
  ChatGatewayEvents,
  ChatSession,
  MessagePage,
  MessageQuery,
  PendingInteraction,
} from "#protocol/api/chat.ts";
import type { GatewayEvents } from "#protocol/gatewayEvents.ts";
import { COLLABORATION_TOPIC_PREFIX, GUEST_TOPIC_PREFIX } from "#protocol/api/sessionShare.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { chatFailure } from "../failures.ts";
import { openInteractions, readMessages } from "../messages.ts";
import { readSession } from "../records.ts";
import { isOwnSession } from "../rights.ts";
import { forGuests, toldToGuests } from "./guestView.ts";
import type { ShareRow } from "./schema.ts";
import { find, guestShareOf, isStanding } from "./shares.ts";

/**
 * The share by which somebody reads this session; nothing for its owner, who reads all of it. A colleague names it, so
 * that nothing of theirs takes the task for one of their own.
 */
export function requireReader(
  backend: Backend,
  userId: string,
  sessionId: string,
  shareId?: string,
): ShareRow | undefined {
  if (isOwnSession(backend, userId, sessionId)) return undefined;
  const share = guestShareOf(backend, userId, sessionId);
  if (shareId && share?.id === shareId) return share;
  const had = backend.db
    .get`SELECT 1 FROM session_shares WHERE id = ${shareId ?? ""} AND grantee_id = ${userId}`;
  throw had ? chatFailure("SHARE_ENDED") : failure("NOT_FOUND");
}

export function sessionForGuests(backend: Backend, sessionId: string): ChatSession {
  const session = readSession(backend, sessionId);
  return {
    id: session.id,
    title: session.title,
    title_is_default: session.title_is_default,
    status: session.status,
    is_pinned: false,
    organization_id: session.organization_id,
    space_id: "",
    agent_id: session.agent_id ?? null,
    run_state: session.run_state ?? null,
    message_count: session.message_count ?? 0,
    last_message_at: session.last_message_at ?? null,
    last_message_id: session.last_message_id ?? null,
    revision: session.revision ?? 0,
    created_at: session.created_at,
  };
}

/** A page on which there is nothing for them to see gives way to the next. */
export function messagesForGuests(backend: Backend, sessionId: string, query: MessageQuery): MessagePage {
  let page = readMessages(backend, sessionId, query);
  const isNewestFirst = query.offset === undefined && !query.around;
  for (;;) {
    const messages = page.messages.flatMap((message) => forGuests(message) ?? []);
    const first = page.messages[0];
    if (messages.length > 0 || !page.has_more || !first || !isNewestFirst) return { ...page, messages };
    page = readMessages(backend, sessionId, { ...query, before: first.id });
  }
}

/** Questions of the agent, never what it wants to be allowed. */
export const questionsForGuests = (backend: Backend, sessionId: string): PendingInteraction[] =>
  openInteractions(backend, sessionId).filter(({ kind }) => kind === "ask_user" || kind === "ask_form");

export function judgeSharedTopics(backend: Backend) {
  const { db, gateway } = backend;
  const mayHear = (userId: string, shareId: string, epoch?: number) => {
    const share = db.get<ShareRow>`SELECT * FROM session_shares WHERE id = ${shareId} AND status = 'active'
      AND ${userId} IN (owner_id, grantee_id)`;
    return (
      share !== undefined &&
      isStanding(backend, share) &&
      (epoch === undefined || epoch === share.access_epoch)
    );
  };
  gateway.judgeTopics(GUEST_TOPIC_PREFIX, ({ userId }, id) => mayHear(userId, id));
  gateway.judgeTopics(COLLABORATION_TOPIC_PREFIX, ({ userId }, id) => {
    const dot = id.lastIndexOf(".");
    return mayHear(userId, id.slice(0, dot), Number(id.slice(dot + 1)));
  });
}

/** The device that works knows a colleague's window by this name; the share in it says how much that window is told. */
export const watcherOfGuest = (share: ShareRow, watcher: string) => `guest:${share.id}:${watcher}`;

/** What the agent's device tells one window, to its owner or to a colleague. */
export function passStream(backend: Backend, sessionId: string, batch: StreamBatch) {
  const [, shareId, watcher] = /^guest:([^:]+):(.+)$/.exec(batch.watcher) ?? [];
  const share = shareId ? find(backend, shareId) : undefined;
  if (shareId && share?.session_id !== sessionId) throw failure("NOT_FOUND");
  const payload = watcher
    ? { ...batch, watcher, messages: batch.messages.flatMap((message) => toldToGuests(message) ?? []) }
    : batch;
  backend.events.publish({
    type: "chat.session.stream",
    payload: { session_id: sessionId, ...payload },
    audience: { topic: share ? `${GUEST_TOPIC_PREFIX}.${share.id}` : GATEWAY_TOPIC.agentSession(sessionId) },
    about: { session_id: sessionId },
    isPassing: true,
  });
}

/** The run or the messages are others than before. */
export function tellGuests(backend: Backend, sessionId: string) {
  tellAll(backend, sessionId, "session.guest.changed", () => {
    const { run_state = null, revision = 0 } = readSession(backend, sessionId);
    return { session_id: sessionId, run_state, revision };
  });
}

/** Tells colleagues that messages have gone, or come back. */
export const tellGuestsRewound = (backend: Backend, rewound: ChatGatewayEvents["chat.session.rewound"]) =>
  tellAll(backend, rewound.session_id, "chat.session.rewound", () => rewound);

/** Kept for windows whose line is cut: what they read when they are back are only the newest messages. */
export const tellGuestsEdited = (backend: Backend, sessionId: string, messageId: string) =>
  tellAll(
    backend,
    sessionId,
    "session.guest.edited",
    () => ({ session_id: sessionId, message_id: messageId }),
    false,
  );

function tellAll<Type extends keyof GatewayEvents>(
  backend: Backend,
  sessionId: string,
  type: Type,
  payloadNow: () => GatewayEvents[Type],
  isPassing = true,
) {
  const shares = backend.db.all<ShareRow>`SELECT * FROM session_shares
    WHERE session_id = ${sessionId} AND status = 'active'`;
  if (shares.length === 0) return;
  const payload = { ...payloadNow() } as Record<string, unknown>;
  for (const { id } of shares)
    backend.events.publish({
      type,
      payload,
      audience: { topic: `${GUEST_TOPIC_PREFIX}.${id}` },
      about: { session_id: sessionId },
      isPassing,
    });
}
