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
