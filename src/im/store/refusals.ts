import { ApiError } from "#src/services/api.ts";

/** The server's code; nothing when it couldn't be asked, or can't answer now. */
export function refusalOf(error: unknown): string | undefined {
  if (!(error instanceof ApiError)) return undefined;
  const { status, code } = error;
  const isForNow = status === 0 || status === 401 || status === 408 || status === 429 || status >= 500;
  return isForNow ? undefined : code || String(status);
}
