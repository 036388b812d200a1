/*
 * Sends files into table cells part by part and keeps their state outside any component.
 * `startUpload` lists the files, enters them in the window's queue and lets a few workers run
 * them; a run creates a task on the server, sends the parts and completes it, telling both stores
 * how far it is. A finished or cancelled upload leaves this store, while a failed one stays with
 * its file so that it can be sent again. The subscription and the reset actions at the end carry
 * removals from the queue, resets and a regained connection over to these uploads.
 */
import { create } from "zustand";
import type { AttachmentReference } from "#protocol/tables/model.ts";
import { newId } from "#protocol/ids.ts";
import { askBeforeLoss } from "#src/services/askBeforeLoss.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { AttachmentApiService as api, type AttachmentPlace } from "./attachmentApi.ts";

/** A file on its way into a cell. */
export interface AttachmentUploadItem {
  id: string;
  /** The key of the cell, by `uploadTaskKey()`. */
  key: string;
  file: File;
  /** The address of a picture, straight from this computer. */
  picture?: string;
  /**
   * There is no state for success, as a finished item is removed. "error" is the one that a new
   * connection retries and that a removal from the queue's list ends.
   */
  status: "pending" | "uploading" | "error";
  /** How much has arrived, from 0 to 1. */
  progress: number;
}

interface UploadRequest extends AttachmentPlace {
  /** The record's id, also of one that isn't saved yet. */
  recordId: string;
  files: readonly File[];
  /**
   * Called for each file as it arrives, also after another attempt. Of those that were chosen after it, `later` are
   * there already.
   */
  onUploaded: (reference: AttachmentReference, later: readonly string[]) => void;
}

/**
 * What a single attempt needs. `startUpload` wraps the caller's `onUploaded` in this shape and
 * works out `later` itself.
 */
interface SingleRequest extends AttachmentPlace {
  onUploaded: (reference: AttachmentReference) => void;
}

interface UploadState {
  uploads: readonly AttachmentUploadItem[];
  startUpload: (request: UploadRequest) => void;
  abortUpload: (id: string) => void;
}

const log = createLogger("AttachmentUpload");
/**
 * Counts for one call of `startUpload`; a second call brings workers of its own.
 */
const AT_ONCE = 3;
const PICTURE_STAYS_MS = 10_000;

export const uploadTaskKey = ({ tableId, fieldId, recordId }: AttachmentPlace & { recordId: string }) =>
  [tableId, fieldId, recordId].join(" ");

/**
 * The uploads into cells, which go on while their record is closed. The window's list of uploads shows them, too, and
 * there they can be ended or tried again.
 */
