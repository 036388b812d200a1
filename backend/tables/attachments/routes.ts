import type { Context } from "hono";
import { z } from "zod";
import { ATTACHMENT } from "#protocol/api/attachment.ts";
import { anotherReference } from "#protocol/tables/copiedCell.ts";
import type { AttachmentReference } from "#protocol/tables/model.ts";
import type { Backend } from "../../core/backend.ts";
import { failure, invalid } from "../../core/failure.ts";
import { answer, limitBody, pathId, readBody, readQuery, route } from "../../core/http.ts";
import { DAY, isoTime } from "../../core/time.ts";
import { contentType } from "../../storage/contentType.ts";
import { findField } from "../catalog/changeFields.ts";
import { convertField } from "../catalog/convertField.ts";
import { tableFailure } from "../failures.ts";
import { readRecords } from "../recordRows.ts";
import { type Admitted, admitReader, admitToTable, fieldsFor } from "../rights.ts";
import { FILE_CONTEXT, findRecord } from "../schema.ts";
import { isOfFiles, putIntoCell, referenceTo, removeReference, tableOfReference } from "./references.ts";

/** What the address of an upload says; the files themselves are those that its person has announced. */
interface UploadTask {
  userId: string;
  tableId: string;
  fieldId: string;
  recordId: string | null;
}

const TASK = "attachment-upload";
const TASK_LIFE = DAY;
const UNCLAIMED_LIFE = 7 * DAY;
/** How large a part may be, with what a form has around it. */
const MAX_PART_BYTES = 9 * 1024 * 1024;

const place = {
  table_id: z.string(),
  field_id: z.string(),
  record_id: z.string().min(1).nullish().catch(null),
};
const requests = {
  upload: z.object({
    ...place,
    files: z
      .array(
        z.object({
          name: z.string().trim().min(1).max(255),
          size: z.number().int().min(0),
          content_type: contentType.catch("application/octet-stream"),
        }),
      )
      .min(1)
      .max(100),
  }),
  part: z.object({ part_number: z.coerce.number().int().min(1) }),
  report: z.object({
    part_number: z.coerce.number().int().min(1),
    etag: z.string().default(""),
    part_size: z.coerce.number().int().min(0),
  }),
  reuse: z.object({ ...place, file_id: z.string() }),
  access: z.object({ file_id: z.string(), table_id: z.string() }),
};

