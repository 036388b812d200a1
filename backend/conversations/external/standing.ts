import type { Database } from "../../core/database.ts";
import type { Person } from "../people.ts";

export interface ContactRow {
  id: string;
  user_id: string;
  organization_id: string;
  peer_user_id: string;
  peer_organization_id: string;
  is_blocked: number;
  is_parted: number;
}

/**
 * Whether somebody can write to a person of another organisation. "refused": the other one has blocked them, which
 * they learn only when they try.
 */
export function standing(db: Database, me: Person, other: Person): "open" | "blocked" | "refused" | "parted" {
  const own = findBetween(db, me, other);
  if (!own || own.is_parted) return "parted";
  if (own.is_blocked) return "blocked";
  return findBetween(db, other, me)?.is_blocked ? "refused" : "open";
}

export const findBetween = (db: Database, me: Person, other: Person) =>
  db.get<ContactRow>`SELECT * FROM external_contacts
    WHERE user_id = ${me.userId} AND organization_id = ${me.organizationId}
      AND peer_user_id = ${other.userId} AND peer_organization_id = ${other.organizationId}`;
