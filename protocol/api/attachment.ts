import type { AttachmentReference } from "../tables/model.ts";
import { get, post, put, remove } from "./path.ts";
import type { ConversionResult } from "./table.ts";

/**
 * Files in the cells of a table. Where a record is named, the server also puts the file into its cell or takes it out;
 * else the page writes the cell, which makes the file the table's.
 */
export const ATTACHMENT = {
  CREATE_UPLOAD_TASK: post<AttachmentUploadTask, CreateAttachmentUploadRequest>`/kivdata/attachments/uploads`,
  /**
   * Takes a part as the field "chunk" of a form, with `part_number` in the address. One that went to its own address
   * is reported at the same path ending in "/report-part", with `part_number`, `etag` and `part_size`.
   */
  UPLOAD_PART: (taskId: string, itemId: string) =>
    post<AttachmentPart>`/kivdata/attachments/uploads/${taskId}/items/${itemId}/part`,
  /** Puts the parts together; may be repeated. */
  COMPLETE_UPLOAD: (taskId: string, itemId: string) =>
    post<CompletedAttachment>`/kivdata/attachments/uploads/${taskId}/items/${itemId}/complete`,
  ABORT_UPLOAD: (taskId: string, itemId: string) =>
    post`/kivdata/attachments/uploads/${taskId}/items/${itemId}/abort`,
  /** Another reference to a file that the person may read, as a copy where it belongs elsewhere. */
  REUSE: post<
    AttachmentReference,
    { file_id: string; table_id: string; field_id: string; record_id?: string | null }
  >`/kivdata/attachments/reuse`,
  ACCESS_URL: post<
    { url: string },
    {
      file_id: string;
      table_id: string;
      field_id?: string | null;
      record_id?: string | null;
      reference_id?: string | null;
    }
  >`/kivdata/attachments/access-url`,
  /** Out of its cell. The file stays as long as the history can bring it back, also with `delete_file`. */
  REMOVE_REFERENCE: (referenceId: string) => remove`/kivdata/attachments/references/${referenceId}`,
  RECORD_ATTACHMENTS: (recordId: string) =>
    get<{ attachments: AttachmentReference[] }>`/kivdata/records/${recordId}/attachments`,
  /** Makes a field one for files. What its cells hold is cleared, as no value can become a file. */
  CONVERT_FIELD: (fieldId: string) => put<ConversionResult>`/kivdata/fields/${fieldId}/convert-to-attachment`,
} as const;

export interface CreateAttachmentUploadRequest {
  table_id: string;
  field_id: string;
  record_id?: string | null;
  files: { name: string; size: number; content_type: string }[];
}

export interface AttachmentUploadTask {
  task_id: string;
  /** One upload for each file, in the order of the files. */
  items: AttachmentUploadItemRecord[];
}

export interface AttachmentUploadItemRecord {
  upload_item_id: string;
  name: string;
  /** Size in bytes of each part but the last. */
  part_size: number;
  /** The file's parts, counted from 1; an empty file has one, too. */
  parts: { part_number: number; presigned_url: string }[];
}

export interface AttachmentPart {
  part_number: number;
  etag: string;
  size: number;
}

export interface CompletedAttachment {
  reference: AttachmentReference;
}
