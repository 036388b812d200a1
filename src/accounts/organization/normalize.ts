/*
 * Turns untyped organisation data into records with the fields the rest of the program counts on.
 * Texts are trimmed, and one that is missing or of another type counts as empty.
 */
import type { OrganizationRecord } from "#protocol/api/organization.ts";
import { isRecord } from "#src/bridge/values.ts";

/** An organisation as the pages know it, whatever the server left out. */
export type Organization = OrganizationRecord;

const UNTITLED = "Untitled Organization";

/** An organisation from the server's record; nothing for one that names none. */
export function normalizeOrganization(value: unknown): Organization | null {
  if (!isRecord(value)) return null;
  const id = textOf(value["id"]);
  // Without an id a record can't be found or replaced, so "  " is refused just like a missing one.
  if (!id) return null;

  const description = textOf(value["description"]);
  const icon = textOf(value["icon"]);
  const createdAt = textOf(value["created_at"]) || new Date().toISOString();
  return {
    id,
    name: textOf(value["name"]) || UNTITLED,
    ...(description && { description }),
    ...(icon && { icon }),
    type: typeOf(value),
    owner_id: textOf(value["owner_id"]),
    is_default: Boolean(value["is_default"]),
    ...(isRecord(value["settings"]) && { settings: value["settings"] }),
    created_at: createdAt,
    updated_at: textOf(value["updated_at"]) || createdAt,
  };
}

export function normalizeOrganizationList(value: unknown): Organization[] {
  // `flatMap` drops the refused records: three entries, one without an id, give a list of two.
  return Array.isArray(value) ? value.flatMap((record) => normalizeOrganization(record) ?? []) : [];
}

function typeOf({ type, is_default }: Record<string, unknown>): Organization["type"] {
  // A known type wins over the flag. Without one, `is_default` must be exactly `true`: a 1 gives
  // "team", although `is_default` itself becomes true.
  if (type === "personal" || type === "team") return type;
  return is_default === true ? "personal" : "team";
}

const textOf = (value: unknown): string => (typeof value === "string" ? value.trim() : "");
