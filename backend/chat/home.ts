import type { Backend } from "../core/backend.ts";

/** The device on which the session's files lie, and a new run of it begins. */
export const homeOf = ({ db }: Pick<Backend, "db">, sessionId: string): string | null =>
  db.get<{ device_id: string | null }>`SELECT coalesce(target_device_id, device_id) AS device_id
    FROM chat_sessions JOIN workspaces ON workspaces.id = workspace_id
    WHERE chat_sessions.id = ${sessionId}`?.device_id ?? null;
