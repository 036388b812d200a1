import type { ChatGatewayEvents, ChatSession } from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { forgetSharing } from "./sharing/routes.ts";

/** For good. What was handed over of it stays with whoever got it. */
export function deleteSession(backend: Backend, userId: string, session: ChatSession): void {
  const { db, events } = backend;
  const { id, space_id, organization_id: organizationId } = session;
  db.transaction(() => {
    forgetSharing(backend, id);
    db.run`UPDATE chat_sessions SET forked_from_id = NULL, fork_point_message_id = NULL
      WHERE forked_from_id = ${id}`;
    db.run`DELETE FROM chat_sessions WHERE id = ${id}`;
  });
  const type = "chat.session.changed" satisfies keyof ChatGatewayEvents;
  const payload: ChatGatewayEvents[typeof type] = { session_id: id, space_id, action: "deleted" };
  events.publish({
    type,
    payload: { ...payload },
    audience: { userId },
    organizationId,
    about: { session_id: id },
  });
}
