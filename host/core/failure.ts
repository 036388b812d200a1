import { isDiskFull } from "#machine/fullDisk.ts";
import type { Outcome } from "#protocol/host/envelope.ts";

/** A failure that the page may tell apart: its code, message and detail cross the bridge as they stand. */
export class HostFailure extends Error {
  readonly code: string;
  readonly detail: unknown;

  constructor(code: string, message: string, detail?: unknown) {
    super(message);
    this.name = "HostFailure";
    this.code = code;
    this.detail = detail;
  }
}

/** Runs a task for an operation whose answer says itself whether it succeeded. */
export async function attempt<Result extends object>(task: () => Promise<Result>): Promise<Outcome<Result>> {
  try {
    return { success: true, ...(await task()) };
  } catch (error) {
    const code = errorCode(error) === "ENOSPC" ? "DISK_FULL" : errorCode(error);
    return { success: false, error: messageOf(error), ...(code && { code }) };
  }
}

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** The system's word for what went wrong, such as "ENOENT". */
export function errorCode(error: unknown): string | undefined {
  if (!(error instanceof Error && "code" in error && typeof error.code === "string")) return undefined;
  return isDiskFull(error) ? "ENOSPC" : error.code;
}
