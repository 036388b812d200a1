import { randomUUID } from "node:crypto";
import { CONTINUATION, goesOn, runsOfTurn } from "#protocol/agent/messages.ts";
import type {
  LeftRecord,
  Rewind,
  RewindKeep,
  RewindRecord,
  RollbackState,
} from "#protocol/agent/timeline.ts";
import {
  isActiveRun,
  type RetryRecordsAnswer,
  type RetryRecordsRequest,
  type RewindAnswer,
  type RewindImpact,
  type RewindRequest,
  type RunState,
  type TakeBackAnswer,
  type TakeBackRequest,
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
  target_message_id: string;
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
  const { db } = backend;
  const { sessionId } = asker;
  const { id, target_message_id, keep, reason, restored, left, leave } = request;
  const pending = db.transaction(() => {
    if (findRewind(db, sessionId, id)) return null;
    requireCalm(db, asker);
    if (headOf(db, sessionId).revision !== request.revision) throw chatFailure("MESSAGES_CHANGED");
    const going = messagesFrom(db, sessionId, cutAt(db, sessionId, target_message_id, keep));
    const runIds = runsOf(db, sessionId, ownOf(db, sessionId, going));
    const failed = request.records_too && runIds.length > 0 ? kindsOf(backend) : [];
    const about = { id, target_message_id, keep, reason, restored, left, failed };
    addRewind(backend, sessionId, { ...about, messages_removed: countSeen(going) }, { runIds, leave });
    const first = going[0]?.position ?? Number.MAX_SAFE_INTEGER;
    db.run`UPDATE chat_messages SET rewind_id = ${id}
      WHERE session_id = ${sessionId} AND position >= ${first} AND rewind_id IS NULL`;
    summarize(backend, sessionId);
    tellState(backend, sessionId);
    return { runIds, failed };
  });
  if (pending && pending.failed.length > 0) await takeBack(backend, asker, id, pending.runIds, leave);
  return { ...answerOf(db, sessionId, id), isNew: pending !== null };
}

/**
 * Shows the messages again, in their places. Only the last rewind can be undone, and until the person writes again; one
 * of records alone at any time.
 */
export async function undoRewind(
  backend: Storage,
  asker: Asker,
  id: string,
): Promise<RewindAnswer & { isNew: boolean }> {
  const { db, now } = backend;
  const { sessionId } = asker;
  const kinds = db.transaction(() => {
    const row = requireRewind(db, sessionId, id);
    if (row.undone_at) return null;
    const { failed, is_of_records: isOfRecords } = rewindOf(row);
    const taken = kindsOf(backend).filter((type) => !failed.includes(type));
    if (!isOfRecords) {
      if (lastStanding(db, sessionId)?.id !== id) throw chatFailure("REWIND_FINAL");
      requireCalm(db, asker);
      db.run`UPDATE chat_messages SET rewind_id = NULL WHERE session_id = ${sessionId} AND rewind_id = ${id}`;
      summarize(backend, sessionId);
    }
    db.run`UPDATE chat_rewinds SET undone_at = ${isoTime(now())} WHERE id = ${id}`;
    change(backend, sessionId, id, { failed: taken, records_left: [] });
    return taken;
  });
  if (kinds && kinds.length > 0) await bringBack(backend, asker, id, kinds);
  return { ...answerOf(db, sessionId, id), isNew: kinds !== null };
}

/** What could not be done with the records, once more. */
export async function retryRecords(
  backend: Storage,
  asker: Asker,
  { rewind_id }: RetryRecordsRequest,
): Promise<RetryRecordsAnswer> {
  const { db } = backend;
  const { sessionId } = asker;
  const id = rewind_id ?? lastStanding(db, sessionId)?.id;
  if (!id) throw failure("NOT_FOUND");
  const row = requireRewind(db, sessionId, id);
  const { failed } = rewindOf(row);
  const { runIds, leave } = wishesOf(row);
  if (row.undone_at) await bringBack(backend, asker, id, failed);
  else await takeBack(backend, asker, id, runIds, leave, failed);
  return { rewind: answerOf(db, sessionId, id).rewind, rollback_state: stateOf(db, sessionId) };
}

