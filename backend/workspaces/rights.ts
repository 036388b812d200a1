import type { Backend } from "../core/backend.ts";

/** A workspace is its owner's alone, as long as they belong to its organisation. */
export function ownsWorkspace({ db }: Pick<Backend, "db">, userId: string, workspaceId: string): boolean {
  return (
    db.get`SELECT 1 FROM workspaces JOIN members USING (organization_id, user_id)
      WHERE workspaces.id = ${workspaceId} AND user_id = ${userId}` !== undefined
  );
}
