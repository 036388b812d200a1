/*
 * Registers the HTTP routes that give documents out as Markdown or files, change them by text
 * edits, and turn uploads into document content. The handlers settle who asks and with which
 * right, leave the conversion to editText, exportFile, importFile or readWords, and shape the
 * answer. An import may run as a job, whose state and result are fetched later by its id, or
 * within the request itself. Pictures from an import wait for a document to take them: the direct
 * file route discards the rest when it ends, and for jobs a repeated sweep does so once results
 * are old.
 */
import type { Context } from "hono";
import { z } from "zod";
import {
  DOCUMENT,
  DOCUMENT_IMPORT,
  type ImportJobRecord,
  type ImportJobResultRecord,
  type ImportedThread,
} from "#protocol/api/document.ts";
import { documentToPlaintext } from "#protocol/docs/plaintext.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { languageFrom } from "#protocol/language.ts";
import { roleOn } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, languageOf, limitBody, pathId, readBody, readQuery, route } from "../../core/http.ts";
import type { Job } from "../../core/jobs.ts";
import { DAY, HOUR, every } from "../../core/time.ts";
import { oneLine } from "../../core/titles.ts";
import { requireRole } from "../../organizations/rights.ts";
import { admitToDocument } from "../catalog/admit.ts";
import { createDocument } from "../catalog/create.ts";
import { placeOf, recordFor } from "../catalog/records.ts";
import { readContent } from "../content/settle.ts";
import { writeBlocks } from "../content/writeBlocks.ts";
import type { DocumentRow } from "../schema.ts";
import { editText, textForAgents } from "./editText.ts";
import { exportFile } from "./exportFile.ts";
import { type ImportedFile, importFile, readWords } from "./importFile.ts";

/**
 * Names both the kind of job and the owner of the stored copy, so starting, finding, forgetting,
 * copying and dropping must all use this same value.
 */
const IMPORT = "document_import";
/** A window may come back for the result, and its pictures wait for their document. */
const RESULT_LIFE = 7 * DAY;
/**
 * Applies to files sent as the request's body; an import job names a stored file instead and does
 * not pass this check.
 */
const MAX_FILE_BYTES = 100 * 1024 * 1024;
const MAX_TEXT_BYTES = 20 * 1024 * 1024;

const isTrial = z.boolean().optional();
/**
 * An edit is either a list of replacements or an append. The union takes the first form that fits
 * and zod strips unknown keys, so a body with valid edits and an append counts as edits alone. An
 * empty old_text is refused, since it would match at every position.
 */
const requests = {
  edit: z.union([
    z.object({
      edits: z
        .array(
          z.object({
            old_text: z.string().min(1),
            new_text: z.string(),
            replace_all: z.boolean().optional(),
          }),
        )
        .min(1),
      is_trial: isTrial,
    }),
    z.object({ append: z.string(), after_block_id: z.string().optional(), is_trial: isTrial }),
  ]),
  export: z.object({ format: z.enum(["docx", "pdf"]) }),
  textExport: z.object({ format: z.enum(["markdown", "html", "txt"]) }),
  job: z.object({
    organization_id: z.string(),
    space_id: z.string().nullable().optional(),
    file_record_id: z.string(),
  }),
  file: z.object({ organization_id: z.string(), space_id: z.string().optional(), name: z.string().max(255) }),
  markdown: z.object({ organization_id: z.string(), markdown: z.string() }),
  imported: z.object({ organization_id: z.string(), source_key: z.string() }),
};

/**
 * Indexed by the format from either export request, so a format added to those enums needs an
 * entry here and in ENDINGS.
 */
const TYPES = {
  docx: "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  pdf: "application/pdf",
  markdown: "text/markdown;charset=utf-8",
  html: "text/html;charset=utf-8",
  txt: "text/plain;charset=utf-8",
};
const ENDINGS = { docx: "docx", pdf: "pdf", markdown: "md", html: "html", txt: "txt" };

