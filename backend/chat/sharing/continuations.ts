import {
  type CreateSessionContinuationRequest,
  type FrozenTranscript,
  type OversizedFile,
  type SessionShareEvents,
  SHARE_LIMITS,
} from "#protocol/api/sessionShare.ts";
import type { TaskFilesOrder } from "#protocol/api/taskFile.ts";
import { newId } from "#protocol/ids.ts";
import { GIVEN_WITHIN, takeBackGiven } from "../../access/grants.ts";
import type { Backend } from "../../core/backend.ts";
import { ApiFailure, failure } from "../../core/failure.ts";
import { isoTime, MINUTE, SECOND } from "../../core/time.ts";
import { deviceFailure } from "../../devices/failures.ts";
import { askDevice, isOnLine } from "../../devices/line.ts";
import { ownsWorkspace } from "../../workspaces/rights.ts";
import { chatFailure } from "../failures.ts";
import { homeOf } from "../home.ts";
import { isOwnSession, requireOwnSession } from "../rights.ts";
import { findContinuation, isMember, materialsFor, originOf } from "./continuationRecords.ts";
import { freeze } from "./frozen.ts";
import { materialsOf } from "./materials.ts";
import type { ContinuationRow, TaskFileRow } from "./schema.ts";
import { dropFiles, fetchFile, orderFor, STORED, TASK_FILE_CONTEXT } from "./taskFiles.ts";

const LIST_PATIENCE = 10 * SECOND;
const FILE_PATIENCE = 2 * MINUTE;
const CREATION_PATIENCE = 10 * MINUTE;

/** Freezes what was said, and says which files come along; these follow by themselves. */
export async function createContinuation(
  backend: Backend,
  userId: string,
  request: CreateSessionContinuationRequest,
): Promise<ContinuationRow> {
  const { db, now } = backend;
  const { source_session_id: sessionId, recipient_user_id: recipientId, client_request_id } = request;
  const find = () =>
    db.get<ContinuationRow>`SELECT * FROM session_continuations
      WHERE owner_id = ${userId} AND request_id = ${client_request_id}`;
  const known = find();
  if (known) return known;
  requireOwnSession(backend, userId, sessionId);
  const order = orderFor(backend, sessionId);
  const { organization_id: organizationId } = order;
  if (recipientId === userId || !isMember(backend, organizationId, recipientId)) throw failure("NOT_FOUND");
  const { taken, left } = choose(await listFiles(backend, userId, sessionId), request.skip_oversized_files);
  const frozen = freeze(backend, sessionId);
  const conversation: FrozenTranscript =
    request.include_context === false ? { ...frozen, turns: [], truncated: false } : frozen;
  const { truncated } = conversation;
  const isEmpty = conversation.turns.length === 0 && taken.length === 0;

  const row = db.transaction(() => {
    const meanwhile = find();
    if (meanwhile) return meanwhile;
    const id = newId(now());
    db.run`INSERT INTO session_continuations (id, organization_id, source_session_id, owner_id, recipient_id,
        request_id, title, context_status, left_files, transfer_status, created_at)
      VALUES (${id}, ${organizationId}, ${sessionId}, ${userId}, ${recipientId}, ${client_request_id},
        ${frozen.title}, ${isEmpty ? "empty" : truncated ? "truncated" : "complete"}, ${JSON.stringify(left)},
        ${taken.length > 0 ? "preparing" : "ready"}, ${isoTime(now())})`;
    db.run`INSERT INTO frozen_conversations (continuation_id, conversation)
      VALUES (${id}, ${JSON.stringify(conversation)})`;
    for (const { path, size_bytes } of taken)
      db.run`INSERT INTO task_files (id, organization_id, owner_id, continuation_id, path, size)
        VALUES (${newId(now())}, ${organizationId}, ${userId}, ${id}, ${path}, ${size_bytes})`;
    const card = { type: "session_continuation", schema_version: 1, object_id: id, version: 1 };
    const sent = backend.conversations.sendCard(
      { userId, toUserId: recipientId, organizationId },
      { ref: newId(now()), card: { ...card, title: frozen.title } },
    );
    db.run`UPDATE session_continuations SET conversation_id = ${sent.conversation_id},
      message_id = ${sent.message_id} WHERE id = ${id}`;
    return findContinuation(backend, id)!;
  });
  goOn(backend, row.id);
  return row;
}

interface Candidate {
  path: string;
  filename: string;
  size_bytes: number;
}

