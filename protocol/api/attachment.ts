import { path } from "./path.ts";

/** Files in the cells of a table. */
export const ATTACHMENT = {
  CREATE_UPLOAD_TASK: "/kivdata/attachments/uploads",
  /** A part is sent here, or reported at the same address ending in "/report-part". */
  UPLOAD_PART: (taskId: string, itemId: string) =>
    path`/kivdata/attachments/uploads/${taskId}/items/${itemId}/part`,
  COMPLETE_UPLOAD: (taskId: string, itemId: string) =>
    path`/kivdata/attachments/uploads/${taskId}/items/${itemId}/complete`,
  ABORT_UPLOAD: (taskId: string, itemId: string) =>
    path`/kivdata/attachments/uploads/${taskId}/items/${itemId}/abort`,
  REUSE: "/kivdata/attachments/reuse",
  ACCESS_URL: "/kivdata/attachments/access-url",
  REMOVE_REFERENCE: (referenceId: string) => path`/kivdata/attachments/references/${referenceId}`,
  RECORD_ATTACHMENTS: (recordId: string) => path`/kivdata/records/${recordId}/attachments`,
  CONVERT_FIELD: (fieldId: string) => path`/kivdata/fields/${fieldId}/convert-to-attachment`,
} as const;