/** Records alone: the conversation and its files stay. It is a rewind of its own, which can be undone. */
export async function takeBackRecords(
  backend: Storage,
  asker: Asker,
  request: TakeBackRequest,
): Promise<TakeBackAnswer> {
  const { db, resources } = backend;
  const { userId, sessionId } = asker;
  const { runIds, leave, target_message_id } =
    "rewind_id" in request
      ? wishesOf(requireRewind(db, sessionId, request.rewind_id))
      : { ...workOfTurn(db, sessionId, request.message_id), leave: [] };
  const records = await resources.impactOf({ userId }, runIds);
  if (records.every((record) => record.reason || leave.includes(record.id)))
    return { rewind: null, left: leftOf(records) };
  const id = randomUUID();
  const about = { id, target_message_id, keep: "upTo" as const, reason: "", restored: 0, left: [] };
  const record = { ...about, messages_removed: 0, failed: kindsOf(backend), is_of_records: true as const };
  addRewind(backend, sessionId, record, { runIds, leave });
  await takeBack(backend, asker, id, runIds, leave);
  const { rewind } = answerOf(db, sessionId, id);
  return { rewind, left: rewind.records_left };
}

/** The ways back that were taken in a conversation, the newest first. */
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
  triggered_by: string | null;
}

/** How many messages people count: an agent writes many, which are one answer, and what has it go on isn't theirs. */
function countSeen(messages: readonly GoingRow[]): number {
  const goingOn = messages.flatMap((one) => (one.triggered_by === CONTINUATION ? [one.run_id] : []));
  const isSeen = ({ role, run_id, triggered_by }: GoingRow) =>
    role === "user" ? !goesOn(triggered_by ?? undefined) : !goingOn.includes(run_id);
  const seen = messages.filter(isSeen).map(({ id, role, run_id }) => (role === "user" ? id : (run_id ?? id)));
  return new Set(seen).size;
}

/** The place of the first message that goes. */
export function cutAt(db: Backend["db"], sessionId: string, messageId: string, keep: RewindKeep): number {
  const { first, last } = turnOf(db, sessionId, messageId);
  return keep === "before" ? first : last + 1;
}

/** The places at which the message's turn begins and ends. */
function turnOf(db: Backend["db"], sessionId: string, messageId: string): { first: number; last: number } {
  const target = db.get<GoingRow>`SELECT position, run_id FROM chat_messages
    WHERE session_id = ${sessionId} AND id = ${messageId} AND rewind_id IS NULL`;
  if (!target) throw chatFailure("MESSAGE_GONE");
  const { position, run_id: runId } = target;
  if (runId === null) return { first: position, last: position };
  const openings = db.all<Pick<GoingRow, "run_id" | "triggered_by">>`
    SELECT run_id, message ->> '$.metadata.triggered_by' AS triggered_by FROM chat_messages
    WHERE session_id = ${sessionId} AND position IN (SELECT min(position) FROM chat_messages
      WHERE session_id = ${sessionId} AND run_id IS NOT NULL AND rewind_id IS NULL GROUP BY run_id)
    ORDER BY position`;
  const runs = runsOfTurn(
    openings.map(({ run_id, triggered_by }) => ({
      agent_run_id: run_id!,
      metadata: triggered_by === null ? {} : { triggered_by },
    })),
    runId,
  );
  return db.get<{ first: number; last: number }>`SELECT min(position) AS first, max(position) AS last
    FROM chat_messages WHERE session_id = ${sessionId} AND rewind_id IS NULL
      AND run_id IN (SELECT value FROM json_each(${JSON.stringify([...runs])}))`!;
}

/** The runs that changed something in a turn, as far as this conversation did it. */
function workOfTurn(db: Backend["db"], sessionId: string, messageId: string) {
  const { first, last } = turnOf(db, sessionId, messageId);
  const messages = messagesFrom(db, sessionId, first).filter(({ position }) => position <= last);
  return { runIds: runsOf(db, sessionId, ownOf(db, sessionId, messages)), target_message_id: messageId };
}

const messagesFrom = (db: Backend["db"], sessionId: string, position: number) =>
  db.all<GoingRow>`SELECT id, position, created_at, run_id, message ->> 'role' AS role,
      message ->> '$.metadata.triggered_by' AS triggered_by FROM chat_messages
    WHERE session_id = ${sessionId} AND position >= ${position} AND rewind_id IS NULL ORDER BY position`;

/**
 * What was done in this conversation itself. What a fork began with was done in another one, where it stands: the copy
 * takes back words alone.
 */
function ownOf(db: Backend["db"], sessionId: string, messages: readonly GoingRow[]): GoingRow[] {
  const { copied_to: copiedTo } = db.get<{ copied_to: number }>`SELECT copied_to FROM chat_sessions
    WHERE id = ${sessionId}`!;
  return messages.filter(({ position }) => position > copiedTo);
}

/**
 * The runs of these messages, with those of the subagents that they started, and which these started, as the calls'
 * results name them.
 */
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

