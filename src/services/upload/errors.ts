import { ApiError } from "../api/error.ts";
import { SentenceError } from "../sentenceError.ts";

/** The user cancelled: no failure to tell of. */
export class UploadCancelledError extends Error {
  override name = "UploadCancelledError";

  constructor() {
    super("Upload aborted");
  }
}

/** The organisation's storage is full. */
export class StorageQuotaExceededError extends ApiError {
  override name = "StorageQuotaExceededError";
}

/** The organisation's billing state allows no uploads. */
export class BillingBlockedError extends ApiError {
  override name = "BillingBlockedError";
}

export class TransferError extends SentenceError {
  override name = "TransferError";
}

export class HostUploaderUnavailableError extends TransferError {
  override name = "HostUploaderUnavailableError";
}

export class UploadTimeoutError extends TransferError {
  override name = "UploadTimeoutError";
}

export class AddressExpiredError extends TransferError {
  override name = "AddressExpiredError";
}

/** The storage answered with an error, in words of its own. */
export class StorageRefusalError extends Error {
  override name = "StorageRefusalError";
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}
