/*
 * Writes the rows that an organisation and its members begin with. `insertOrganization` serves
 * both kinds and makes the owner its first member through `insertMember`, so an organisation has
 * an owner from the start.
 */
import { randomUUID } from "node:crypto";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";

type Storage = Pick<Backend, "db" | "now">;

/** The organisation that every account has for itself: nobody else can join it, and it cannot be deleted. */
export function createPersonalOrganization(
  storage: Storage,
  { ownerId, name }: { ownerId: string; name: string },
) {
  return insertOrganization(storage, { ownerId, name, type: "personal" });
}

/**
 * Two inserts without a transaction of its own: a caller who needs both or neither has to open
 * one.
 */
export function insertOrganization(
  storage: Storage,
  organization: {
    ownerId: string;
    name: string;
    type: "personal" | "team";
    description?: string | undefined;
    settings?: Record<string, unknown> | undefined;
  },
): string {
  const { db, now } = storage;
  const { ownerId, name, type, description = "", settings = {} } = organization;
  // A single time serves both columns, so a new organisation has equal `created_at` and
  // `updated_at`.
  const [id, created] = [randomUUID(), isoTime(now())];
  db.run`INSERT INTO organizations
    (id, name, description, type, owner_id, settings, created_at, updated_at) VALUES
    (${id}, ${name}, ${description}, ${type}, ${ownerId}, ${JSON.stringify(settings)}, ${created}, ${created})`;
  insertMember(storage, id, { userId: ownerId, role: "owner" });
  return id;
}

/**
 * Checks neither room nor rights, which is up to the caller. A missing nickname is stored as null,
 * and `findMembers` then shows the account's.
 */
export function insertMember(
  { db, now }: Storage,
  organizationId: string,
  member: { userId: string; role: OrganizationRole; nickname?: string | undefined },
) {
  db.run`INSERT INTO members (organization_id, user_id, id, role, nickname, joined_at) VALUES (${organizationId},
    ${member.userId}, ${randomUUID()}, ${member.role}, ${member.nickname ?? null}, ${isoTime(now())})`;
}
