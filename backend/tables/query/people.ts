import type { Source, TableRow } from "../schema.ts";

/** People by their ids, as they are called in the table's organisation. */
export const namesIn = (source: Source, { organization_id }: Pick<TableRow, "organization_id">) =>
  new Map(
    source
      .query<{ id: string; name: string }>({
        text: `SELECT users.id, coalesce(members.nickname, users.nickname) AS name
          FROM users LEFT JOIN members ON members.user_id = users.id AND organization_id = ?`,
        values: [organization_id],
      })
      .map(({ id, name }) => [id, name]),
  );
