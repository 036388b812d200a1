import { norvane } from "#src/bridge/host.ts";
import i18n from "../i18n.ts";
import { throwIfAborted } from "./abort.ts";
import { SHOWN_BODY_LENGTH, SLOWEST_BYTES_PER_SECOND, TRANSFER_GRACE_MS } from "./constants.ts";
import {
  AddressExpiredError,
  HostUploaderUnavailableError,
  StorageRefusalError,
  TransferError,
  UploadCancelledError,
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
  const { status, bodyText = "" } = await putObjectThroughHost(transfer).catch((error: unknown) => {
    if (signal?.aborted) throw new UploadCancelledError();
    throw error instanceof Error ? error : new Error(texts.networkError());
  });
  if (status >= 200 && status < 300) return onProgress?.(1);
  if (status === 403 && Date.now() - startedAt > expiresAfterMs)
    throw new AddressExpiredError(texts.presignExpired());
  const body = bodyText && `: ${bodyText.slice(0, SHOWN_BODY_LENGTH)}`;
  throw new StorageRefusalError(texts.httpError(status) + body, status);
}

/** The page may not speak to the storage itself: the host sends the bytes. */
async function putObjectThroughHost({ url, file, contentType, onProgress, signal }: Transfer) {
  const oss = norvane()?.oss;
  if (!oss?.putPresignedObject) throw new HostUploaderUnavailableError(texts.hostUnavailable());

  const uploadId = crypto.randomUUID();
  const stopped = Promise.withResolvers<never>();
  let isStopped = false;
  const stop = () => {
    isStopped = true;
    // also when the user cancelled: whoever holds the signal tells the two apart
    stopped.reject(new UploadTimeoutError(texts.timeout()));
    void oss.cancelPresignedObject?.(uploadId)?.catch(() => undefined);
  };
  let timer: ReturnType<typeof setTimeout> | undefined;
  signal?.addEventListener("abort", stop);
  const send = async () => {
    await checkReadable(file);
    if (isStopped) return stopped.promise;
    return oss.putPresignedObject!(
      { uploadId, presignedUrl: url, data: file, contentType },
      ({ loaded, total }) => {
        // while others are on their way, it only waits
        timer ??= setTimeout(stop, TRANSFER_GRACE_MS + (file.size / SLOWEST_BYTES_PER_SECOND) * 1_000);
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

/**
 * Checks that a file can still be read. One that was changed or moved since it was chosen would look like a network
 * that is down.
 */
async function checkReadable(file: Blob): Promise<void> {
  try {
    await file.slice(0, 1).arrayBuffer();
  } catch (cause) {
    throw new TransferError(texts.unreadable(), { cause });
  }
}

/** What the user reads when a transfer fails. */
const texts = {
  presignExpired: () =>
    i18n.t(
      "chat:upload.presignExpired",
      "上传失败：签名链接已过期，请重新上传文件（大文件在弱网环境下容易超时）",
    ),
  httpError: (status: number) =>
    i18n.t("chat:upload.httpError", { status, defaultValue: "OSS 上传失败: HTTP {{status}}" }),
  timeout: () => i18n.t("chat:upload.timeout", "上传超时：网络速度过慢或连接已中断，请检查网络后重试"),
  hostUnavailable: () =>
    i18n.t("chat:upload.mainUploaderUnavailable", "主进程上传通道不可用，请重启应用后重试"),
  unreadable: () => i18n.t("chat:upload.unreadable", "无法再读取此文件，它已被更改、移动或删除，请重新选择"),
  networkError: () => i18n.t("chat:upload.networkError", "OSS 上传网络错误"),
};
