import type { FailedOutcome } from "#protocol/host/envelope.ts";

export const notYet = async (): Promise<FailedOutcome> => ({
  success: false,
  code: "RUNTIME_UNAVAILABLE",
  error: "This host can't do that yet.",
});
