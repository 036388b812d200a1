/*
 * Turns stored table rows into what callers get to see. infoFor describes one table for one person
 * and role, and listTables selects candidates in SQL, then asks roleFor about each before handing
 * it to infoFor. factsOf depends on no person, so it leaves out fields with restricted visibility
 * altogether.
 */
import type { TableInfo } from "#protocol/tables/model.ts";
import { placesOf, roleAt } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor, ResourceFacts } from "../../core/resourceDesk.ts";
import { fieldsOf, hasHiddenFields } from "../fields.ts";
import { type Admitted, fieldsFor, placeOf, roleFor } from "../rights.ts";
import type { TableRow } from "../schema.ts";

/** A table as somebody sees it who may read it. */
export function infoFor(backend: Backend, { who, table, role }: Admitted): TableInfo {
  // Count and names below come from this list, so they cover just the fields this role may see.
  const fields = fieldsFor(backend, { table, role });
  // others' workspaces stay their own matter
  const space = roleAt(backend, who.userId, table) ? table.space_id : null;
  const counts = { record_count: table.record_count, field_count: fields.length };
  return {
    id: table.id,
    organization_id: table.organization_id,
    space_id: space,
    space_name: space ? spaceName(backend, space) : "",
    owner_id: table.owner_id,
    name: table.name,
    icon: table.icon,
    description: table.description,
    is_archived: backend.resources.stateOf("kivdata", table.id) === "archived",
    ...(table.trashed_at !== null && { is_trashed: true }),
    field_count: counts.field_count,
    row_count: counts.record_count,
    schema_version: table.schema_version,
    latest_version: table.version,
    created_at: table.created_at,
    updated_at: table.updated_at,
    current_user_role: role,
    metadata: { field_names: fields.map(({ name }) => name), ...counts },
  };
}

/**
 * A space without a row gives an empty name.
 */
const spaceName = ({ db }: Backend, id: string) =>
  db.get<{ name: string }>`SELECT name FROM spaces WHERE id = ${id}`?.name ?? "";

interface ListPlace {
  organizationId: string;
  /** The space whose tables alone are listed. */
  spaceId?: string | undefined;
  /** The space whose tables come first. */
  currentSpaceId?: string | undefined;
}

/** What somebody may read, without the trash; those changed last come first. */
export function listTables(
  backend: Backend,
  who: Actor,
  { organizationId, spaceId, currentSpaceId }: ListPlace,
): TableInfo[] {
  const { userId } = who;
  const { spaces, granted } = placesOf(backend, userId, organizationId);
  // A null spaceId switches its filter off. The lists of ids travel as JSON, so that each is one
  // bound value whatever its length. IS NOT yields 0 for the current space, which sorts before 1;
  // with no current space, tables outside any space come first.
  const tables = backend.db.all<TableRow>`SELECT * FROM tables
    WHERE organization_id = ${organizationId} AND trashed_at IS NULL AND (${spaceId ?? null} IS NULL OR space_id = ${spaceId ?? null})
      AND (space_id IN (SELECT value FROM json_each(${JSON.stringify(spaces)}))
        OR (space_id IS NULL AND owner_id = ${userId})
        OR id IN (SELECT value FROM json_each(${JSON.stringify(granted.map(({ id }) => id))})))
    ORDER BY space_id IS NOT ${currentSpaceId ?? null}, updated_at DESC, no DESC`;
  // The query only narrows the choice; a table for which roleFor gives no role is dropped here.
  return tables.flatMap((table) => {
    const role = roleFor(backend, who, table);
    return role ? [infoFor(backend, { who, table, role })] : [];
  });
}

/** What lists show of a table. Fields that some people may not see are named in none. */
export function factsOf({ db }: Pick<Backend, "db">, table: TableRow): ResourceFacts {
  // Each field is tested alone, so one hidden field doesn't remove the others.
  const fields = fieldsOf(db, table.id).filter((field) => !hasHiddenFields([field]));
  // The preview is cut at 300 characters, possibly within a name, while field_count still counts
  // all the fields kept above.
  return {
    ...placeOf(table),
    title: table.name,
    icon: table.icon,
    preview: fields
      .map(({ name }) => name)
      .join("|")
      .slice(0, 300),
    metadata: { record_count: table.record_count, field_count: fields.length },
    status: table.status,
    created_at: table.created_at,
    updated_at: table.updated_at,
    trashed_at: table.trashed_at,
  };
}