/** The files of a task: what the agent has written, as its device finds it, and what its person has attached. */
async function listFiles(backend: Backend, userId: string, sessionId: string): Promise<Candidate[]> {
  const materials = materialsOf(backend, sessionId);
  const input = orderWithOrigin(backend, sessionId);
  const attached = materials.flatMap(({ fileId, title, size = 0 }) =>
    fileId
      ? [{ path: `${STORED}${fileId}/${title.replaceAll("/", "_")}`, filename: title, size_bytes: size }]
      : [],
  );
  if (!input.came_with && !materials.some(({ path }) => path)) return attached;
  const deviceId = homeOf(backend, sessionId);
  if (!deviceId) throw deviceFailure("DEVICE_OFFLINE");
  const { files } = await askDevice(backend, { userId, deviceId }, "task.files", input, {
    within: LIST_PATIENCE,
  });
  return [...files.map((file) => ({ ...file, filename: file.path.split("/").at(-1)! })), ...attached];
}

/** Whoever hands a task on that was handed to them gives the files along that came with it. */
function orderWithOrigin(backend: Backend, sessionId: string): TaskFilesOrder {
  const order = orderFor(backend, sessionId);
  const origin = originOf(backend, sessionId);
  const paths = origin ? materialsFor(backend, origin).files.map(({ path }) => path) : [];
  return paths.length > 0 ? { ...order, came_with: { continuation_id: origin!.id, paths } } : order;
}

/** Chooses the files to hand over. Fails at the first one that is too large, unless such files may stay behind. */
function choose(files: readonly Candidate[], mayLeave = false) {
  const left: { filename: string; size_bytes: number }[] = [];
  const taken: Candidate[] = [];
  let room = SHARE_LIMITS.files;
  for (const file of files) {
    const { filename, size_bytes } = file;
    const limit_bytes = Math.min(SHARE_LIMITS.file, room);
    if (size_bytes <= limit_bytes) {
      taken.push(file);
      room -= size_bytes;
    } else if (mayLeave) left.push({ filename, size_bytes });
    else
      throw chatFailure("FILE_TOO_LARGE", {
        data: { filename, size_bytes, limit_bytes } satisfies OversizedFile,
      });
  }
  return { taken, left };
}

/** Hand-overs that are at work: what a second call wants is done by the first. */
const atWork = new WeakMap<Backend["db"], Set<string>>();

/** Brings the files here, then the task to where the colleague goes on. What fails is kept with its reason. */
export function goOn(backend: Backend, id: string) {
  const { db } = backend;
  const running = atWork.get(db) ?? new Set();
  atWork.set(db, running);
  if (running.has(id)) return;
  running.add(id);
  void advance(backend, id)
    .catch((error: unknown) => {
      const isAway =
        error instanceof ApiFailure && (error.code === "DEVICE_OFFLINE" || error.code === "TASK_TIMEOUT");
      if (!(error instanceof ApiFailure)) console.error("[backend] a task could not be handed over:", error);
      const code = error instanceof ApiFailure ? error.code : "INTERNAL_ERROR";
      change(backend, id, { transfer_status: isAway ? "paused" : "failed", failure: code });
    })
    .finally(() => running.delete(id));
}

async function advance(backend: Backend, id: string) {
  const { db } = backend;
  const open = () => {
    const row = findContinuation(backend, id);
    return row?.status === "open" && row.creation_status !== "created" ? row : undefined;
  };
  const missing = () =>
    db.get<TaskFileRow>`SELECT * FROM task_files WHERE continuation_id = ${id} AND file_id IS NULL ORDER BY id LIMIT 1`;
  for (let row = open(), file = missing(); row && file; row = open(), file = missing()) {
    if (row.transfer_status !== "preparing") change(backend, id, { transfer_status: "preparing" });
    await bring(backend, row, file);
  }
  const row = open();
  if (!row) return;
  if (!row.workspace_id) return change(backend, id, { transfer_status: "ready" });

  change(backend, id, { transfer_status: "restoring" });
  const { recipient_id: userId, organization_id, workspace_id } = row;
  const work = db.get<{ device_id: string | null; working_dir: string | null }>`SELECT device_id, working_dir
    FROM workspaces WHERE id = ${workspace_id}`;
  if (!work?.device_id) throw deviceFailure("DEVICE_OFFLINE");
  const { device_id, working_dir } = work;
  const input = { organization_id, continuation_id: id, workspace_id, working_dir, device_id };
  const { session_id } = await askDevice(backend, { userId, deviceId: device_id }, "task.continue", input, {
    within: CREATION_PATIENCE,
  });
  if (!isOwnSession(backend, userId, session_id)) throw failure("NOT_FOUND");
  db.run`UPDATE session_continuations SET created_session_id = ${session_id} WHERE id = ${id}`;
  change(backend, id, { transfer_status: "ready", creation_status: "created" });
}

