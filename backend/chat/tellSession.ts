/*
 * Publishes events that tell clients what to read again: they carry ids and a revision, while the
 * messages themselves stay out. Both functions address one user by id, and a change of messages is
 * then passed on to the guests of a shared session as well.
 */
import type { ChatGatewayEvents, ChatSession } from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { readSession } from "./records.ts";
import { tellGuests, tellGuestsEdited } from "./sharing/guests.ts";

type SessionChange = ChatGatewayEvents["chat.session.changed"];

/** Has all windows of a session's owner list it anew. */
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

/** Has whoever has the session open read its messages anew. */
export function tellMessages(backend: Backend, userId: string, sessionId: string, editedId?: string): void {
  // A session whose record has no revision is announced with 0.
  const { revision = 0, organization_id: organizationId } = readSession(backend, sessionId);
  // Without an edited message the key is absent, not undefined.
  const payload: ChatGatewayEvents["chat.session.messages_updated"] = {
    session_id: sessionId,
    revision,
    ...(editedId && { edited_message_id: editedId }),
  };
  backend.events.publish({
    type: "chat.session.messages_updated",
    payload: { ...payload },
    audience: { userId },
    organizationId,
    about: { session_id: sessionId },
  });
  tellGuests(backend, sessionId);
  // Guests hear of an edit in addition to the general update, not instead of it.
  if (editedId) tellGuestsEdited(backend, sessionId, editedId);
}
