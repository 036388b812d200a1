/*
 * Reads rows of the organizations table and turns them into the records that the API answers with.
 * Both readers go through recordOf, so one organisation and a list of them have the same shape.
 */
import type { OrganizationRecord } from "#protocol/api/organization.ts";
import type { Database } from "../core/database.ts";
import { organizationFailure } from "./failures.ts";

interface OrganizationRow {
  id: string;
  name: string;
  description: string;
  icon: string;
  type: "personal" | "team";
  owner_id: string;
  settings: string;
  created_at: string;
  updated_at: string;
}

/**
 * Checks no membership, so callers do that first. An unknown id fails with the same code that
 * requireRole gives a non-member.
 */
export function readOrganization(db: Database, organizationId: string): OrganizationRecord {
  const row = db.get<OrganizationRow>`SELECT * FROM organizations WHERE id = ${organizationId}`;
  if (!row) throw organizationFailure("ORGANIZATION_ACCESS_DENIED");
  return recordOf(row);
}

/** The organisations the user belongs to, their personal one first, then by the time they joined. */
export function organizationsOfUser(db: Database, userId: string): OrganizationRecord[] {
  return db.all<OrganizationRow>`SELECT organizations.* FROM organizations
    JOIN members ON members.organization_id = organizations.id
    WHERE members.user_id = ${userId}
    ORDER BY organizations.type = 'personal' DESC, members.joined_at`.map(recordOf);
}

/**
 * Columns hold '' for what isn't set; spreading '' adds no key, so such a description or icon is
 * absent from the record.
 */
function recordOf({ description, icon, settings, ...row }: OrganizationRow): OrganizationRecord {
  return {
    ...row,
    ...(description && { description }),
    ...(icon && { icon }),
    is_default: row.type === "personal",
    settings: JSON.parse(settings),
  };
}