/** Brings a task's file to its new person. One that has gone meanwhile, or grown too large, stays behind. */
async function bring(backend: Backend, row: ContinuationRow, file: TaskFileRow) {
  const { db, storage } = backend;
  try {
    if (!file.path.startsWith(STORED)) {
      const order = orderWithOrigin(backend, row.source_session_id);
      if (!order) throw failure("NOT_FOUND");
      return await fetchFile(backend, file, order, SHARE_LIMITS.file, FILE_PATIENCE);
    }
    const copied = await storage.copy(
      file.path.slice(STORED.length).split("/")[0]!,
      row.owner_id,
      TASK_FILE_CONTEXT,
      file.id,
      row.organization_id,
    );
    db.run`UPDATE task_files SET file_id = ${copied.file_id} WHERE id = ${file.id}`;
  } catch (error) {
    const isGone = error instanceof ApiFailure && GONE.includes(error.code);
    if (!isGone) throw error;
    const left = { filename: file.path.split("/").at(-1)!, size_bytes: file.size };
    db.run`DELETE FROM task_files WHERE id = ${file.id}`;
    db.run`UPDATE session_continuations SET left_files = json_insert(left_files, '$[#]', json(${JSON.stringify(left)}))
      WHERE id = ${row.id}`;
  }
}

const GONE = ["NOT_FOUND", "FILE_TOO_LARGE", "PERMISSION_DENIED"];

type Changes = Partial<Pick<ContinuationRow, "status" | "transfer_status" | "creation_status" | "failure">>;

function change(backend: Backend, id: string, changes: Changes) {
  const { db } = backend;
  const row = findContinuation(backend, id);
  if (!row) return;
  const { status, transfer_status, creation_status, failure: code } = { ...row, failure: null, ...changes };
  db.run`UPDATE session_continuations SET version = version + 1, status = ${status},
    transfer_status = ${transfer_status}, creation_status = ${creation_status}, failure = ${code} WHERE id = ${id}`;
  db.afterCommit(() =>
    backend.events.publish({
      type: "session.continuation.changed",
      payload: {
        object_id: id,
        version: row.version + 1,
        conversation_id: row.conversation_id,
      } satisfies SessionShareEvents["session.continuation.changed"],
      audience: { userIds: [row.owner_id, row.recipient_id] },
      organizationId: row.organization_id,
    }),
  );
}

/** Whether the colleague works on the task already. */
export const isTaken = ({ creation_status, transfer_status }: ContinuationRow): boolean =>
  creation_status === "created" || transfer_status === "restoring";

export function withdraw(backend: Backend, row: ContinuationRow) {
  if (isTaken(row)) throw chatFailure("ALREADY_CONTINUED");
  if (row.status === "withdrawn") return;
  backend.db.transaction(() => {
    change(backend, row.id, { status: "withdrawn" });
    dropFiles(backend, { continuationId: row.id });
    const at = isoTime(Date.parse(row.created_at) + GIVEN_WITHIN);
    for (const { resource } of materialsOf(backend, row.source_session_id)) {
      const facts = resource && backend.resources.facts(resource.type, resource.id);
      if (facts) takeBackGiven(backend, facts, { by: row.owner_id, at, to: [row.recipient_id] });
    }
  });
}

/** Continues the task in a workspace. Fails at once while the device of that can't be reached. */
export function continueIn(backend: Backend, row: ContinuationRow, userId: string, workspaceId: string) {
  const { db } = backend;
  if (row.recipient_id !== userId || row.status !== "open") throw failure("PERMISSION_DENIED");
  if (row.creation_status === "created") return;
  const work = db.get<{ device_id: string | null }>`SELECT device_id FROM workspaces
    WHERE id = ${workspaceId} AND organization_id = ${row.organization_id}`;
  if (!work || !ownsWorkspace(backend, userId, workspaceId)) throw failure("NOT_FOUND");
  if (!work.device_id || !isOnLine(backend, { userId, deviceId: work.device_id }))
    throw deviceFailure("DEVICE_OFFLINE");
  db.run`UPDATE session_continuations SET workspace_id = ${workspaceId} WHERE id = ${row.id}`;
  change(backend, row.id, { transfer_status: "restoring" });
  goOn(backend, row.id);
}

/** Goes on with what waited for a device that is back. */
export function goOnFor(backend: Backend, userId: string) {
  const rows = backend.db.all<{ id: string }>`SELECT id FROM session_continuations
    WHERE transfer_status IN ('preparing', 'paused', 'restoring') AND status = 'open'
      AND ${userId} IN (owner_id, recipient_id)`;
  for (const { id } of rows) goOn(backend, id);
}
