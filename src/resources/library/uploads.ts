/*
 * Runs uploads from a waiting list that all libraries share, a few at a time, and mirrors their
 * state in the upload queue's store. uploadFiles lines the files up, startNext starts as many as
 * there is room for, and run sends the file, files it in its folder and then calls startNext
 * again. A retry puts the same Upload object back in line with a fresh promise.
 */
import { newId } from "#protocol/ids.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import { WORKSPACE } from "#protocol/api/workspace.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import {
  BillingBlockedError,
  directUpload,
  StorageQuotaExceededError,
  UploadCancelledError,
} from "#src/services/directUpload.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { showBillingErrorToast } from "#src/shell/billingToast.ts";
import type { FolderTarget } from "../place.ts";
import { tellLists } from "../serverChanges.ts";

/** Files on their way into a library, however many, whatever the window shows meanwhile. */

const log = createLogger("LibraryUploads");
const AT_ONCE = 4;

export interface Upload {
  /** The upload's id in the queue. */
  id: string;
  file: File;
  target: FolderTarget;
  /** How the latest try has ended; nothing while it is under way. */
  end: "done" | "failed" | "cancelled" | null;
  /** Settles when the latest try has ended. */
  ended: Promise<void>;
  hasEnded(end: "done" | "failed" | "cancelled"): void;
}

let waiting: Upload[] = [];
/**
 * Uploads under way, by upload id; its size is what AT_ONCE limits.
 */
const running = new Map<string, AbortController>();

registerResetAction("library-uploads", "reset", () => {
  // The line is emptied because every aborted run calls startNext at its end, which would
  // otherwise start the next ones.
  waiting = [];
  for (const controller of running.values()) controller.abort();
});

const queue = () => useUploadQueueStore.getState();

export function uploadFiles(files: readonly File[], target: FolderTarget): Upload[] {
  const uploads = files.map((file) => {
    const upload: Upload = { id: newId(), file, target, ...newTry() };
    queue().addTask({ id: upload.id, fileName: file.name, fileSize: file.size });
    queue().registerRetryCallback(upload.id, () => {
      // The same object is changed in place, so whoever holds it, such as whenUploaded, sees the
      // new try.
      Object.assign(upload, newTry());
      line(upload);
      startNext();
    });
    line(upload);
    return upload;
  });
  startNext();
  return uploads;
}

/**
 * Waits for uploads. Answers once none of them is on its way, those included that people have tried again meanwhile.
 */
export async function whenUploaded(uploads: readonly Upload[]): Promise<void> {
  // A retry swaps the promise, so one round of waiting may not be enough: if A fails and is tried
  // again while B still runs, the next round waits for A's new promise.
  while (uploads.some(({ end }) => end === null)) await Promise.all(uploads.map(({ ended }) => ended));
}

function newTry(): Pick<Upload, "end" | "ended" | "hasEnded"> {
  const { promise, resolve } = Promise.withResolvers<void>();
  return {
    end: null,
    ended: promise,
    // Sets end through "this", so it must be called on the upload itself, and before resolving, so
    // that those who wait find it set.
    hasEnded(end) {
      this.end = end;
      resolve();
    },
  };
}

function line(upload: Upload): void {
  const { id } = upload;
  queue().registerCancelCallback(id, () => {
    // Asked before the upload is taken out of the line, as the answer would be false afterwards.
    const isWaiting = waiting.includes(upload);
    waiting = waiting.filter((other) => other !== upload);
    // one that is under way may arrive all the same
    if (isWaiting) upload.hasEnded("cancelled");
    else running.get(id)?.abort();
  });
  waiting.push(upload);
}

function startNext(): void {
  // run enters itself in the running map before its first await, so the size is up to date at each
  // turn of this loop.
  while (running.size < AT_ONCE && waiting.length > 0) void run(waiting.shift()!);
}

async function run(upload: Upload): Promise<void> {
  const { id, file, target } = upload;
  const controller = new AbortController();
  running.set(id, controller);
  queue().updateTask(id, { status: "uploading" });
  try {
    const { organizationId, spaceId, collectionId } = target;
    const { fileId } = await directUpload(file, file.name, {
      folder: "library",
      module: "files",
      contextType: "file",
      organizationId,
      signal: controller.signal,
      onProgress: (progress) => queue().updateTask(id, { progress }),
    });
    const body = { file_record_id: fileId, title: file.name, collection_id: collectionId };
    // The abort signal isn't passed here: a cancel that comes after the file itself has been sent
    // no longer stops it.
    await apiService.call(
      spaceId ? WORKSPACE.FILE_UPLOAD(spaceId) : ORGANIZATION.FILE_UPLOAD(organizationId),
      { body },
    );
    queue().updateTask(id, { status: "completed", progress: 1 });
    upload.hasEnded("done");
    tellLists();
  } catch (error) {
    const isCancelled = error instanceof UploadCancelledError;
    if (isCancelled) queue().updateTask(id, { status: "cancelled" });
    else fail(id, target, error);
    upload.hasEnded(isCancelled ? "cancelled" : "failed");
  }
  // The place must be given up before startNext counts, or the line would stall at the limit.
  running.delete(id);
  startNext();
}

/**
 * Ends an upload that failed. Where there is no room for one, there is none for the others that wait, and where one may
 * not go, no other may.
 */
function fail(id: string, target: FolderTarget, error: unknown): void {
  log.warn("a file was not uploaded:", error);
  // No room stops everything that waits, whatever its target; a 403 or 404 stops only what waits
  // for the same folder. Uploads already running go on in both cases.
  const isFull = error instanceof StorageQuotaExceededError || error instanceof BillingBlockedError;
  const isShut = !isFull && error instanceof ApiError && [403, 404].includes(error.status);
  const reason = isShut
    ? i18n.t("context:library.placeGone", "这个位置已被删除，或你不能再向其中添加内容")
    : failureText(error, i18n.t("context:library.uploadFailed", "上传失败"));
  if (isFull) showBillingErrorToast(error);
  const isLost = (other: Upload) => isFull || (isShut && isSamePlace(other.target, target));
  // Picked out before the line is replaced, as their tasks and promises must still be ended below.
  const others = waiting.filter(isLost);
  waiting = waiting.filter((other) => !isLost(other));
  for (const each of [id, ...others.map((upload) => upload.id)])
    queue().updateTask(each, { status: "failed", error: reason });
  for (const other of others) other.hasEnded("failed");
}

const isSamePlace = (one: FolderTarget, other: FolderTarget) =>
  one.organizationId === other.organizationId &&
  one.spaceId === other.spaceId &&
  one.collectionId === other.collectionId;