export const useTableAttachmentUploadStore = create<UploadState>()((set, get) => {
  // Controllers of the attempts under way. A waiting or failed item has none, so whoever looks one
  // up must allow for that, except `send`, which `run` calls after setting it.
  const running = new Map<string, AbortController>();
  const queue = () => useUploadQueueStore.getState();
  const change = (id: string, changes: Partial<AttachmentUploadItem>) =>
    set(({ uploads }) => ({ uploads: uploads.map((one) => (one.id === id ? { ...one, ...changes } : one)) }));
  // The picture's address has to be read before the item is filtered out, or nothing could release
  // it any more.
  const drop = (id: string) => {
    running.delete(id);
    const picture = get().uploads.find((one) => one.id === id)?.picture;
    // whoever shows it may not have read it to its end
    if (picture) setTimeout(() => URL.revokeObjectURL(picture), PICTURE_STAYS_MS);
    set(({ uploads }) => ({ uploads: uploads.filter((one) => one.id !== id) }));
  };

  async function send(id: string, file: File, request: SingleRequest): Promise<void> {
    const { tableId, fieldId, onUploaded } = request;
    const { signal } = running.get(id)!;
    const tell = (progress: number) => {
      change(id, { status: "uploading", progress });
      queue().updateTask(id, { status: "uploading", progress });
    };
    // Also takes a retried item out of "error", so that another reconnect during the attempt
    // doesn't start it a second time.
    tell(0);
    const { name, size, type } = file;
    const task = await api.createUploadTask(
      { table_id: tableId, field_id: fieldId, files: [{ name, size, content_type: type }] },
      signal,
    );
    const item = task.items[0];
    if (!item)
      throw new Error(
        i18n.t("attachments:apiErrors.uploadTaskMissingItem", "未找到附件 {{name}} 的上传任务信息", { name }),
      );
    // Needs the ids of the task, so it can't be registered sooner. It gets no signal, because the
    // only one at hand is already aborted when this runs.
    const abandon = () => {
      void api
        .abortUpload(task.task_id, item.upload_item_id)
        .catch((error: unknown) => log.warn("Abort upload API failed, forcing local cancel:", error));
    };
    signal.addEventListener("abort", abandon);
    for (const part of item.parts) {
      // Part numbers start at 1. With a `part_size` of 8 and a file of 20 bytes, part 3 starts at
      // 16 and `slice` stops at the file's end, so the chunk has 4 bytes; half of it sent gives
      // (16 + 2) / 20 = 0.9.
      const from = (part.part_number - 1) * item.part_size;
      const chunk = file.slice(from, from + item.part_size);
      const onProgress = (fraction: number) => tell((from + chunk.size * fraction) / Math.max(1, size));
      // One part after another: the progress counts everything before `from` as sent, which
      // parallel parts would make untrue.
      await api.uploadPart(task.task_id, item, part, chunk, { onProgress, signal });
    }
    const reference = await api.completeUpload(task.task_id, item.upload_item_id, signal);
    // From here on the upload is complete, and a late abort must not ask the server to give it up.
    signal.removeEventListener("abort", abandon);
    onUploaded(reference);
  }

  // One attempt, with a fresh controller, since an aborted one can't be used again. A failed
  // upload is dealt with in here and not thrown on, so a worker goes on to its next file.
  async function run(id: string, file: File, request: SingleRequest): Promise<void> {
    const controller = new AbortController();
    running.set(id, controller);
    queue().registerCancelCallback(id, () => get().abortUpload(id));
    try {
      await send(id, file, request);
      drop(id);
      queue().updateTask(id, { status: "completed", progress: 1 });
    } catch (error) {
      // `abortUpload` has already dropped the item and marked the task cancelled; going on would
      // turn that into a failure.
      if (controller.signal.aborted) return;
      log.warn("a file didn't get into its cell:", error);
      running.delete(id);
      change(id, { status: "error" });
      const text = failureText(error, i18n.t("attachments:errors.uploadFailed", "附件上传失败"));
      queue().updateTask(id, { status: "failed", error: text });
    }
  }

  return {
    uploads: [],
    startUpload(request) {
      const added = request.files.map((file): AttachmentUploadItem => ({
        id: `kivdata-${newId()}`,
        key: uploadTaskKey(request),
        file,
        ...(file.type.startsWith("image/") && { picture: URL.createObjectURL(file) }),
        status: "pending",
        progress: 0,
      }));
      // Must come before the workers start, as they skip whatever isn't listed.
      set(({ uploads }) => ({ uploads: [...uploads, ...added] }));
      // One slot for each chosen file, shared by first attempts and retries. If the third of three
      // arrives first and then the first, the first gets the third's id as `later`, and the empty
      // slot of the second is left out.
      const arrived: (string | undefined)[] = added.map(() => undefined);
      const start = ({ id, file }: AttachmentUploadItem, place: number) =>
        run(id, file, {
          ...request,
          onUploaded(reference) {
            arrived[place] = reference.reference_id;
            request.onUploaded(
              reference,
              arrived.slice(place + 1).flatMap((one) => one ?? []),
            );
          },
        });
      for (const [place, one] of added.entries()) {
        const { id, file } = one;
        queue().addTask({ id, fileName: file.name, fileSize: file.size });
        queue().registerRetryCallback(id, () => start(one, place));
      }
      // The workers share this one iterator, so no file is taken twice. Of five files three start
      // at once, and the fourth starts when one of them ends.
      const waiting = added.entries();
      const work = async () => {
        // A file cancelled while it was waiting is no longer listed and is passed over.
        for (const [place, one] of waiting)
          if (get().uploads.some(({ id }) => id === one.id)) await start(one, place);
      };
      for (let count = 0; count < AT_ONCE; count++) void work();
    },
    abortUpload(id) {
      if (!get().uploads.some((one) => one.id === id)) return;
      // Before `drop`, which takes the controller out of `running`.
      running.get(id)?.abort();
      drop(id);
      queue().updateTask(id, { status: "cancelled" });
    },
  };
});

/** Last, but before those that somebody chose `later` in the same go: smaller ones are here sooner. */
export function withFile(
  now: readonly AttachmentReference[],
  added: AttachmentReference,
  later: readonly string[] = [],
): AttachmentReference[] {
  // A reference that is there already is moved, not doubled.
  const others = now.filter(({ reference_id }) => reference_id !== added.reference_id);
  // With [x, c] there and a added with `later` [b, c], the index is 1 and the result [x, a, c].
  // Without a match it is -1, and the file goes to the end.
  const next = others.findIndex(({ reference_id }) => later.includes(reference_id));
  return others.toSpliced(next < 0 ? others.length : next, 0, added);
}

// a picture that somebody has pasted is nowhere else
askBeforeLoss(() => useTableAttachmentUploadStore.getState().uploads.length > 0);

/** Who takes a failed one out of the window's list doesn't want it any more. */
useUploadQueueStore.subscribe(({ tasks }, before) => {
  // The queue also notifies about changes to other state, and those can't have removed a task.
  if (tasks === before.tasks) return;
  const { uploads, abortUpload } = useTableAttachmentUploadStore.getState();
  for (const { id, status } of uploads)
    if (status === "error" && !tasks.some((task) => task.id === id)) abortUpload(id);
});

registerResetAction("table-attachment-uploads", "reset", () => {
  const { uploads, abortUpload } = useTableAttachmentUploadStore.getState();
  // Each abort puts a new array into the store, so this loop over the old one misses nothing.
  for (const { id } of uploads) abortUpload(id);
});
registerResetAction("table-attachment-uploads", "reconnected", () => {
  const { uploads } = useTableAttachmentUploadStore.getState();
  const { retryTask } = useUploadQueueStore.getState();
  for (const { id, status } of uploads) if (status === "error") void retryTask(id);
});
