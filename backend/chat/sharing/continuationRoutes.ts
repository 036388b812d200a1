/*
 * Serves the hand-over of a task from one colleague to another over HTTP, and hooks it up to
 * devices and recalled messages. Routes that name a hand-over pass through one check of sign-in
 * and membership, then leave the work to the shared functions. Transfers run on after the answer,
 * so a caller sees the state at that moment and learns of later changes by event or by asking
 * again. Routes for single files go by the id of the file or of the shared task, and check rights
 * by themselves.
 */
import { z } from "zod";
import {
  SESSION_CONTINUATION,
  SHARE_LIMITS,
  SHARED_TASK,
  type SessionContinuationWithMaterials,
} from "#protocol/api/sessionShare.ts";
import { TASK_FILE } from "#protocol/api/taskFile.ts";
import { mediaTypeOf } from "#protocol/mediaTypes.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, limitBody, pathId, readBody, readQuery, route } from "../../core/http.ts";
import {
  continuationDetail,
  findContinuation,
  materialsFor,
  referencesOf,
  requireContinuation,
} from "./continuationRecords.ts";
import { continueIn, createContinuation, goOn, goOnFor, isTaken, withdraw } from "./continuations.ts";
import { requireReader } from "./guests.ts";
import type { ContinuationRow, TaskFileRow } from "./schema.ts";
import { mayReadFile, previewFile, takeFile, TASK_FILE_CONTEXT } from "./taskFiles.ts";

const id = z.string().min(1).max(200);
/**
 * Leaving out include_context keeps the conversation, as nothing but an explicit false empties it.
 * Leaving out skip_oversized_files makes the first file that is too large fail the whole request.
 */
const requests = {
  create: z.object({
    source_session_id: id,
    recipient_user_id: id,
    client_request_id: id,
    include_context: z.boolean().optional(),
    skip_oversized_files: z.boolean().optional(),
    transfer_protocol: z.literal(2),
  }),
  list: z.object({ session_id: id }),
  read: z.object({ ids: z.array(id).max(SHARE_LIMITS.read) }),
  continue: z.object({ workspace_id: id }),
  file: z.object({ share_id: id, path: z.string().min(1).max(4_096) }),
};

