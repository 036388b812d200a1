import { join } from "node:path";
import { safeName } from "../core/safeName.ts";
import type { SessionRef } from "./contracts.ts";

/**
 * What the engine keeps of a session on disk lies here, below the folder of the account in its organisation, so that
 * it goes with them.
 */
export function sessionFolder(accounts: string, { userId, organizationId, sessionId }: SessionRef): string {
  return join(accounts, safeName(userId), safeName(organizationId), "sessions", safeName(sessionId));
}
