import {
  type PresignRequest,
  STORAGE,
  type StorageErrorCode,
  type StoredFileRecord,
} from "#protocol/api/storage.ts";
import { ApiError, apiService } from "../api.ts";
import { untilAborted } from "./abort.ts";
import { BillingBlockedError, StorageQuotaExceededError } from "./errors.ts";

export interface UploadedFile {
  fileId: string;
  fileName: string;
  fileKey: string;
  fileSize: number;
  accessUrl: string;
  cdnUrl: string;
}

/** What the backend hears about a file besides its content. */
export interface UploadTarget {
  fileName: string;
  fileSize: number;
  contentType: string;
  folder?: string;
  module?: string;
  contextType?: string;
  contextId?: string;
  organizationId?: string;
  isPublic: boolean;
  /** The file's hash; empty without one. */
  fileHash: string;
  hashAlgorithm: string;
  /** The id by which a text names the file while it is on its way. */
  waitingId?: string;
}

export interface StorageQuotaWarning {
  level: string;
  usage_percent: number;
}

export interface PresignResult {
  presignedUrl: string;
  objectKey: string;
  /** The type that the signature expects. */
  contentType?: string;
  /** For how long it holds, in milliseconds. */
  expiresInMs?: number;
  /** The backend holds the content already. */
  instantResult?: UploadedFile;
  quotaWarning?: StorageQuotaWarning;
}

/** The backend's side of an upload: an address before the transfer, the stored file's record after it. */
export const directUploadApi = {
  async presign(target: UploadTarget, signal?: AbortSignal): Promise<PresignResult> {
    const answer = await reach(apiService.call(STORAGE.PRESIGN, { body: toRequest(target) }), signal);
    return {
      presignedUrl: answer.presigned_url,
      objectKey: answer.object_key,
      contentType: answer.content_type,
      expiresInMs: answer.expires_in ? answer.expires_in * 1_000 : undefined,
      instantResult: answer.instant && toUploadedFile(answer.instant),
      quotaWarning: answer.quota_warning,
    };
  },

  async confirm(objectKey: string, target: UploadTarget, signal?: AbortSignal): Promise<UploadedFile> {
    const body = { ...toRequest(target), object_key: objectKey };
    return toUploadedFile(await reach(apiService.call(STORAGE.CONFIRM, { body }), signal));
  },
};

async function reach<Answer>(answer: Promise<Answer>, signal?: AbortSignal): Promise<Answer> {
  try {
    return await untilAborted(answer, signal);
  } catch (error) {
    throw asUploadError(error);
  }
}

function asUploadError(error: unknown): unknown {
  if (!(error instanceof ApiError)) return error;
  const { message, status, data } = error;
  const code = error.code as StorageErrorCode | "ENTITLEMENT_STORAGE_LIMIT_EXCEEDED";
  // by the organisation's plan, or the storage that its server uses
  if (code === "STORAGE_QUOTA_EXCEEDED" || code === "ENTITLEMENT_STORAGE_LIMIT_EXCEEDED")
    return new StorageQuotaExceededError(message, status, data);
  if (code === "BILLING_BLOCKED") return new BillingBlockedError(message, status, data);
  return error;
}

function toRequest(target: UploadTarget): PresignRequest {
  return {
    file_name: target.fileName,
    file_size: target.fileSize,
    content_type: target.contentType,
    folder: target.folder,
    module: target.module,
    context_type: target.contextType,
    context_id: target.contextId,
    organization_id: target.organizationId,
    is_public: target.isPublic,
    file_hash: target.fileHash || undefined,
    hash_algorithm: target.hashAlgorithm || undefined,
    waiting_id: target.waitingId,
  };
}

function toUploadedFile(record: StoredFileRecord): UploadedFile {
  return {
    fileId: record.file_id,
    fileName: record.file_name,
    fileKey: record.file_key,
    fileSize: record.file_size,
    accessUrl: record.access_url,
    cdnUrl: record.cdn_url,
  };
}
