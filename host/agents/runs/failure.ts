import type { RunErrorCategory, RunErrorClass } from "#protocol/agent/events.ts";
import type { MessageErrorInfo, RunErrorReason } from "#protocol/agent/messages.ts";
import { errorCode, messageOf } from "../../core/failure.ts";
import { ModelFailure } from "../models/failures.ts";

/** Ends a run, with the words for the person. */
export class RunFailure extends Error {
  readonly info: MessageErrorInfo & { error_class: RunErrorClass; category: RunErrorCategory };

  constructor(
    error_class: RunErrorClass,
    category: RunErrorCategory,
    message: string,
    {
      suggested,
      reason,
      retryAfterMs,
    }: {
      suggested?: string | undefined;
      reason?: RunErrorReason | undefined;
      retryAfterMs?: number | undefined;
    } = {},
  ) {
    super(message);
    this.info = {
      error_class,
      category,
      error_message: message,
      ...(suggested && { suggested_action: suggested }),
      ...((reason || retryAfterMs) && {
        error_extras: {
          ...(reason && { reason }),
          // the service has said when it goes on
          ...(retryAfterMs && { retry_at: Date.now() + retryAfterMs }),
        },
      }),
      partial_reason: "stream_interrupted",
    };
  }
}

export function asRunFailure(error: unknown): RunFailure {
  if (error instanceof RunFailure) return error;
  if (error instanceof ModelFailure)
    return new RunFailure(error.errorClass, error.category, error.message, {
      suggested: error.suggestedAction,
      reason: error.reason,
      retryAfterMs: error.retryAfterMs,
    });
  const isDiskFull = errorCode(error) === "ENOSPC";
  return new RunFailure("INTERNAL", "internal", wordsFor(error), isDiskFull ? { reason: "disk_full" } : {});
}

export const wordsFor = (error: unknown) =>
  errorCode(error) === "ENOSPC"
    ? "The disk is full. Free some space and send your message again."
    : messageOf(error);
