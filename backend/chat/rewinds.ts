import { randomUUID } from "node:crypto";
import type { Rewind, RewindKeep, RollbackState } from "#protocol/agent/timeline.ts";
import {
  isActiveRun,
  type RetryRecordsAnswer,
  type RetryRecordsRequest,
  type RewindAnswer,
  type RewindImpact,
  type RewindRequest,
  type RunState,
  type TakeBackRunAnswer,
} from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import type { Actor } from "../core/resourceDesk.ts";
import { isoTime } from "../core/time.ts";
import { chatFailure } from "./failures.ts";
import { headOf, summarize } from "./messages.ts";

type Storage = Pick<Backend, "db" | "now" | "resources">;

interface RewindRow {
  id: string;
  record: string;
  run_ids: string;
  leave: string;
  undone_at: string | null;
  is_final: number;
}

/** Whose session it is, and on which device they ask. */
export interface Asker {
  userId: string;
  deviceId?: string | undefined;
  sessionId: string;
}

/** What would go: with a message its whole turn, since half of one helps nobody. */
export async function readImpact(
  backend: Storage,
  { userId, sessionId }: Asker,
  messageId: string,
  keep: RewindKeep,
): Promise<RewindImpact> {
  const { db, resources } = backend;
  const going = messagesFrom(db, sessionId, cutAt(db, sessionId, messageId, keep));
  const own = ownOf(db, sessionId, going);
  const run_ids = runsOf(db, sessionId, own);
  const { revision } = headOf(db, sessionId);
  return {
    revision,
    messages: going.length,
    first_message_id: going[0]?.id ?? null,
    since: going[0]?.created_at ?? null,
    run_ids,
    ...(own.length < going.length && { has_copied: true }),
    records: run_ids.length > 0 ? await resources.impactOf({ userId }, run_ids) : [],
  };
}

/**
 * Hides the messages, all or none, then takes back the records. Until those have answered they count as not taken back,
 * so that a crash in between leaves another try.
 */
export async function rewind(
  backend: Storage,
  asker: Asker,
  request: RewindRequest,
): Promise<RewindAnswer & { isNew: boolean }> {
  const { db, now, resources } = backend;
  const { sessionId } = asker;
  const { id, target_message_id, keep, reason, restored, left, leave } = request;
  const pending = db.transaction(() => {
    if (findRewind(db, sessionId, id)) return null;
    requireCalm(db, asker);
    if (headOf(db, sessionId).revision !== request.revision) throw chatFailure("MESSAGES_CHANGED");
    const going = messagesFrom(db, sessionId, cutAt(db, sessionId, target_message_id, keep));
    const runIds = runsOf(db, sessionId, ownOf(db, sessionId, going));
    const hasRecords = request.records_too && runIds.length > 0;
    const kinds = [...resources.kinds()].flatMap(([type, { agents }]) =>
      agents && hasRecords ? [type] : [],
    );
    const record: Rewind = {
      id,
      at: isoTime(now()),
      target_message_id,
      keep,
      messages_removed: countSeen(going),
      reason,
      restored,
      left,
      failed: kinds,
      undone_at: null,
    };
    db.run`INSERT INTO chat_rewinds (id, session_id, target_message_id, keep, record, created_at, run_ids, leave)
      VALUES (${id}, ${sessionId}, ${target_message_id}, ${keep}, ${JSON.stringify(record)}, ${record.at},
        ${JSON.stringify(runIds)}, ${JSON.stringify(leave)})`;
    const first = going[0]?.position ?? Number.MAX_SAFE_INTEGER;
    db.run`UPDATE chat_messages SET rewind_id = ${id}
      WHERE session_id = ${sessionId} AND position >= ${first} AND rewind_id IS NULL`;
    summarize(backend, sessionId);
    tellState(backend, sessionId);
    return { runIds, kinds };
  });
  if (pending && pending.kinds.length > 0) {
    await noteRecords(backend, asker, id, pending.runIds, leave);
    const { failed } = await resources.takeBack(actorOf(asker, `rewind:${id}`), pending.runIds, leave);
    noteFailed(backend, sessionId, id, failed);
  }
  return { ...answerOf(db, sessionId, id), isNew: pending !== null };
}

/** Shows the messages again, in their places. Only the last rewind can be undone, and until the person writes again. */
export async function undoRewind(
  backend: Storage,
  asker: Asker,
  id: string,
): Promise<RewindAnswer & { isNew: boolean }> {
  const { db, now, resources } = backend;
  const { sessionId } = asker;
  const kinds = db.transaction(() => {
    const row = requireRewind(db, sessionId, id);
    if (row.undone_at) return null;
    if (lastStanding(db, sessionId)?.id !== id) throw chatFailure("REWIND_FINAL");
    requireCalm(db, asker);
    const { failed } = JSON.parse(row.record) as Rewind;
    const taken = [...resources.kinds()].flatMap(([type, { agents }]) =>
      agents && !failed.includes(type) ? [type] : [],
    );
    db.run`UPDATE chat_rewinds SET undone_at = ${isoTime(now())} WHERE id = ${id}`;
    db.run`UPDATE chat_messages SET rewind_id = NULL WHERE session_id = ${sessionId} AND rewind_id = ${id}`;
    noteFailed(backend, sessionId, id, taken);
    summarize(backend, sessionId);
    return taken;
  });
  if (kinds && kinds.length > 0) {
    const { failed } = await resources.takeBack(actorOf(asker, `undo:${id}`), [`rewind:${id}`], [], kinds);
    noteFailed(backend, sessionId, id, failed);
  }
  return { ...answerOf(db, sessionId, id), isNew: kinds !== null };
}

