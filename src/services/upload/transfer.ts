import { norvane } from "#src/bridge/host.ts";
import { SHOWN_BODY_LENGTH, SLOWEST_BYTES_PER_SECOND, TRANSFER_GRACE_MS } from "./constants.ts";
import {
  HostUploaderUnavailableError,
  StorageRefusalError,
  throwIfAborted,
  UploadCancelledError,
  uploadTexts,
  UploadTimeoutError,
} from "./errors.ts";

export interface Transfer {
  url: string;
  file: Blob;
  contentType: string;
  /** How long the address is good for. */
  expiresAfterMs: number;
  /** Receives a fraction from 0 to 1. */
  onProgress?: (progress: number) => void;
  signal?: AbortSignal;
}

/** Sends a file to its presigned address; fails with a text that the user can read. */
export async function uploadToPresignedUrl(transfer: Transfer): Promise<void> {
  const { expiresAfterMs, onProgress, signal } = transfer;
  const startedAt = Date.now();
  throwIfAborted(signal);
  let answer;
  try {
    answer = await putObjectThroughHost(transfer);
  } catch (error) {
    throw readableFailure(error, signal);
  }
  const { status, bodyText = "" } = answer;
  if (status >= 200 && status < 300) return onProgress?.(1);
  if (status === 403 && Date.now() - startedAt > expiresAfterMs)
    throw new StorageRefusalError(uploadTexts.presignExpired(), status);
  const body = bodyText && `: ${bodyText.slice(0, SHOWN_BODY_LENGTH)}`;
  throw new StorageRefusalError(uploadTexts.httpError(status) + body, status);
}

function readableFailure(error: unknown, signal: AbortSignal | undefined): Error {
  if (signal?.aborted) return new UploadCancelledError();
  if (error instanceof UploadTimeoutError) return new UploadTimeoutError(uploadTexts.timeout());
  if (error instanceof HostUploaderUnavailableError)
    return new HostUploaderUnavailableError(uploadTexts.hostUnavailable());
  return error instanceof Error ? error : new Error(uploadTexts.networkError());
}

/** The page may not speak to the storage itself: the host sends the bytes. */
async function putObjectThroughHost({ url, file, contentType, onProgress, signal }: Transfer) {
  const oss = norvane()?.oss;
  if (!oss?.putPresignedObject) throw new HostUploaderUnavailableError();

  const uploadId = crypto.randomUUID();
  const stopped = Promise.withResolvers<never>();
  let isStopped = false;
  const stop = () => {
    isStopped = true;
    // also when the user cancelled: whoever holds the signal tells the two apart
    stopped.reject(new UploadTimeoutError());
    void oss.cancelPresignedObject?.(uploadId)?.catch(() => undefined);
  };
  const timer = setTimeout(stop, TRANSFER_GRACE_MS + (file.size / SLOWEST_BYTES_PER_SECOND) * 1_000);
  signal?.addEventListener("abort", stop);
  const send = async () => {
    const data = await file.arrayBuffer();
    if (isStopped) throw new UploadTimeoutError();
    return oss.putPresignedObject!(
      { uploadId, presignedUrl: url, data, contentType },
      ({ loaded, total }) => {
        if (total > 0 && !isStopped) onProgress?.(Math.min(loaded / total, 1));
      },
    );
  };
  try {
    return await Promise.race([send(), stopped.promise]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", stop);
  }
}
