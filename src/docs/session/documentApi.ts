import {
  type CreateImportJobRequest,
  DOCUMENT,
  DOCUMENT_IMPORT,
  type DocumentAnswer,
  type DocumentDetail,
  type FileExportFormat,
  type ImportJobRecord,
  type ImportJobStatus,
  type ImportedThread,
} from "#protocol/api/document.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { fetchApiFile } from "#src/services/apiFile.ts";
import i18n from "#src/services/i18n.ts";
import { delay, withTimeout } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";

const log = createLogger("KivDoc");

const EXPORT_LIMIT_MS = 60_000;
const JOB_PAUSE_MS = 500;

export interface DocumentContentPayload {
  /** What the edit started from. */
  baseVersion: number | null;
  baseUpdatedAt?: string | null;
  title?: string;
  pmJson: DocumentNode;
  markdown: string;
  plaintext?: string;
}

/** Loads a document with its text, also when that only stands in its last revision. */
export async function getDocument(documentId: string): Promise<DocumentDetail> {
  const detail = await apiService.call(DOCUMENT.DETAIL(documentId));
  log.debug("loaded", { documentId, version: detail.document.latest_version });
  const { content, latest_revision: revision } = detail;
  const isEmpty =
    !content?.description_json?.content?.length &&
    !content?.description_markdown &&
    !content?.description_plaintext;
  if (!isEmpty || !revision) return detail;
  return {
    ...detail,
    content: {
      description_json: revision.content_pm_json,
      description_markdown: revision.content_markdown ?? "",
      description_plaintext: revision.content_plaintext ?? "",
    },
  };
}

/** Refused with a version conflict when somebody else has written since the base. */
export async function saveDocumentContent(
  documentId: string,
  { baseVersion, baseUpdatedAt, title, pmJson, markdown, plaintext }: DocumentContentPayload,
): Promise<DocumentAnswer> {
  log.debug("saving", { documentId, baseVersion, length: markdown.length });
  const answer = await apiService.call(DOCUMENT.SAVE_CONTENT(documentId), {
    body: {
      base_version: baseVersion,
      base_updated_at: baseUpdatedAt ?? null,
      ...(title !== undefined && { title }),
      content_pm_json: pmJson,
      content_markdown: markdown,
      content_plaintext: plaintext ?? "",
    },
  });
  log.debug("saved", { documentId, version: answer.document.latest_version });
  return answer;
}

const CONFLICT_WORDS = /版本冲突|version conflict/i;

/** Whether an error means that others have written meanwhile, in whichever form the refusal comes. */
export function isKivDocVersionConflictError(error: unknown): boolean {
  if (typeof error === "string") return CONFLICT_WORDS.test(error);
  if (typeof error !== "object" || error === null) return false;
  const { status, statusCode, code, errorCode, message } = error as Record<string, unknown>;
  return (
    (status ?? statusCode) === 409 ||
    /^version_conflict$/i.test(String(code || errorCode)) ||
    CONFLICT_WORDS.test(String(message))
  );
}

/** The document as a file for other programs. */
export async function exportDocumentFile(
  documentId: string,
  format: FileExportFormat,
): Promise<{ blob: Blob; filename: string }> {
  const path = `${DOCUMENT.EXPORT(documentId)}?format=${format}`;
  const file = await withTimeout(fetchApiFile(path), EXPORT_LIMIT_MS, undefined);
  if (!file) throw new DOMException("The export took too long", "TimeoutError");
  return { blob: file.blob, filename: file.filename ?? `document.${format}` };
}

/** A page that stands in the document, as somebody has written it. */
export async function loadHtmlArtifact(documentId: string, fileId: string): Promise<string> {
  const { blob } = await fetchApiFile(DOCUMENT.HTML_ARTIFACT(documentId, fileId));
  return blob.text();
}

export interface DocumentImportResult {
  pmJson: DocumentNode | Record<string, never>;
  markdown: string;
  plaintext: string;
  title: string;
  totalPages: number;
  skippedImages: number;
  /** What stood above and below the text of each page. */
  skippedMargins: boolean;
  uploadedImages: number;
  comments: ImportedThread[];
}

async function fetchImportJobResult(jobId: string): Promise<DocumentImportResult> {
  const { job } = await apiService.call(DOCUMENT_IMPORT.JOB_RESULT(jobId));
  const result = job.result_payload;
  if (result.omitted) throw new Error(result.reason || "import result is too large");
  return {
    pmJson: result.pm_json ?? {},
    markdown: result.markdown ?? "",
    plaintext: result.plaintext ?? "",
    title: result.title ?? "",
    totalPages: result.total_pages ?? job.total_pages ?? 0,
    skippedImages: result.skipped_images ?? 0,
    skippedMargins: result.skipped_margins ?? false,
    uploadedImages: result.uploaded_images ?? 0,
    comments: result.comments ?? [],
  };
}

export interface DocumentImportRequest {
  organizationId: string;
  spaceId: string | null;
  /** The uploaded file. */
  fileRecordId: string;
}

const READY: readonly ImportJobStatus[] = ["ready", "partial_ready"];
const UNDER_WAY: readonly ImportJobStatus[] = ["queued", "running"];

/** Makes a text of an uploaded file. After a reload of the window it goes on waiting for the same job. */
export async function runDocumentImportJob(request: DocumentImportRequest): Promise<DocumentImportResult> {
  const { organizationId, spaceId, fileRecordId } = request;
  const key = `norvane:document-import:${organizationId}:${spaceId ?? ""}:${fileRecordId}`;
  const body: CreateImportJobRequest = {
    organization_id: organizationId,
    space_id: spaceId,
    file_record_id: fileRecordId,
  };
  const finish = async (jobId: string) => {
    const job = await waitForJob(jobId);
    if (!READY.includes(job.status))
      throw new ApiError(
        job.error_message ?? i18n.t("context:home.assetBrowser.importFailed", "导入失败"),
        400,
        job,
      );
    return fetchImportJobResult(jobId);
  };
  try {
    const begun = sessionStorage.getItem(key);
    const result = begun && (await finish(begun).catch(() => undefined));
    if (result) return result;
    const { job } = await apiService.call(DOCUMENT_IMPORT.CREATE_JOB, { body });
    sessionStorage.setItem(key, job.id);
    return await finish(job.id);
  } finally {
    sessionStorage.removeItem(key);
  }
}

async function waitForJob(jobId: string): Promise<ImportJobRecord> {
  for (;;) {
    const { job } = await apiService.call(DOCUMENT_IMPORT.JOB(jobId));
    if (!UNDER_WAY.includes(job.status)) return job;
    await delay(JOB_PAUSE_MS);
  }
}

export async function getHtmlBlockBrowserLink(documentId: string, blockId: string, fileId = "") {
  const file_id = fileId.trim();
  const endpoint = DOCUMENT.HTML_BLOCK_BROWSER_LINK(documentId, blockId);
  const link = await apiService.call(endpoint, file_id ? { query: { file_id } } : {});
  if (!link.document_id || !link.block_id)
    throw new Error("html block browser-link response missing document_id/block_id");
  return { ...link, share_id: link.share_id ?? null, file_id_hint: link.file_id_hint ?? (file_id || null) };
}
