import type { TaskFilesOrder } from "#protocol/api/taskFile.ts";
import type { SharedFilePreview } from "#protocol/api/sessionShare.ts";
import { SHARE_LIMITS } from "#protocol/api/sessionShare.ts";
import { decodeText } from "#protocol/decodeText.ts";
import { newId } from "#protocol/ids.ts";
import { mediaTypeOf } from "#protocol/mediaTypes.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { SECOND } from "../../core/time.ts";
import { deviceFailure } from "../../devices/failures.ts";
import { askDevice } from "../../devices/line.ts";
import { homeOf } from "../home.ts";
import { isOwnSession } from "../rights.ts";
import { materialsOf } from "./materials.ts";
import type { TaskFileRow } from "./schema.ts";
import { guestShareOf } from "./shares.ts";

/** What the storage calls the owner of such a file: each has its own, by its id here. */
export const TASK_FILE_CONTEXT = "task_file";

/** Begins the place of a file that a message brought along: its id follows, then "/" and its name. */
export const STORED = "stored:";

const PATIENCE = 30 * SECOND;
/** How much of a text is shown: its beginning. */
const TEXT_BYTES = 256 * 1024;

/** Names a task to the device where its files lie. */
export function orderFor({ db }: Pick<Backend, "db">, sessionId: string): TaskFilesOrder {
  return db.get<TaskFilesOrder>`SELECT chat_sessions.organization_id, chat_sessions.id AS session_id, working_dir
    FROM chat_sessions JOIN workspaces ON workspaces.id = workspace_id WHERE chat_sessions.id = ${sessionId}`!;
}

/** A file that the task has made or was given, brought here from its owner's computer as it is now. */
export async function previewFile(
  backend: Backend,
  sessionId: string,
  named: string,
): Promise<SharedFilePreview> {
  const { db, storage } = backend;
  const material = materialsOf(backend, sessionId).find(
    ({ path, fileId }) => named === path || named === fileId,
  );
  if (!material) throw failure("NOT_FOUND");
  const { user_id: ownerId, organization_id: organizationId } = db.get<{
    user_id: string;
    organization_id: string;
  }>`SELECT user_id, organization_id FROM chat_sessions WHERE id = ${sessionId}`!;
  const place = material.path ?? `${STORED}${material.fileId}/${material.title}`;
  db.run`INSERT OR IGNORE INTO task_files (id, organization_id, owner_id, session_id, path)
    VALUES (${newId()}, ${organizationId}, ${ownerId}, ${sessionId}, ${place})`;
  const row =
    db.get<TaskFileRow>`SELECT * FROM task_files WHERE session_id = ${sessionId} AND path = ${place}`!;

  if (material.path) await fetchFile(backend, row, orderFor(backend, sessionId), SHARE_LIMITS.preview);
  else if (!row.file_id) {
    const copy = await storage.copy(material.fileId!, ownerId, TASK_FILE_CONTEXT, row.id, organizationId);
    db.run`UPDATE task_files SET file_id = ${copy.file_id}, size = ${copy.file_size} WHERE id = ${row.id}`;
  }
  const [record] = storage.filesOf(TASK_FILE_CONTEXT, row.id);
  if (!record) throw failure("NOT_FOUND");
  const { file_name: filename, file_size: size_bytes, access_url: url } = record;
  const preview_kind = kindOf(mediaTypeOf(filename));
  const about = { filename, size_bytes };
  if (preview_kind === "other") {
    const bytes = await storage.contentOf(record.file_id, TASK_FILE_CONTEXT, row.id);
    const truncated = size_bytes > TEXT_BYTES;
    const content = bytes && decodeText(bytes.subarray(0, TEXT_BYTES), truncated)?.text;
    if (typeof content === "string") {
      const data = { kind: "text" as const, content, truncated };
      return { ...about, preview_kind: "text", transport: { mode: "inline", data } };
    }
  }
  return { ...about, preview_kind, transport: { mode: "signed_url", url } };
}

/** Has the owner's device send a task's file, unless it is the one that is here. */
export async function fetchFile(
  backend: Backend,
  { id, owner_id: userId, path, version, file_id }: TaskFileRow,
  order: TaskFilesOrder,
  max_bytes: number,
  within = PATIENCE,
) {
  const deviceId = homeOf(backend, order.session_id);
  if (!deviceId) throw deviceFailure("DEVICE_OFFLINE");
  const known = file_id ? version : null;
  const input = { ...order, file_id: id, path, max_bytes, version: known };
  const sent = await askDevice(backend, { userId, deviceId }, "task.send_file", input, { within });
  backend.db.run`UPDATE task_files SET version = ${sent.version}, size = ${sent.size_bytes} WHERE id = ${id}`;
}

/** Takes a task's file from the device that was asked for it. */
export async function takeFile(backend: Backend, userId: string, id: string, content: Uint8Array) {
  const { db, storage } = backend;
  const row = db.get<TaskFileRow>`SELECT * FROM task_files WHERE id = ${id} AND owner_id = ${userId}`;
  if (!row) throw failure("NOT_FOUND");
  const name = row.path.split("/").at(-1)!;
  storage.drop(TASK_FILE_CONTEXT, id);
  const file = { name, content_type: mediaTypeOf(name), content };
  const owner = { organization_id: row.organization_id, user_id: userId };
  const record = await storage.add({ ...file, ...owner }, TASK_FILE_CONTEXT, id);
  db.run`UPDATE task_files SET file_id = ${record.file_id}, size = ${record.file_size} WHERE id = ${id}`;
}

/** Whether somebody may read a task's file: whoever has the task before them, or has been handed it. */
export function mayReadFile(backend: Backend, userId: string, id: string): boolean {
  const row = backend.db.get<TaskFileRow>`SELECT * FROM task_files WHERE id = ${id}`;
  if (!row || !backend.sessions.roleIn(row.organization_id, userId)) return false;
  if (row.session_id)
    return (
      isOwnSession(backend, userId, row.session_id) ||
      guestShareOf(backend, userId, row.session_id) !== undefined
    );
  return (
    backend.db.get`SELECT 1 FROM session_continuations WHERE id = ${row.continuation_id}
      AND status = 'open' AND ${userId} IN (owner_id, recipient_id)` !== undefined
  );
}

/** The task is about to be deleted, or is handed over no more. */
export function dropFiles(
  { db, storage }: Backend,
  { sessionId = "", continuationId = "" }: { sessionId?: string; continuationId?: string },
) {
  const rows = db.all<{ id: string }>`DELETE FROM task_files
    WHERE session_id = ${sessionId} OR continuation_id = ${continuationId} RETURNING id`;
  for (const { id } of rows) storage.drop(TASK_FILE_CONTEXT, id);
}

function kindOf(mediaType: string): SharedFilePreview["preview_kind"] {
  if (mediaType === "application/pdf") return "pdf";
  const [kind] = mediaType.split("/");
  return kind === "image" || kind === "video" || kind === "audio" ? kind : "other";
}
