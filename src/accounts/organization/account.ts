import { latestOnly } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";

export const log = createLogger("Organization");

/** Counts selections of an organisation: only the newest may write its outcome. */
export const selections = latestOnly();

export function messageOf(error: unknown, fallback: string): string {
  return (error instanceof Error && error.message) || fallback;
}
