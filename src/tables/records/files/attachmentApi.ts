import {
  ATTACHMENT,
  type AttachmentUploadItemRecord,
  type CreateAttachmentUploadRequest,
} from "#protocol/api/attachment.ts";
import type { AttachmentReference } from "#protocol/tables/model.ts";
import { apiService } from "#src/services/api.ts";
import { uploadToPresignedUrl, withUploadRetry } from "#src/services/directUpload.ts";

/** The field of a record to which a file belongs; a new record has no id that the server knows. */
export interface AttachmentPlace {
  tableId: string;
  fieldId: string;
}

/** Addresses of parts are good for longer than any of them takes. */
const ADDRESS_LIFETIME_MS = 30 * 60_000;
/** How many further attempts follow the first. */
const RETRIES = 2;

interface PartOptions {
  onProgress: (fraction: number) => void;
  signal: AbortSignal;
}

export const AttachmentApiService = {
  createUploadTask: (body: CreateAttachmentUploadRequest, signal: AbortSignal) =>
    withUploadRetry(() => apiService.call(ATTACHMENT.CREATE_UPLOAD_TASK, { body }), {
      retries: RETRIES,
      signal,
    }),

  /** Straight to the storage, and then a word to the server that it is there. */
  async uploadPart(
    taskId: string,
    { upload_item_id: itemId }: AttachmentUploadItemRecord,
    { part_number, presigned_url: url }: AttachmentUploadItemRecord["parts"][number],
    chunk: Blob,
    { onProgress, signal }: PartOptions,
  ): Promise<void> {
    const transfer = {
      url,
      file: chunk,
      contentType: "application/octet-stream",
      expiresAfterMs: ADDRESS_LIFETIME_MS,
      onProgress,
      signal,
    };
    await withUploadRetry(() => uploadToPresignedUrl(transfer), { retries: RETRIES, signal });
    const report = ATTACHMENT.UPLOAD_PART(taskId, itemId).replace(/\/part$/, "/report-part");
    const part = new URLSearchParams({
      part_number: String(part_number),
      etag: "",
      part_size: String(chunk.size),
    });
    await apiService.request({ url: `${report}?${part}`, method: "POST" });
  },

  async completeUpload(taskId: string, itemId: string, signal: AbortSignal): Promise<AttachmentReference> {
    const complete = () => apiService.call(ATTACHMENT.COMPLETE_UPLOAD(taskId, itemId), { method: "POST" });
    return (await withUploadRetry(complete, { retries: RETRIES, signal })).reference;
  },

  async abortUpload(taskId: string, itemId: string): Promise<void> {
    await apiService.call(ATTACHMENT.ABORT_UPLOAD(taskId, itemId), { method: "POST" });
  },

  /** Makes another reference to a file that is stored already. */
  reuseAttachment: ({ tableId, fieldId }: AttachmentPlace, fileId: string): Promise<AttachmentReference> =>
    apiService.call(ATTACHMENT.REUSE, { body: { file_id: fileId, table_id: tableId, field_id: fieldId } }),

  /** An address that is good now: those in cells end. */
  async resolveAccessUrl({ tableId, fieldId }: AttachmentPlace, file: AttachmentReference): Promise<string> {
    const { file_id, reference_id } = file;
    const body = { file_id, reference_id, table_id: tableId, field_id: fieldId };
    return (await apiService.call(ATTACHMENT.ACCESS_URL, { body })).url;
  },
};