/** What could not be done with the records, once more. */
export async function retryRecords(
  backend: Storage,
  asker: Asker,
  { rewind_id, again = false }: RetryRecordsRequest,
): Promise<RetryRecordsAnswer> {
  const { db, resources } = backend;
  const { sessionId } = asker;
  const id = rewind_id ?? lastStanding(db, sessionId)?.id;
  if (!id) throw failure("NOT_FOUND");
  const row = requireRewind(db, sessionId, id);
  const { failed: open } = JSON.parse(row.record) as Rewind;
  const [runIds, leave] = [JSON.parse(row.run_ids), JSON.parse(row.leave)] as [string[], string[]];
  const { failed } = !row.undone_at
    ? await resources.takeBack(actorOf(asker, `rewind:${id}`), runIds, leave, open)
    : again
      ? await resources.takeBack(actorOf(asker, `again:${randomUUID()}`), runIds, leave)
      : await resources.takeBack(actorOf(asker, `undo:${id}`), [`rewind:${id}`], [], open);
  noteFailed(backend, sessionId, id, failed);
  return { rewind: answerOf(db, sessionId, id).rewind, rollback_state: stateOf(db, sessionId) };
}

/** Records alone: the conversation and its files stay. */
export async function takeBackRun(
  { db, resources }: Storage,
  asker: Asker,
  runId: string,
): Promise<TakeBackRunAnswer> {
  const { userId, sessionId } = asker;
  const messages = db.all<GoingRow>`SELECT id, position, created_at, run_id, message ->> 'role' AS role FROM chat_messages
    WHERE session_id = ${sessionId} AND run_id = ${runId} AND rewind_id IS NULL`;
  const isUndo = runId.startsWith(TAKEN_BACK);
  if (messages.length === 0 && !isUndo) throw failure("NOT_FOUND");
  const runIds = isUndo ? [runId] : runsOf(db, sessionId, messages);
  const records = await resources.impactOf({ userId }, runIds);
  // what somebody has changed since stays
  if (records.every(({ reason }) => reason)) return { records, failed: [] };
  const taken_back_as = `${TAKEN_BACK}${randomUUID()}`;
  const { failed } = await resources.takeBack(actorOf(asker, taken_back_as), runIds);
  return { records, failed, taken_back_as };
}

/** Before the names of runs that only take back what another one did. */
const TAKEN_BACK = "takeback:";

/** Newest first. */
export function listRewinds({ db }: Pick<Backend, "db">, sessionId: string): Rewind[] {
  return db.all<RewindRow>`SELECT * FROM chat_rewinds WHERE session_id = ${sessionId}
    ORDER BY created_at DESC, rowid DESC`.map(rewindOf);
}

interface GoingRow {
  id: string;
  position: number;
  created_at: string;
  run_id: string | null;
  role: string;
}

/** As people count: an agent writes many messages, which are one answer. */
const countSeen = (messages: readonly GoingRow[]) =>
  new Set(messages.map(({ id, role, run_id }) => (role === "user" ? id : (run_id ?? id)))).size;

/** The place of the first message that goes. */
export function cutAt(db: Backend["db"], sessionId: string, messageId: string, keep: RewindKeep): number {
  const target = db.get<GoingRow>`SELECT position, run_id FROM chat_messages
    WHERE session_id = ${sessionId} AND id = ${messageId} AND rewind_id IS NULL`;
  if (!target) throw chatFailure("MESSAGE_GONE");
  const turn = db.get<{ first: number | null; last: number | null }>`SELECT min(position) AS first,
      max(position) AS last FROM chat_messages
    WHERE session_id = ${sessionId} AND run_id = ${target.run_id} AND rewind_id IS NULL`;
  return keep === "before" ? (turn?.first ?? target.position) : (turn?.last ?? target.position) + 1;
}

const messagesFrom = (db: Backend["db"], sessionId: string, position: number) =>
  db.all<GoingRow>`SELECT id, position, created_at, run_id, message ->> 'role' AS role FROM chat_messages
    WHERE session_id = ${sessionId} AND position >= ${position} AND rewind_id IS NULL ORDER BY position`;

