import { ApiError } from "../api.ts";
import { delay } from "../flow.ts";
import { throwIfAborted, untilAborted } from "./abort.ts";
import { RETRY_DELAY_MS } from "./constants.ts";
import {
  AddressExpiredError,
  BillingBlockedError,
  HostUploaderUnavailableError,
  StorageQuotaExceededError,
  StorageRefusalError,
  UploadCancelledError,
  UploadTimeoutError,
} from "./errors.ts";

export interface RetryOptions {
  /** How many further attempts follow the first. */
  retries: number;
  signal?: AbortSignal;
}

/** Tries a network step again when its failure may pass, waiting longer each time. */
export async function withUploadRetry<Result>(
  step: () => Promise<Result>,
  { retries, signal }: RetryOptions,
): Promise<Result> {
  for (let attempt = 0; ; attempt++) {
    throwIfAborted(signal);
    try {
      return await untilAborted(step(), signal);
    } catch (error) {
      if (attempt >= retries || !mayPass(error)) throw error;
      const asked = error instanceof ApiError && error.retryAfter ? error.retryAfter * 1_000 : 0;
      await untilAborted(delay(Math.max(asked, RETRY_DELAY_MS * 2 ** attempt)), signal);
    }
  }
}

/** Errors that say the same however often one asks; a transfer that was too slow would only be so again. */
const FINAL_ERRORS = [
  AddressExpiredError,
  UploadCancelledError,
  StorageQuotaExceededError,
  BillingBlockedError,
  HostUploaderUnavailableError,
  UploadTimeoutError,
];

/** Whether it was about the file itself; all else, such as a full storage, somebody can mend. */
export const isFileRefused = (error: unknown): boolean =>
  (error instanceof ApiError || error instanceof StorageRefusalError) &&
  !(error instanceof StorageQuotaExceededError || error instanceof BillingBlockedError) &&
  !mayPass(error);

/** Whether another try may help: the network's failures and the server's own, and a session that is renewed. */
export function mayPass(error: unknown): boolean {
  if (FINAL_ERRORS.some((kind) => error instanceof kind)) return false;
  if (error instanceof ApiError || error instanceof StorageRefusalError)
    return error.status >= 500 || [0, 401, 408, 429].includes(error.status);
  return true;
}
