import i18n from "../i18n.ts";

/** The user cancelled: no failure to tell of. */
export class UploadCancelledError extends Error {
  override name = "UploadCancelledError";

  constructor() {
    super("Upload aborted");
  }
}

/** The organisation's storage is full. */
export class StorageQuotaExceededError extends Error {
  override name = "StorageQuotaExceededError";
}

/** The organisation's billing state allows no uploads. */
export class BillingBlockedError extends Error {
  override name = "BillingBlockedError";
}

export class HostUploaderUnavailableError extends Error {
  override name = "HostUploaderUnavailableError";
}

export class UploadTimeoutError extends Error {
  override name = "UploadTimeoutError";
}

/** The storage answered with an error. */
export class StorageRefusalError extends Error {
  override name = "StorageRefusalError";
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

/** What the user reads when a transfer fails. */
export const uploadTexts = {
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
  networkError: () => i18n.t("chat:upload.networkError", "OSS 上传网络错误"),
};

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new UploadCancelledError();
}

/** The promise's result, or `UploadCancelledError` as soon as the signal is aborted. */
export async function untilAborted<Result>(
  work: Promise<Result>,
  signal: AbortSignal | undefined,
): Promise<Result> {
  if (!signal) return work;
  let stopListening = () => {};
  const aborted = new Promise<never>((_, reject) => {
    const cancel = () => reject(new UploadCancelledError());
    if (signal.aborted) return cancel();
    signal.addEventListener("abort", cancel);
    stopListening = () => signal.removeEventListener("abort", cancel);
  });
  try {
    return await Promise.race([work, aborted]);
  } finally {
    stopListening();
  }
}