/** Files on their way into cells. */
export function attachmentRoutes(backend: Backend) {
  const { api, db, storage, tickets, now } = backend;

  // of drafts that were closed; a week, since people come back to these
  storage.discardUnclaimed(FILE_CONTEXT, isoTime(now() - UNCLAIMED_LIFE));

  api.post(ATTACHMENT.CREATE_UPLOAD_TASK, async (c) => {
    const request = await readBody(c, requests.upload);
    const { table_id, field_id, record_id = null } = request;
    const { who, table } = admitToCell(c, { tableId: table_id, fieldId: field_id, recordId: record_id });
    const items = db.transaction(() =>
      request.files.map(({ name, size, content_type }) => {
        const { file_id, piece_size, pieces } = storage.expect({
          name,
          size,
          content_type,
          organization_id: table.organization_id,
          user_id: who.userId,
          context: FILE_CONTEXT,
          contextId: table.id,
        });
        const parts = pieces.map((presigned_url, index) => ({ part_number: index + 1, presigned_url }));
        return { upload_item_id: file_id, name, part_size: piece_size, parts };
      }),
    );
    const task: UploadTask = {
      userId: who.userId,
      tableId: table.id,
      fieldId: field_id,
      recordId: record_id,
    };
    return answer<typeof ATTACHMENT.CREATE_UPLOAD_TASK>(c, {
      task_id: tickets.give(TASK, task, now() + TASK_LIFE),
      items,
    });
  });

  const part = route(ATTACHMENT.UPLOAD_PART, "task", "item");
  api.post(part, async (c) => {
    const { who } = admitToUpload(c);
    const { part_number } = readQuery(c, requests.part);
    await limitBody(c, MAX_PART_BYTES);
    const { chunk } = await c.req.parseBody();
    if (!(chunk instanceof File)) throw invalid("chunk", "there is no file");
    const etag = await storage.takePiece(pathId(c, "item"), who.userId, part_number, chunk.stream());
    return answer<typeof ATTACHMENT.UPLOAD_PART>(c, { part_number, etag, size: chunk.size });
  });

  // the storage has noticed it; whether all are there, it says at the end
  api.post(part.replace(/part$/, "report-part"), (c) => {
    admitToUpload(c);
    const { part_number, etag, part_size } = readQuery(c, requests.report);
    return answer<typeof ATTACHMENT.UPLOAD_PART>(c, { part_number, etag, size: part_size });
  });

  api.post(route(ATTACHMENT.COMPLETE_UPLOAD, "task", "item"), async (c) => {
    const { who } = admitToUpload(c);
    const file = await storage.putTogether(pathId(c, "item"), who.userId);
    // the right may have gone meanwhile, or the field
    const { field, recordId, ...admitted } = admitToUpload(c);
    const reference = referenceTo(file, { field, recordId });
    if (recordId) putIntoCell(backend, admitted, field, recordId, reference);
    return answer<typeof ATTACHMENT.COMPLETE_UPLOAD>(c, { reference });
  });

  api.post(route(ATTACHMENT.ABORT_UPLOAD, "task", "item"), (c) => {
    const { who } = admitToUpload(c);
    storage.discard([pathId(c, "item")], who.userId);
    return answer<typeof ATTACHMENT.ABORT_UPLOAD>(c);
  });

  api.post(ATTACHMENT.REUSE, async (c) => {
    const { file_id, table_id, field_id, record_id } = await readBody(c, requests.reuse);
    const asked = { tableId: table_id, fieldId: field_id, recordId: record_id ?? null };
    const { who, table } = admitToCell(c, asked);
    const own = storage.find(file_id, who.userId, FILE_CONTEXT, table.id);
    const file =
      own ?? (await storage.copy(file_id, who.userId, FILE_CONTEXT, table.id, table.organization_id));
    const { field, recordId, ...admitted } = admitToCell(c, asked);
    const reference = referenceTo(file, { field, recordId }, anotherReference(file.file_id));
    if (recordId) putIntoCell(backend, admitted, field, recordId, reference);
    return answer<typeof ATTACHMENT.REUSE>(c, reference);
  });

  api.post(ATTACHMENT.ACCESS_URL, async (c) => {
    const { file_id, table_id } = await readBody(c, requests.access);
    const { who, table } = admitReader(backend, c, table_id);
    const file = storage.find(file_id, who.userId, FILE_CONTEXT, table.id);
    if (!file) throw failure("NOT_FOUND");
    return answer<typeof ATTACHMENT.ACCESS_URL>(c, { url: file.access_url });
  });

  api.delete(route(ATTACHMENT.REMOVE_REFERENCE, "reference"), (c) => {
    const referenceId = pathId(c, "reference");
    const tableId = tableOfReference(backend, referenceId, FILE_CONTEXT);
    removeReference(backend, admitToTable(backend, c, tableId, "editor"), referenceId);
    return answer<typeof ATTACHMENT.REMOVE_REFERENCE>(c);
  });

  api.get(route(ATTACHMENT.RECORD_ATTACHMENTS, "record"), (c) => {
    const recordId = pathId(c, "record");
    const found = findRecord(db, recordId);
    const admitted = admitReader(backend, c, found?.table.id);
    const fields = fieldsFor(backend, admitted).filter(isOfFiles);
    const files = storage.addressesOf(FILE_CONTEXT, admitted.table.id);
    const [record] = readRecords(db, admitted.table, fields, [found!.n], files);
    const attachments = fields.flatMap((field) =>
      ((record?.fields[field.id] ?? []) as AttachmentReference[]).map((file) => ({
        ...file,
        table_id: field.table_id,
        field_id: field.id,
        record_id: recordId,
      })),
    );
    return answer<typeof ATTACHMENT.RECORD_ATTACHMENTS>(c, { attachments });
  });

  api.put(route(ATTACHMENT.CONVERT_FIELD, "field"), async (c) => {
    const fieldId = pathId(c, "field");
    const table = db.get<{ id: string }>`SELECT table_id AS id FROM table_fields WHERE id = ${fieldId}`;
    const admitted = admitToTable(backend, c, table?.id, "editor");
    const field = findField(backend, admitted, fieldId);
    const result = await convertField(backend, admitted, field, { target_type: "attachment" });
    return answer<typeof ATTACHMENT.CONVERT_FIELD>(c, result);
  });

  function admitToUpload(c: Context) {
    const task = tickets.read<UploadTask>(TASK, pathId(c, "task"));
    const admitted = task && admitToCell(c, task);
    if (admitted?.who.userId !== task?.userId || !admitted) throw failure("NOT_FOUND");
    return admitted;
  }

  /** Refuses unless this person may write there now. */
  function admitToCell(c: Context, { tableId, fieldId, recordId }: Omit<UploadTask, "userId">) {
    const admitted: Admitted = admitToTable(backend, c, tableId, "editor");
    const field = findField(backend, admitted, fieldId);
    if (!isOfFiles(field)) throw tableFailure("FIELD_TYPE_UNSUPPORTED");
    if (recordId && findRecord(db, recordId)?.table.id !== tableId) throw tableFailure("RECORD_GONE");
    return { ...admitted, field, recordId: recordId ?? undefined };
  }
}
