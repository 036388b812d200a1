import type { Context } from "hono";
import type { ResourceRole } from "#protocol/api/resource.ts";
import { requireOn, roleOn, standingOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import type { Actor, ResourcePlace } from "../core/resourceDesk.ts";
import { tableFailure } from "./failures.ts";
import { fieldsOf, maySee } from "./fields.ts";
import { openApiFailure } from "./openApi/failures.ts";
import { findTable, type TableRow } from "./schema.ts";

/** Names the document in which the table is shown. */
const PARENT_DOCUMENT_HEADER = "X-Norvane-Parent-Document-Id";
const EMBEDDED_REFUSAL_HEADER = "X-Norvane-Embedded-Access-Unavailable";

/** Somebody who may work with a table, and how far. */
export interface Admitted {
  who: Actor;
  table: TableRow;
  role: ResourceRole;
}

export const placeOf = ({ id, organization_id, space_id, owner_id }: TableRow): ResourcePlace => ({
  type: "kivdata",
  id,
  organization_id,
  space_id,
  owner_id,
});

/** What somebody may do with a table now; null for nothing. */
export const roleFor = (backend: Backend, who: Actor, table: TableRow): ResourceRole | null =>
  isInReach(who, table) ? roleOn(backend, who.userId, placeOf(table)) : null;

const isInReach = ({ reach }: Actor, { id, space_id }: Pick<TableRow, "id" | "space_id">): boolean =>
  !reach || reach.tables.includes(id) || (space_id !== null && reach.spaces.includes(space_id));

export function requireReach(who: Actor, table: Pick<TableRow, "id" | "space_id">): void {
  if (!isInReach(who, table)) throw openApiFailure("OUT_OF_REACH");
}

/**
 * Who sent a request about this table, if they may do this much with it. "viewer" reads and comments, "editor" also
 * changes records, fields and views, "manager" shares and deletes.
 */
export function admitToTable(
  backend: Backend,
  c: Context,
  tableId: string | undefined,
  atLeast: ResourceRole,
): Admitted {
  const who = backend.sessions.actor(c.req);
  const table = tableId === undefined ? undefined : findTable(backend.db, tableId);
  if (!table) throw failure("NOT_FOUND");
  requireReach(who, table);
  return { who, table, role: requireOn(backend, who.userId, placeOf(table), atLeast) };
}

/** The same for reading fields, views and records, which also readers of a document may that shows the table. */
export function admitReader(backend: Backend, c: Context, tableId: string | undefined): Admitted {
  const documentId = c.req.header(PARENT_DOCUMENT_HEADER);
  if (!documentId) return admitToTable(backend, c, tableId, "viewer");

  const who = backend.sessions.actor(c.req);
  const table = tableId === undefined ? undefined : findTable(backend.db, tableId);
  const role = table && roleFor(backend, who, table);
  if (table && role) return { who, table, role };
  if (!table) throw failure("NOT_FOUND");
  const isReader = backend.resources.readsWithin(who.userId, documentId, "kivdata", table.id);
  if (isReader && !table.trashed_at) return { who, table, role: "viewer" };
  // nobody could give them a right to what lies in the trash
  if (isReader || (table.trashed_at && standingOn(backend, who.userId, placeOf(table))))
    throw failure("NOT_FOUND");
  c.header(EMBEDDED_REFUSAL_HEADER, "1");
  throw tableFailure("EMBEDDED_ACCESS_UNAVAILABLE");
}

export const fieldsFor = (backend: Pick<Backend, "db">, { table, role }: Pick<Admitted, "table" | "role">) =>
  fieldsOf(backend.db, table.id).filter((field) => maySee(field, role));
