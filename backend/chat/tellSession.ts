import type { ChatGatewayEvents, ChatSession } from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";

type SessionChange = ChatGatewayEvents["chat.session.changed"];

/** All windows of the session's owner list it anew. */
export function tellSessionChanged(
  { events }: Backend,
  userId: string,
  { id: session_id, space_id, organization_id: organizationId }: ChatSession,
  action: SessionChange["action"],
): void {
  const payload: SessionChange = { session_id, space_id, action };
  events.publish({
    type: "chat.session.changed",
    payload: { ...payload },
    audience: { userId },
    organizationId,
    about: { session_id },
  });
}