/** Older ones don't tell of records that stayed, nor of none that went back. */
type OlderRewind = Omit<Rewind, "records" | "records_left">;

const rewindOf = ({ record, undone_at }: RewindRow): Rewind => ({
  records: 0,
  records_left: [],
  ...(JSON.parse(record) as OlderRewind),
  undone_at,
});

/** What a way back shall take back, but for what the person wanted to stay. */
const wishesOf = ({ run_ids, leave, target_message_id }: RewindRow) => ({
  runIds: JSON.parse(run_ids) as string[],
  leave: JSON.parse(leave) as string[],
  target_message_id,
});

const answerOf = (db: Backend["db"], sessionId: string, id: string): RewindAnswer => ({
  rewind: rewindOf(requireRewind(db, sessionId, id)),
  revision: headOf(db, sessionId).revision,
});

/** The kinds of records that agents change. */
const kindsOf = ({ resources }: Storage) =>
  [...resources.kinds()].flatMap(([type, { agents }]) => (agents ? [type] : []));

function addRewind(
  { db, now }: Storage,
  sessionId: string,
  about: Omit<Rewind, "at" | "records" | "records_left" | "undone_at">,
  { runIds, leave }: { runIds: readonly string[]; leave: readonly string[] },
) {
  const { id, target_message_id, keep, is_of_records: isOfRecords = false } = about;
  const at = isoTime(now());
  const record: Rewind = { ...about, at, records: 0, records_left: [], undone_at: null };
  // one of records is never the one in force, which hides messages
  db.run`INSERT INTO chat_rewinds
      (id, session_id, target_message_id, keep, record, created_at, run_ids, leave, is_final)
    VALUES (${id}, ${sessionId}, ${target_message_id}, ${keep}, ${JSON.stringify(record)}, ${at},
      ${JSON.stringify(runIds)}, ${JSON.stringify(leave)}, ${isOfRecords ? 1 : 0})`;
}

const leftOf = (records: readonly RewindRecord[]): LeftRecord[] =>
  records.flatMap(({ id, title, reason, isPartly }): LeftRecord[] => {
    const name = title || id.slice(0, 8);
    if (reason) return [{ title: name, reason }];
    return isPartly ? [{ title: name, reason: "changed_since", is_partly: true }] : [];
  });

async function takeBack(
  backend: Storage,
  asker: Asker,
  id: string,
  runIds: readonly string[],
  leave: readonly string[],
  kinds?: Rewind["failed"],
) {
  const who = actorOf(asker, `rewind:${id}`);
  noteOutcome(backend, asker, id, await backend.resources.takeBack(who, runIds, leave, kinds));
}

/** Undoes an earlier way back. What that has taken back, the next one takes back itself. */
async function bringBack(backend: Storage, asker: Asker, id: string, kinds: Rewind["failed"]) {
  const who = actorOf(asker, `undo:${id}`);
  noteOutcome(backend, asker, id, await backend.resources.takeBack(who, [`rewind:${id}`], [], kinds));
}

/** Which records went and which stayed. Of a kind that failed, that isn't decided yet. */
function noteOutcome(
  backend: Storage,
  { sessionId }: Asker,
  id: string,
  { records, failed }: Awaited<ReturnType<Backend["resources"]["takeBack"]>>,
) {
  const { records: before, records_left, undone_at } = answerOf(backend.db, sessionId, id).rewind;
  const decided = records.filter(({ type }) => !failed.includes(type));
  const left = leftOf(decided);
  change(backend, sessionId, id, {
    failed,
    records: undone_at ? before : before + decided.filter(({ reason }) => !reason).length,
    records_left: [...records_left, ...left],
  });
}

function change(backend: Storage, sessionId: string, id: string, values: Partial<Rewind>) {
  backend.db.run`UPDATE chat_rewinds SET record = json_patch(record, ${JSON.stringify(values)})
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
    records_left: record.records_left,
    failed: record.failed,
  };
  db.run`UPDATE chat_sessions SET rollback_state = ${state ? JSON.stringify(state) : null} WHERE id = ${sessionId}`;
}

function stateOf(db: Backend["db"], sessionId: string): RollbackState | null {
  const row = db.get<{ rollback_state: string | null }>`SELECT rollback_state FROM chat_sessions
    WHERE id = ${sessionId}`;
  return row?.rollback_state ? JSON.parse(row.rollback_state) : null;
}

/** In whose name a way back changes records. The work carries this name, so that it can be taken back itself. */
const actorOf = ({ userId, sessionId }: Asker, id: string): Actor => ({
  userId,
  run: { id, session_id: sessionId },
});