/** Documents as files of other programs, in and out, and as the Markdown that agents change. */
export function transfer(backend: Backend) {
  const { api, db, jobs, sessions, storage, now } = backend;

  // ---- Agents

  api.get(route(DOCUMENT.MARKDOWN, "id"), (c) => {
    const { document } = admitToDocument(backend, c, "viewer");
    const markdown = textForAgents(readContent(backend, document.id).json);
    return answer<typeof DOCUMENT.MARKDOWN>(c, { title: document.title, markdown });
  });

  api.post(route(DOCUMENT.EDIT, "id"), async (c) => {
    const request = await readBody(c, requests.edit, MAX_TEXT_BYTES);
    const { who, document } = admitToDocument(backend, c, "editor");
    const origin = who.run ? "agent" : "save";
    // One function serves both the trial and the real write, so a trial meets the same errors as
    // the edit it stands for.
    const edit = (text: Parameters<typeof editText>[0]) => editText(text, request);
    // The outcome of a trial is dropped: it matters only whether the edit throws, which fails the
    // request before anything is written.
    if (request.is_trial) edit(readContent(backend, document.id).json);
    const { changed } = request.is_trial
      ? { changed: [] }
      : await writeBlocks(backend, document.id, edit, { who, origin });
    // The record is fetched after the write, so it shows the document as it now is; a trial
    // reports no changed blocks.
    return answer<typeof DOCUMENT.EDIT>(c, {
      document: recordFor(backend, who.userId, document.id),
      changed_block_ids: changed,
    });
  });

  // ---- Out

  api.get(route(DOCUMENT.EXPORT, "id"), async (c) => {
    const { format } = readQuery(c, requests.export);
    const { who, document } = admitToDocument(backend, c, "viewer");
    const file = await exportFile(backend, document, { format, who, language: languageFrom(languageOf(c)) });
    // encodeURIComponent leaves ' ( ) * as they are, but the filename* form does not allow them
    // bare. "Plan (a).pdf" becomes "Plan%20%28a%29.pdf".
    const name = encodeURIComponent(fileName(document, format)).replace(
      /['()*]/g,
      (sign) => `%${sign.charCodeAt(0).toString(16)}`,
    );
    // The plain ASCII filename is for clients that do not understand filename*; the others take
    // the real title from the second one.
    return c.body(file as Uint8Array<ArrayBuffer>, 200, {
      "Content-Type": TYPES[format],
      "Content-Disposition": `attachment; filename="document.${format}"; filename*=UTF-8''${name}`,
    });
  });

  api.get(route(DOCUMENT.TEXT_EXPORT, "id"), async (c) => {
    const { format } = readQuery(c, requests.textExport);
    const { who, document } = admitToDocument(backend, c, "viewer");
    const file = await exportFile(backend, document, { format, who, language: languageFrom(languageOf(c)) });
    return answer<typeof DOCUMENT.TEXT_EXPORT>(c, {
      content: new TextDecoder().decode(file),
      mime_type: TYPES[format],
      filename: fileName(document, format),
    });
  });

  // ---- In

  api.post(DOCUMENT_IMPORT.CREATE_JOB, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id: organizationId, file_record_id } = await readBody(c, requests.job);
    requireRole(backend, organizationId, userId);
    const id = jobs.start(IMPORT, { userId }, async (job) => {
      // a copy of its own, as whoever may read a file may import it
      const { file_id, file_name } = await storage.copy(
        file_record_id,
        userId,
        IMPORT,
        job.id,
        organizationId,
      );
      // The copy is needed only while it is read, so it goes whether the import succeeds or
      // throws.
      try {
        const content = (await storage.contentOf(file_id, IMPORT, job.id))!;
        return await importFile(backend, { name: file_name, content, organizationId, userId }, job.signal);
      } finally {
        storage.drop(IMPORT, job.id);
      }
    });
    return answer<typeof DOCUMENT_IMPORT.CREATE_JOB>(c, { job: findJob(c, id).record });
  });

  api.get(route(DOCUMENT_IMPORT.JOB, "id"), (c) =>
    answer<typeof DOCUMENT_IMPORT.JOB>(c, { job: findJob(c, pathId(c, "id")).record }),
  );

  api.get(route(DOCUMENT_IMPORT.JOB_RESULT, "id"), (c) => {
    const { record, result } = findJob(c, pathId(c, "id"));
    // A job that is still running or has failed has no result and answers like an unknown one; its
    // state comes from the job route.
    if (!result) throw failure("NOT_FOUND");
    const { document, title, pages, skipped, hasLeftMargins = false, pictures, comments = [] } = result;
    // Without a page count the key is left out altogether rather than sent as undefined, both on
    // the job and in its payload.
    const total = pages === undefined ? {} : { total_pages: pages };
    const job: ImportJobResultRecord = {
      ...record,
      ...total,
      result_payload: {
        pm_json: document,
        markdown: documentToMarkdown(document),
        plaintext: documentToPlaintext(document),
        title,
        ...total,
        skipped_images: skipped,
        skipped_margins: hasLeftMargins,
        uploaded_images: pictures.length,
        comments,
      },
    };
    return answer<typeof DOCUMENT_IMPORT.JOB_RESULT>(c, { job });
  });

  api.post(DOCUMENT_IMPORT.TEXT, async (c) => {
    const read = await readWords(await readSent(c, sessions.actor(c.req).userId), c.req.raw.signal);
    // Comments follow the text as paragraphs of their own. Pictures count whether or not they
    // could be kept: 3 read and 2 skipped give 5.
    return answer<typeof DOCUMENT_IMPORT.TEXT>(c, {
      markdown: [textForAgents(read.document), ...read.comments.map(writeComment)].join("\n\n"),
      pictures: read.pictures.length + read.skipped,
      has_left_margins: read.hasLeftMargins,
    });
  });

  api.post(DOCUMENT_IMPORT.FILE, async (c) => {
    const who = sessions.actor(c.req);
    const file = await readSent(c, who.userId);
    const read = await importFile(backend, file, c.req.raw.signal);
    const place = { organization_id: file.organizationId, space_id: file.spaceId };
    // Begins only after importFile has returned, as there are no pictures to discard before; from
    // here on, a failure to create the document must still release them.
    try {
      const { title, document: pm_json, comments } = read;
      const text = { title: oneLine(title).slice(0, 255), pm_json, comments };
      const id = await createDocument(backend, who, { ...place, ...text });
      return answer<typeof DOCUMENT_IMPORT.FILE>(c, {
        document: recordFor(backend, who.userId, id),
        skipped_images: read.skipped,
        skipped_margins: read.hasLeftMargins,
      });
    } finally {
      // those that the document has taken stay
      storage.discard(read.pictures);
    }
  });

  api.post(DOCUMENT_IMPORT.MARKDOWN, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, markdown } = await readBody(c, requests.markdown, MAX_TEXT_BYTES);
    requireRole(backend, organization_id, userId);
    // Wrapped as a file in bytes so that pasted Markdown takes the same path through importFile as
    // an upload.
    const file = { name: "text.md", content: new TextEncoder().encode(markdown), keepsHeading: true };
    const read = await importFile(backend, { ...file, organizationId: organization_id, userId });
    return answer<typeof DOCUMENT_IMPORT.MARKDOWN>(c, {
      markdown: documentToMarkdown(read.document),
      plaintext: documentToPlaintext(read.document),
      pm_json: read.document,
      skipped_images: read.skipped,
    });
  });

  api.get(DOCUMENT_IMPORT.IMPORTED, (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, source_key } = readQuery(c, requests.imported);
    // The first sort key is 0 for living documents and 1 for trashed ones, so a living one from
    // Monday comes before a trashed one from Tuesday; within each group the newest leads.
    const made = db.all<DocumentRow>`SELECT * FROM documents WHERE organization_id = ${organization_id}
      AND import_source_key = ${source_key} ORDER BY trashed_at IS NOT NULL, created_at DESC`;
    // The first row on which the user has a role wins, so a newer document closed to them is
    // passed over, and if none is left the answer is null.
    const own = made.find((document) => roleOn(backend, userId, placeOf(document)));
    return answer<typeof DOCUMENT_IMPORT.IMPORTED>(
      c,
      own ? { document: recordFor(backend, userId, own.id) } : null,
    );
  });

  /** The file that is the request's body. */
  async function readSent(c: Context, userId: string) {
    const { organization_id: organizationId, space_id: spaceId = null, name } = readQuery(c, requests.file);
    requireRole(backend, organizationId, userId);
    // Must come before arrayBuffer, which loads the whole body into memory; the role is checked
    // earlier still, so a refused sender's file is not read.
    await limitBody(c, MAX_FILE_BYTES);
    const content = new Uint8Array(await c.req.arrayBuffer());
    return { name, content, organizationId, spaceId, userId };
  }

  // Searches with the signed-in user's id, and turns an empty find into NOT_FOUND for the routes
  // that call it.
  function findJob(c: Context, id: string) {
    const job = jobs.find<ImportedFile>(IMPORT, id, sessions.signedIn(c.req).userId);
    if (!job) throw failure("NOT_FOUND");
    return { record: recordOf(job, languageOf(c)), result: job.result };
  }

  // Jobs without a result, such as failed ones, have no pictures to discard.
  const forget = () => {
    for (const { result } of jobs.forget<ImportedFile>(IMPORT, now() - RESULT_LIFE))
      if (result) storage.discard(result.pictures);
  };
  // Runs once at the start too, so that a process restarted more often than every six hours still
  // sweeps.
  forget();
  return every(6 * HOUR, forget);
}

