import type { StoredMessage } from "#protocol/agent/messages.ts";
import { ENDED_RUN_STATUSES } from "#protocol/api/chat.ts";
import { MEMORY_DEFAULTS_V2 } from "#protocol/agent/config.ts";
import type { Backend } from "../core/backend.ts";
import { every, HOUR, isoTime, MINUTE } from "../core/time.ts";
import { readSession } from "../chat/records.ts";
import { askModel } from "../llm/ask.ts";
import { closestMemories } from "./closeness.ts";
import { askForNotes, readNotes, type TakenNotes } from "./notes.ts";
import { addMemory, announce, enabledSince, makeRoom } from "./records.ts";
import { saidIn } from "./said.ts";
import type { MemoryRow, Owner } from "./schema.ts";

const { idle_timeout_minutes: QUIET, incremental_interval: MANY_TURNS } = MEMORY_DEFAULTS_V2.observer;
const LOOKS_EVERY = 5 * MINUTE;
/** How long after a service has failed it is tried again. */
const TRIES_AGAIN = HOUR;
const MOST_STANDING = 30;
/** How much the model may write, with what it thinks before. */
const MOST_TOKENS = 6_000;
const PATIENCE = 3 * MINUTE;

interface Conversation {
  id: string;
  user_id: string;
  agent_id: string;
  organization_id: string;
  last_message_at: string;
  enabled_at: string;
  position: number;
}

/**
 * Reads what was said, for people who want notes: once a conversation is quiet, or has gone on for long. Answers the
 * function that ends it.
 */
export function observeConversations(backend: Backend, noted: (owner: Owner) => void): () => void {
  const { db, hooks, now } = backend;
  const { ending } = backend.jobs;
  let isAtWork = false;
  let isWanted = false;
  hooks.on("runChanged", ({ run }) => {
    if ((ENDED_RUN_STATUSES as readonly string[]).includes(run.status)) db.afterCommit(() => void look());
  });
  return every(LOOKS_EVERY, () => void look());

  /** Looks at conversations one after another: people's own questions to their models come first. */
  async function look() {
    isWanted = true;
    if (isAtWork) return;
    isAtWork = true;
    while (isWanted) {
      isWanted = false;
      for (const conversation of dueConversations(backend)) {
        await observe(backend, conversation, noted).catch((error: unknown) => {
          if (ending.aborted) return;
          console.warn("[backend] no notes could be taken:", error);
          keepProgress(backend, conversation, { tried_at: isoTime(now()) });
        });
        if (ending.aborted) return;
      }
    }
    isAtWork = false;
  }
}

function dueConversations({ db, now }: Pick<Backend, "db" | "now">): Conversation[] {
  const quietSince = isoTime(now() - QUIET * MINUTE);
  return db.all<Conversation>`SELECT chat_sessions.id, user_id, agent_id, organization_id,
      chat_sessions.last_message_at, enabled_at, coalesce(position, 0) AS position
    FROM memory_preferences CROSS JOIN members USING (user_id, organization_id)
      CROSS JOIN chat_sessions USING (user_id, organization_id)
      LEFT JOIN memory_progress ON session_id = chat_sessions.id
    WHERE chat_sessions.last_message_at > enabled_at AND agent_id IS NOT NULL
      AND chat_sessions.last_message_at IS NOT memory_progress.last_message_at
      AND coalesce(tried_at, '') < ${isoTime(now() - TRIES_AGAIN)}
      AND (run_state IS NULL OR run_state ->> 'status' IN ('completed', 'failed', 'cancelled', 'interrupted'))
      AND (chat_sessions.last_message_at < ${quietSince}
        OR (SELECT count(*) FROM chat_messages WHERE session_id = chat_sessions.id AND rewind_id IS NULL
          AND position > coalesce(memory_progress.position, 0) AND created_at > enabled_at
          AND message ->> 'role' = 'user') >= ${MANY_TURNS})`;
}

