import { accounts } from "./accountsPort.ts";
import { loadPicture } from "./loadPicture.ts";
import { createLogger, logger } from "./log.ts";
import { throwIfAborted } from "./upload/abort.ts";
import { MIN_HASHED_BYTES, PRESIGN_LIFETIME_MS } from "./upload/constants.ts";
import { UploadCancelledError } from "./upload/errors.ts";
import { computeUploadFileHash } from "./upload/fingerprint.ts";
import {
  confirmPendingUploads,
  isPendingContent,
  removePendingUpload,
  savePendingUpload,
  scheduleConfirmation,
} from "./upload/pendingUploads.ts";
import { withUploadRetry } from "./upload/retry.ts";
import {
  directUploadApi,
  type StorageQuotaWarning,
  type UploadedFile,
  type UploadTarget,
} from "./upload/storageApi.ts";
import { uploadToPresignedUrl } from "./upload/transfer.ts";
import { uploadKindOf, validateUploadFile } from "./uploadRules.ts";

/** The one way by which a file reaches the backend's storage. */

export {
  BillingBlockedError,
  HostUploaderUnavailableError,
  StorageQuotaExceededError,
  UploadCancelledError,
} from "./upload/errors.ts";
export { untilAborted } from "./upload/abort.ts";
export { isFileRefused, mayPass, withUploadRetry } from "./upload/retry.ts";
export { uploadToPresignedUrl } from "./upload/transfer.ts";
export { computeUploadFileHash } from "./upload/fingerprint.ts";
export type { StorageQuotaWarning, UploadedFile } from "./upload/storageApi.ts";

const log = createLogger("Upload");

let tellQuota: ((warning: StorageQuotaWarning) => void) | undefined;

/** The notifications say how people hear that the storage fills up. */
export function setStorageQuotaNotice(tell: typeof tellQuota): void {
  tellQuota = tell;
}

export interface DirectUploadOptions {
  /** The folder for the file in the storage, such as "im/attachments". */
  folder?: string;
  /** The feature that owns the file. */
  module?: string;
  /** What the file belongs to. */
  contextType?: string;
  contextId?: string;
  /** The organisation whose storage the file takes; by default the one that the workbench is in. */
  organizationId?: string;
  isPublic?: boolean;
  /** The id by which a text names the file meanwhile, so that other computers find it once it is stored. */
  waitingId?: string;
  /** Whether to ask first if the backend holds the content already. */
  enableInstantUpload?: boolean;
  maxRetries?: number;
  signal?: AbortSignal;
  /** Receives a fraction from 0 to 1. */
  onProgress?: (progress: number) => void;
}

export async function directUpload(
  file: Blob,
  fileName: string,
  options: DirectUploadOptions = {},
): Promise<UploadedFile> {
  const { signal, onProgress, maxRetries: retries = 1 } = options;
  const startedAt = performance.now();
  const took = () => `(${Math.round(performance.now() - startedAt)}ms)`;
  const target = await describe(file, fileName, options);

  const presigned = await withUploadRetry(() => directUploadApi.presign(target, signal), { retries, signal });
  if (presigned.quotaWarning) tellQuota?.(presigned.quotaWarning);
  if (presigned.instantResult) {
    onProgress?.(1);
    logger.info(`directUpload instant-hit name=${fileName} size=${file.size} ${took()}`);
    return presigned.instantResult;
  }

  const { presignedUrl: url, objectKey, expiresInMs: expiresAfterMs = PRESIGN_LIFETIME_MS } = presigned;
  const contentType = presigned.contentType ?? target.contentType;
  await withUploadRetry(
    () => uploadToPresignedUrl({ url, file, contentType, expiresAfterMs, onProgress, signal }),
    { retries, signal },
  );
  const stored = await confirm(objectKey, target, { retries, signal });
  logger.info(`directUpload done name=${fileName} objectKey=${objectKey} ${took()}`);
  return stored;
}

async function describe(file: Blob, fileName: string, options: DirectUploadOptions): Promise<UploadTarget> {
  const { folder, module, contextType, contextId, isPublic = false, waitingId, signal } = options;
  const contentType = file.type || "application/octet-stream";
  const organizationId = options.organizationId?.trim() || accounts().organizationId() || undefined;
  logger.info(
    `directUpload start name=${fileName} size=${file.size} type=${contentType} module=${module ?? "-"} organization=${organizationId ?? "-"}`,
  );
  throwIfAborted(signal);
  const fileHash =
    (options.enableInstantUpload ?? true) && file.size >= MIN_HASHED_BYTES ? await tryHash(file, signal) : "";
  // sent once already, and only the confirmation is missing: then the backend can know the content in a moment
  if (isPendingContent(fileHash)) await confirmPendingUploads();
  return {
    fileName,
    fileSize: file.size,
    contentType,
    folder,
    module,
    contextType,
    contextId,
    organizationId,
    isPublic,
    fileHash,
    hashAlgorithm: fileHash && "sha256",
    waitingId,
  };
}

/** The hash of a file; without one it is simply sent. */
async function tryHash(file: Blob, signal?: AbortSignal): Promise<string> {
  try {
    return await computeUploadFileHash(file, signal);
  } catch (error) {
    throwIfAborted(signal);
    log.warn("the file could not be hashed, so it is sent in any case:", error);
    return "";
  }
}

async function confirm(
  objectKey: string,
  target: UploadTarget,
  retry: { retries: number; signal?: AbortSignal },
): Promise<UploadedFile> {
  savePendingUpload(objectKey, target);
  try {
    const stored = await withUploadRetry(
      () => directUploadApi.confirm(objectKey, target, retry.signal),
      retry,
    );
    removePendingUpload(objectKey);
    return stored;
  } catch (error) {
    if (error instanceof UploadCancelledError) removePendingUpload(objectKey);
    else {
      log.warn(`confirm failed after PUT succeeded, pending retry saved objectKey=${objectKey}:`, error);
      scheduleConfirmation();
    }
    throw error;
  }
}

export interface IMAttachment {
  file_id: string;
  file_name: string;
  file_size: number;
  file_type: string;
  image_width?: number;
  image_height?: number;
  access_url: string;
  cdn_url: string;
}

/** The upload of a file that is sent in a conversation; whoever is in it can read it once the message is there. */
export async function uploadIMAttachment(
  file: File,
  conversationId: string,
  onProgress?: (progress: number) => void,
  signal?: AbortSignal,
): Promise<IMAttachment> {
  const verdict = validateUploadFile(file, uploadKindOf(file.type));
  if (!verdict.valid) throw new Error(verdict.reason || "File validation failed");
  const [stored, dimensions] = await Promise.all([
    directUpload(file, file.name, {
      folder: "im/attachments",
      module: "kivchat",
      contextType: "im",
      contextId: conversationId,
      onProgress,
      signal,
    }),
    readDimensions(file),
  ]);
  return {
    file_id: stored.fileId,
    file_name: stored.fileName,
    file_size: stored.fileSize,
    file_type: file.type,
    ...dimensions,
    access_url: stored.accessUrl,
    cdn_url: stored.cdnUrl,
  };
}

/** Lets the conversation keep the picture's place before it has loaded. */
async function readDimensions(file: File): Promise<Pick<IMAttachment, "image_width" | "image_height">> {
  if (!file.type.startsWith("image/")) return {};
  try {
    const { naturalWidth: image_width, naturalHeight: image_height } = await loadPicture(file);
    return image_width && image_height ? { image_width, image_height } : {};
  } catch {
    return {}; // a format that the page cannot draw
  }
}
