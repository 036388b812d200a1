import type { TitleAnswer, TitleRequest } from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { readSession } from "./records.ts";

const MAX_LENGTH = 40;

/**
 * Names a session after the person's first message. Answers at once; the title follows by the gateway. A name that
 * the person gave stays, also when they give it in the meantime.
 */
export function generateTitle(
  backend: Backend,
  userId: string,
  sessionId: string,
  { user_message, force = false }: TitleRequest,
): TitleAnswer {
  const { db } = backend;
  const { title_is_default: isDefault, title: before } = readSession(backend, sessionId);
  if (!isDefault && !force) return { accepted: false, reason: "title_is_set" };
  const title = titleFromText(user_message);
  if (!title) return { accepted: false, reason: "message_is_empty" };

  const changed = db.run`UPDATE chat_sessions SET title = ${title}, title_is_default = 0,
    title_generation_status = 'done' WHERE id = ${sessionId} AND title = ${before}`;
  if (changed) publishTitle(backend, userId, sessionId);
  return { accepted: true };
}

export function publishTitle(
  backend: Pick<Backend, "db" | "events">,
  userId: string,
  sessionId: string,
): void {
  const { title, title_is_default, organization_id } = readSession(backend, sessionId);
  backend.events.publish({
    type: "chat.session.title_updated",
    payload: { session_id: sessionId, title, title_is_default },
    audience: { userId },
    organizationId: organization_id,
    about: { session_id: sessionId },
  });
}

/** The first line that says something, cut at a word where there is one. */
export function titleFromText(text: string): string {
  const line =
    text
      .split("\n")
      .map((part) => part.replace(/^[\s#>*`-]+|\s+$/g, ""))
      .find(Boolean) ?? "";
  const characters = [...line.replace(/\s+/g, " ")];
  if (characters.length <= MAX_LENGTH) return characters.join("");
  const end = characters.lastIndexOf(" ", MAX_LENGTH - 1);
  return `${characters.slice(0, end > MAX_LENGTH / 2 ? end : MAX_LENGTH - 1).join("")}…`;
}
