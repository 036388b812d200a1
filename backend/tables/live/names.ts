import { readSharedName, sharedName } from "#protocol/collab.ts";
import type { Backend } from "../../core/backend.ts";
import type { TableRow } from "../schema.ts";

type Place = Pick<TableRow, "id" | "organization_id">;

/** The document that holds the table's records. */
export const liveName = ({ id, organization_id }: Place) => sharedName(organization_id, "table", id);

/** The empty one beside it, in which people only see each other. */
export const peopleName = ({ id, organization_id }: Place) => sharedName(organization_id, "table-people", id);

export const documentsOf = (table: Place) => [liveName(table), peopleName(table)];

/** The table whose live document has this name; nothing for names of other things. */
export function tableIn(name: string): { id: string; isLive: boolean } | undefined {
  const { type, id = "" } = readSharedName(name) ?? {};
  return type === "table" || type === "table-people" ? { id, isLive: type === "table" } : undefined;
}

/** Tells everybody who has the table open at this moment. */
export function tellOpenTable(
  { collaboration }: Pick<Backend, "collaboration">,
  table: Place,
  message: { type: string; [field: string]: unknown },
) {
  const documents = collaboration.documents("table");
  for (const name of documentsOf(table)) documents.tell(name, message);
}