/**
 * A finished job is "partial_ready" if at least one picture was skipped and "ready" if none was;
 * other states pass unchanged. The reason of a failure is spread last, so its keys would replace
 * those above.
 */
const recordOf = (
  { id, state, result, failure: refusal }: Job<ImportedFile>,
  language: string,
): ImportJobRecord => ({
  id,
  status: state === "done" ? (result?.skipped ? "partial_ready" : "ready") : state,
  error_message: refusal?.messageIn(language) ?? null,
  ...refusal?.reason,
});

/**
 * A thread on "price" with two messages gives [Comment on "price": Too high | Agreed]; one without
 * selected text starts with [Comment: instead.
 */
const writeComment = ({ selected_text, messages }: ImportedThread) =>
  `[Comment${selected_text ? ` on "${selected_text}"` : ""}: ${messages.map(oneLine).join(" | ")}]`;

/** A name that every system takes. */
function fileName({ title }: DocumentRow, format: keyof typeof ENDINGS): string {
  // A run of control characters or signs that file systems refuse becomes one space: "Q1/Q2" turns
  // into "Q1 Q2".
  const name = title.replace(/[\p{Cc}<>:"/\\|?*]+/gu, " ").trim();
  // Cutting at 120 may split a surrogate pair, and encodeURIComponent throws on a lone half, so
  // toWellFormed replaces it. A title with nothing left, such as "???", becomes "document".
  return `${name.slice(0, 120).toWellFormed() || "document"}.${ENDINGS[format]}`;
}