/** Tasks that colleagues go on with, and the files of tasks that others see. */
export function serveContinuations(backend: Backend): void {
  const { api, db, hooks, sessions, storage } = backend;
  storage.judge(TASK_FILE_CONTEXT, (userId, fileId) => mayReadFile(backend, userId, fileId), {
    isConfidential: true,
  });
  // Takes up what is preparing, paused or restoring, whether this person gives or receives. A
  // transfer that has failed isn't among these and waits for the retry route.
  hooks.on("deviceOnLine", ({ userId }) => goOnFor(backend, userId));
  hooks.on("messageRecalled", ({ conversationId, messageId }) => {
    const offered = db.get<ContinuationRow>`SELECT * FROM session_continuations
      WHERE conversation_id = ${conversationId} AND message_id = ${messageId}`;
    // Without this check withdraw would throw ALREADY_CONTINUED inside the hook. A task that the
    // colleague already works on outlives its recalled card.
    if (offered && !isTaken(offered)) withdraw(backend, offered);
  });

  // Sending the same client_request_id again answers the hand-over that the first call made,
  // without a second card.
  api.post(SESSION_CONTINUATION.CREATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const row = await createContinuation(backend, userId, await readBody(c, requests.create));
    return answer<typeof SESSION_CONTINUATION.CREATE>(c, continuationDetail(backend, userId, row));
  });

  api.get(SESSION_CONTINUATION.LIST, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { session_id } = readQuery(c, requests.list);
    // Withdrawn ones are listed too. A recipient who asks with the same session gets an empty
    // list, since the owner must match.
    const rows = db.all<ContinuationRow>`SELECT * FROM session_continuations
      WHERE source_session_id = ${session_id} AND owner_id = ${userId} ORDER BY id DESC`;
    const continuations = rows.map((row) => continuationDetail(backend, userId, row));
    return answer<typeof SESSION_CONTINUATION.LIST>(c, { continuations });
  });

  api.post(SESSION_CONTINUATION.READ, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { ids } = await readBody(c, requests.read);
    // An unknown or foreign id yields ok: false in its place instead of failing the batch: of
    // three ids with a stranger's in the middle, the first and third still bring their details.
    const answers = ids.map((object_id) => {
      const row = findContinuation(backend, object_id);
      const isTheirs =
        row &&
        [row.owner_id, row.recipient_id].includes(userId) &&
        sessions.roleIn(row.organization_id, userId);
      return isTheirs
        ? { object_id, ok: true, detail: continuationDetail(backend, userId, row) }
        : { object_id, ok: false };
    });
    return answer<typeof SESSION_CONTINUATION.READ>(c, answers);
  });

  for (const endpoint of [SESSION_CONTINUATION.CONTINUATION, SESSION_CONTINUATION.HANDOFF])
    api.get(route(endpoint, "id"), (c) => {
      const { userId, row } = admit(c);
      const detail: SessionContinuationWithMaterials = {
        ...continuationDetail(backend, userId, row),
        references: referencesOf(backend, userId, row),
      };
      return answer<typeof SESSION_CONTINUATION.CONTINUATION>(c, detail);
    });

  api.delete(route(SESSION_CONTINUATION.WITHDRAW, "id"), (c) => {
    const { userId, row } = admit(c);
    // The recipient passes admit as well, so ownership needs its own check.
    if (row.owner_id !== userId) throw failure("PERMISSION_DENIED");
    withdraw(backend, row);
    return answer<typeof SESSION_CONTINUATION.WITHDRAW>(c, detailNow(userId, row));
  });

  api.post(route(SESSION_CONTINUATION.RETRY, "id"), (c) => {
    const { userId, row } = admit(c);
    // Does nothing while a transfer of this hand-over is running, so impatient repeats are
    // harmless.
    goOn(backend, row.id);
    return answer<typeof SESSION_CONTINUATION.RETRY>(c, detailNow(userId, row));
  });

  api.post(route(SESSION_CONTINUATION.CONTINUE, "id"), async (c) => {
    const { workspace_id } = await readBody(c, requests.continue);
    // Looked up after the body has arrived: nothing is awaited between here and continueIn, so its
    // checks see the current row.
    const { userId, row } = admit(c);
    continueIn(backend, row, userId, workspace_id);
    return answer<typeof SESSION_CONTINUATION.CONTINUE>(c, detailNow(userId, row));
  });

  api.get(route(TASK_FILE.MATERIALS, "id"), (c) => {
    const { userId, row } = admit(c);
    // A finished creation leaves the status open, so the recipient can still fetch the materials
    // afterwards.
    if (row.recipient_id !== userId || row.status !== "open") throw failure("PERMISSION_DENIED");
    return answer<typeof TASK_FILE.MATERIALS>(c, materialsFor(backend, row));
  });

  api.put(route(TASK_FILE.PUT, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    // Comes before arrayBuffer, which would otherwise take a body of whatever size into memory.
    await limitBody(c, SHARE_LIMITS.file);
    await takeFile(backend, userId, pathId(c, "id"), new Uint8Array(await c.req.arrayBuffer()));
    return answer<typeof TASK_FILE.PUT>(c);
  });

  api.get(route(TASK_FILE.CONTENT, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const fileId = pathId(c, "id");
    const row = db.get<TaskFileRow>`SELECT * FROM task_files WHERE id = ${fileId}`;
    // The file_id is null until the file has arrived. That case, an unknown id and a refused
    // reader end in the same NOT_FOUND.
    const content =
      row?.file_id && mayReadFile(backend, userId, fileId)
        ? await storage.contentOf(row.file_id, TASK_FILE_CONTEXT, fileId)
        : null;
    if (!row || !content) throw failure("NOT_FOUND");
    return c.body(new Uint8Array(content), 200, { "Content-Type": mediaTypeOf(row.path) });
  });

  api.get(route(SHARED_TASK.FILE, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { share_id, path } = readQuery(c, requests.file);
    const sessionId = pathId(c, "id");
    // previewFile isn't told who asks, so the reader must be checked before it.
    requireReader(backend, userId, sessionId, share_id);
    const preview = await previewFile(backend, sessionId, path);
    // the share may have ended while the file was on its way
    requireReader(backend, userId, sessionId, share_id);
    return answer<typeof SHARED_TASK.FILE>(c, preview);
  });

  function admit(c: Parameters<typeof pathId>[0]) {
    const { userId } = sessions.signedIn(c.req);
    return { userId, row: requireContinuation(backend, userId, pathId(c, "id")) };
  }

  // Reads the row again, because the one from admit still holds the version and status from before
  // the change.
  const detailNow = (userId: string, { id: same }: ContinuationRow) =>
    continuationDetail(backend, userId, findContinuation(backend, same)!);
}
