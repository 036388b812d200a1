import { errorToastDedupeKey, failureText } from "#src/services/failureText.ts";
import { toast } from "./toast.tsx";

/** Says why something failed. The same failure again takes the place of its toast. */
export function toastFailure(error: unknown, whatFailed: string): void {
  toast.error(failureText(error, whatFailed), { id: errorToastDedupeKey(error) });
}

/** Says what failed, and below it why, where that is known. */
export function toastFailureWithReason(error: unknown, whatFailed: string): void {
  const reason = failureText(error, "");
  toast.error(whatFailed, reason && reason !== whatFailed ? { description: reason } : {});
}