/** What a fork began with was done in another conversation, where it stands: the copy takes back words alone. */
function ownOf(db: Backend["db"], sessionId: string, messages: readonly GoingRow[]): GoingRow[] {
  const { copied_to: copiedTo } = db.get<{ copied_to: number }>`SELECT copied_to FROM chat_sessions
    WHERE id = ${sessionId}`!;
  return messages.filter(({ position }) => position > copiedTo);
}

/** With those of the subagents that they started, and which these started, as the calls' results name them. */
function runsOf(db: Backend["db"], sessionId: string, messages: readonly GoingRow[]): string[] {
  const runs = new Set(messages.flatMap(({ run_id }) => run_id ?? []));
  const ids = JSON.stringify(messages.map(({ id }) => id));
  const children = db.all<{ id: string | null }>`SELECT child.value AS id
    FROM json_each(${ids}) AS going
      JOIN chat_messages ON session_id = ${sessionId} AND chat_messages.id = going.value
      JOIN json_each(message, '$.content_blocks_json') AS block
      JOIN json_tree(block.value, '$.presentation.data.runs') AS child
    WHERE message LIKE '%"subagent_result"%' AND block.type = 'object' AND child.key = 'subagentRunId'
      AND block.value ->> '$.presentation.kind' = 'subagent_result'`;
  return [...runs, ...children.flatMap(({ id }) => id ?? [])];
}

/** An agent at work would write on behind what goes. This device's own host has stopped its agent before it asks. */
function requireCalm(db: Backend["db"], { sessionId, deviceId = "" }: Asker) {
  const row = db.get<{ run_state: string | null; run_device_id: string | null }>`
    SELECT run_state, run_device_id FROM chat_sessions WHERE id = ${sessionId}`;
  const run = row?.run_state && (JSON.parse(row.run_state) as RunState);
  if (run && isActiveRun(run) && (row.run_device_id ?? "") !== deviceId) throw chatFailure("RUNS_ELSEWHERE");
}

const findRewind = (db: Backend["db"], sessionId: string, id: string) =>
  db.get<RewindRow>`SELECT * FROM chat_rewinds WHERE id = ${id} AND session_id = ${sessionId}`;

function requireRewind(db: Backend["db"], sessionId: string, id: string): RewindRow {
  const row = findRewind(db, sessionId, id);
  if (!row) throw failure("NOT_FOUND");
  return row;
}

/** The one that an undo would take back. */
const lastStanding = (db: Backend["db"], sessionId: string) =>
  db.get<RewindRow>`SELECT * FROM chat_rewinds
    WHERE session_id = ${sessionId} AND undone_at IS NULL AND NOT is_final ORDER BY rowid DESC LIMIT 1`;

const rewindOf = ({ record, undone_at }: RewindRow): Rewind => ({
  ...(JSON.parse(record) as Rewind),
  undone_at,
});

const answerOf = (db: Backend["db"], sessionId: string, id: string): RewindAnswer => ({
  rewind: rewindOf(requireRewind(db, sessionId, id)),
  revision: headOf(db, sessionId).revision,
});

/** How many it is about, as long as they can still be told. */
async function noteRecords(
  { db, resources }: Storage,
  { userId, sessionId }: Asker,
  id: string,
  runIds: readonly string[],
  leave: readonly string[],
) {
  // what only tells a number holds nothing up
  const records = await resources.impactOf({ userId }, runIds).catch(() => []);
  const { length } = records.filter((record) => !record.reason && !leave.includes(record.id));
  if (length > 0)
    db.run`UPDATE chat_rewinds SET record = json_set(record, '$.records', ${length})
      WHERE id = ${id} AND session_id = ${sessionId}`;
}

function noteFailed(backend: Storage, sessionId: string, id: string, failed: Rewind["failed"]) {
  const { db } = backend;
  db.run`UPDATE chat_rewinds SET record = json_set(record, '$.failed', json(${JSON.stringify(failed)}))
    WHERE id = ${id} AND session_id = ${sessionId}`;
  tellState(backend, sessionId);
}

/** What the conversation says of itself above the composer. */
function tellState({ db, now }: Storage, sessionId: string) {
  const row = lastStanding(db, sessionId);
  const record = row && rewindOf(row);
  const state: RollbackState | undefined = record && {
    rewind_id: record.id,
    target_message_id: record.target_message_id,
    revert_active: true,
    can_unrevert: true,
    updated_at: isoTime(now()),
    last_rollback_reason: record.reason || null,
    left: record.left,
    failed: record.failed,
  };
  db.run`UPDATE chat_sessions SET rollback_state = ${state ? JSON.stringify(state) : null} WHERE id = ${sessionId}`;
}

function stateOf(db: Backend["db"], sessionId: string): RollbackState | null {
  const row = db.get<{ rollback_state: string | null }>`SELECT rollback_state FROM chat_sessions
    WHERE id = ${sessionId}`;
  return row?.rollback_state ? JSON.parse(row.rollback_state) : null;
}

/** Their work carries this name, so that it can be taken back itself. */
const actorOf = ({ userId, sessionId }: Asker, id: string): Actor => ({
  userId,
  run: { id, session_id: sessionId },
});
