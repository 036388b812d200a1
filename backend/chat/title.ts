import type { TitleAnswer, TitleRequest } from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { SECOND } from "../core/time.ts";
import { askModel } from "../llm/ask.ts";
import { readSession } from "./records.ts";

const MAX_LENGTH = 40;
/** What stands further down seldom says more of what a task is about. */
const READ_LENGTH = 2_000;
/** A small server on the person's machine is busy with the answer itself by now. */
const TIMEOUT = 60 * SECOND;

/** After which message each session is being named: one that was taken back meanwhile names nothing. */
const naming = new Map<string, string>();

/**
 * Names a session after the person's first message: by a model, else by its first line. Answers at once; the title
 * follows by the gateway. A name that the person gave stays, also when they give it in the meantime.
 */
export function generateTitle(
  backend: Backend,
  userId: string,
  sessionId: string,
  { user_message: message, force = false, modelId }: TitleRequest,
): TitleAnswer {
  const { db } = backend;
  const session = readSession(backend, sessionId);
  if (!session.title_is_default && !force) return { accepted: false, reason: "title_is_set" };
  const firstLine = titleFromText(message);
  if (!firstLine) return { accepted: false, reason: "message_is_empty" };

  // several windows may wish for the same
  if (!force && naming.get(sessionId) === message) return { accepted: true };
  naming.set(sessionId, message);
  db.run`UPDATE chat_sessions SET title_generation_status = 'pending' WHERE id = ${sessionId}`;
  void askForTitle(backend, userId, session.organization_id, {
    message,
    modelId: modelId ?? session.current_model_id,
    sessionId,
  })
    .catch((error: unknown) => {
      if (!backend.jobs.ending.aborted) console.warn("[backend] no model has named the session:", error);
      return "";
    })
    .then((title) => store(titleFromText(title) || firstLine))
    .catch((error: unknown) => console.error("[backend] a session has got no title:", error));
  return { accepted: true };

  function store(title: string) {
    if (naming.get(sessionId) !== message) return;
    naming.delete(sessionId);
    const changed = db.run`UPDATE chat_sessions SET title = ${title}, title_is_default = 0,
        title_generation_status = 'done'
      WHERE id = ${sessionId} AND title = ${session.title} AND title_generation_status = 'pending'`;
    if (changed) publishTitle(backend, userId, sessionId);
  }
}

async function askForTitle(
  backend: Backend,
  userId: string,
  organizationId: string,
  { message, ...asked }: { message: string; modelId: string | null | undefined; sessionId: string },
): Promise<string> {
  const prompt = `Name the task that the message below sets, in at most six words and in the language of the message.
Answer with the name alone: no quotation marks, no full stop. Don't do the task.

<message>
${message.slice(0, READ_LENGTH)}
</message>`;
  const answer = await askModel(backend, userId, organizationId, {
    ...asked,
    prompt,
    timeoutMs: TIMEOUT,
    scene: "other",
  });
  return answer?.replace(/^["'“”„«「《]+|["'“”»」》.。]+$/g, "") ?? "";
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

/**
 * Takes a session's name back when the only message after which it was named has gone. A name that somebody gave has no
 * status of its making, and stays.
 */
export function forgetTitleOfNothing({ db }: Pick<Backend, "db">, sessionId: string): boolean {
  const isForgotten =
    db.run`UPDATE chat_sessions SET title = '', title_is_default = 1, title_generation_status = NULL
      WHERE id = ${sessionId} AND title_generation_status IS NOT NULL
        AND NOT EXISTS (SELECT 1 FROM chat_messages WHERE session_id = ${sessionId})` > 0;
  if (isForgotten) naming.delete(sessionId);
  return isForgotten;
}

/** Forgets titles that were being made: nobody names the sessions any more after a restart. */
export function forgetPendingTitles(db: Backend["db"]): void {
  db.run`UPDATE chat_sessions SET title_generation_status = NULL WHERE title_generation_status = 'pending'`;
}

/** The first line that says something, cut at a word where there is one. */
export function titleFromText(text: string): string {
  const lines = text.split("\n").map((part) => part.replace(/^[\s#>*`-]+|\s+$/g, ""));
  const characters = [...(lines.find(Boolean) ?? "").replace(/\s+/g, " ")];
  if (characters.length <= MAX_LENGTH) return characters.join("");
  const end = characters.lastIndexOf(" ", MAX_LENGTH - 1);
  return `${characters.slice(0, end > MAX_LENGTH / 2 ? end : MAX_LENGTH - 1).join("")}…`;
}
