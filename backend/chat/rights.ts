import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";

/**
 * A conversation is its owner's alone: nobody else reads or changes it, whatever their role, and its owner neither
 * once they have left the organisation. To all others it doesn't exist.
 */
export function isOwnSession({ db }: Pick<Backend, "db">, userId: string, sessionId: string): boolean {
  return (
    db.get`SELECT 1 FROM chat_sessions JOIN members USING (organization_id, user_id)
      WHERE chat_sessions.id = ${sessionId} AND user_id = ${userId}` !== undefined
  );
}

export function requireOwnSession(backend: Pick<Backend, "db">, userId: string, sessionId: string): void {
  if (!isOwnSession(backend, userId, sessionId)) throw failure("NOT_FOUND");
}