async function observe(backend: Backend, conversation: Conversation, noted: (owner: Owner) => void) {
  const { db } = backend;
  const { id, user_id: userId, agent_id: agentId, organization_id, enabled_at } = conversation;
  const owner = { userId, agentId };
  const session = readSession(backend, id);
  const rows = db.all<{ position: number; message: string }>`SELECT position, message FROM chat_messages
    WHERE session_id = ${id} AND rewind_id IS NULL AND position > ${firstOwn(backend, conversation)}
      AND created_at > ${enabled_at} ORDER BY position`;
  const messages = rows.map(({ message }) => JSON.parse(message) as StoredMessage);
  const position = rows.at(-1)?.position ?? conversation.position;
  // nobody sits in what an automation does
  const turns = session.tracker_run ? [] : saidIn(messages);
  const done = () => keepProgress(backend, conversation, { position });
  if (turns.length === 0) return void done();

  const words = turns.map(({ person, agent }) => `${person} ${agent}`).join("\n");
  const close = await closestMemories(backend, { ...owner, text: words, most: MOST_STANDING });
  const standing = close.flatMap(
    (memory) => db.get<MemoryRow>`SELECT * FROM memories WHERE id = ${memory} AND NOT is_corrected` ?? [],
  );
  const diary = todaysDiary(backend, owner);
  const surroundings = { turns, standing, hints: hintsOf(backend, owner), diary: diary?.content ?? "" };
  // no other service than the one that has heard the conversation hears these words
  const last = messages.findLast(({ model_id }) => model_id);
  const ask = () =>
    askModel(backend, userId, organization_id, {
      prompt: askForNotes(surroundings),
      modelId: last?.model_id ?? session.current_model_id,
      onlyThis: true,
      providerId: String(last?.metadata?.["provider_id"]),
      maxTokens: MOST_TOKENS,
      timeoutMs: PATIENCE,
      scene: "memory",
      sessionId: id,
    });
  const answer = await ask();
  // that service has gone: whichever the conversation goes on with hears all of it, and can take the notes then
  if (answer === undefined)
    return void keepProgress(backend, conversation, { position: conversation.position });
  const taken = readNotes(answer, surroundings) ?? readNotes((await ask()) ?? "", surroundings);

  db.transaction(() => {
    // the person may have had everything forgotten meanwhile, switched notes off, or deleted the conversation
    if (!done()) return;
    const isStanding = db.get`SELECT 1 FROM chat_sessions WHERE id = ${id} AND agent_id = ${agentId}`;
    if (!taken || !isStanding || enabledSince(backend, userId, organization_id) !== enabled_at) return;
    if (taken.notes.length === 0 && !taken.diary) return;
    store(backend, owner, id, taken, diary);
    makeRoom(backend, owner);
    db.afterCommit(() => {
      announce(backend, owner);
      noted(owner);
    });
  });
}

/** A copy of a conversation begins with words that were read there. */
const firstOwn = ({ db }: Pick<Backend, "db">, { id, position }: Conversation): number =>
  Math.max(
    position,
    db.get<{ copied_to: number }>`SELECT copied_to FROM chat_sessions WHERE id = ${id}`?.copied_to ?? 0,
  );

function store(
  backend: Pick<Backend, "db" | "now">,
  owner: Owner,
  sessionId: string,
  { notes, diary }: TakenNotes,
  written: MemoryRow | undefined,
) {
  const { db, now } = backend;
  for (const { type, content, importance, tags, messageId, replaces } of notes) {
    if (replaces !== undefined)
      db.run`DELETE FROM memories WHERE id = ${replaces} AND user_id = ${owner.userId} AND NOT is_corrected`;
    const note = {
      memory_type: type,
      content,
      importance,
      tags,
      session_id: sessionId,
      message_id: messageId,
    };
    addMemory(backend, owner, note);
  }
  if (!diary) return;
  const tags = [`emotion:${diary.emotion}`];
  if (written)
    db.run`UPDATE memories SET content = ${diary.content}, tags = ${JSON.stringify(tags)},
      updated_at = ${isoTime(now())} WHERE id = ${written.id}`;
  else
    addMemory(backend, owner, {
      memory_type: "diary",
      content: diary.content,
      importance: 0,
      tags,
      session_id: sessionId,
    });
}

/** Today's entry of the diary: one a day, as long as the person hasn't written into it. */
function todaysDiary({ db, now }: Pick<Backend, "db" | "now">, { userId, agentId }: Owner) {
  const morning = new Date(now()).setHours(0, 0, 0, 0);
  return db.get<MemoryRow>`SELECT * FROM memories WHERE agent_id = ${agentId} AND user_id = ${userId}
    AND memory_type = 'diary' AND created_at >= ${isoTime(morning)} AND NOT is_corrected
    ORDER BY id DESC LIMIT 1`;
}

const MOST_HINTS = 20;

/** What the person has asked to remember or forget, the newest last. */
export const hintsOf = ({ db }: Pick<Backend, "db">, { userId, agentId }: Owner): string[] =>
  db.all<{ text: string }>`SELECT text FROM portrait_hints WHERE agent_id = ${agentId} AND user_id = ${userId}
    ORDER BY id DESC LIMIT ${MOST_HINTS}`
    .map(({ text }) => text)
    .toReversed();

/** Notes how far was read; false, without a change, where that has come to count as read meanwhile. */
function keepProgress(
  { db }: Pick<Backend, "db">,
  { id, position, last_message_at }: Conversation,
  change: { position?: number; tried_at?: string },
): boolean {
  const isRead = change.position !== undefined;
  const kept = db.get`INSERT INTO memory_progress (session_id, position, last_message_at, tried_at)
    SELECT id, ${change.position ?? position}, ${isRead ? last_message_at : null}, ${change.tried_at ?? null}
    FROM chat_sessions WHERE id = ${id}
    ON CONFLICT DO UPDATE SET position = excluded.position, last_message_at = excluded.last_message_at,
      tried_at = excluded.tried_at WHERE memory_progress.position = ${position}
    RETURNING 1`;
  return kept !== undefined;
}
