/*
 * Writes a new organisation and the membership of its owner in one call. The owner is recorded
 * twice, in the owner_id of the organisation and as a member with the role "owner"; only then do
 * the hooks run, so that they find both rows. Adding a member is a function of its own, which
 * needs just the database and the clock.
 */
import { randomUUID } from "node:crypto";
import type { OrganizationRole } from "#protocol/api/organization.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";

type Storage = Pick<Backend, "db" | "now">;

/**
 * A new organisation with its owner in it; answers its id. Every account has one of type "personal", which
 * nobody else can join and which cannot be deleted.
 */
export function createOrganization(
  { db, now, hooks }: Storage & Pick<Backend, "hooks">,
  organization: {
    ownerId: string;
    name: string;
    type: "personal" | "team";
    description?: string | undefined;
    settings?: Record<string, unknown> | undefined;
  },
): string {
  const { ownerId, name, type, description = "", settings = {} } = organization;
  // One reading of the clock serves created_at and updated_at, so both are equal in a new row.
  const [id, created] = [randomUUID(), isoTime(now())];
  db.run`INSERT INTO organizations
    (id, name, description, type, owner_id, settings, created_at, updated_at) VALUES
    (${id}, ${name}, ${description}, ${type}, ${ownerId}, ${JSON.stringify(settings)}, ${created}, ${created})`;
  insertMember({ db, now }, id, { userId: ownerId, role: "owner" });
  hooks.run("organizationCreated", { organizationId: id });
  return id;
}

/**
 * Checks neither rights nor free places; callers do that first. Each membership gets an id of its
 * own besides the pair of organisation and user.
 */
export function insertMember(
  { db, now }: Storage,
  organizationId: string,
  member: { userId: string; role: OrganizationRole; nickname?: string | undefined },
) {
  db.run`INSERT INTO members (organization_id, user_id, id, role, nickname, joined_at) VALUES (${organizationId},
    ${member.userId}, ${randomUUID()}, ${member.role}, ${member.nickname ?? null}, ${isoTime(now())})`;
}
