import { join } from "node:path";
import { safeName } from "../core/safeName.ts";
import type { SessionRef } from "./contracts.ts";

/**
 * Where the engine keeps a session on disk: below the folder of its account in its organisation, so that it goes with
 * them.
 */
export function sessionFolder(accounts: string, { userId, organizationId, sessionId }: SessionRef): string {
  return join(accounts, safeName(userId), safeName(organizationId), "sessions", safeName(sessionId));
}
