/*
 * Defines the tables for organisations, their members, past members and invitations, as ordered
 * steps that routes.ts hands to db.migrate. Later steps rely on what earlier ones left behind: the
 * second edits stored settings, the third extends a table from the first.
 */
import type { MigrationStep } from "../core/database.ts";

/**
 * Keeps the name somebody carried here after their row in members is gone; where it is null,
 * profilesIn falls back to the user's own nickname.
 */
const FORMER_MEMBERS = `CREATE TABLE former_members (
  organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
  user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
  nickname TEXT,
  PRIMARY KEY (organization_id, user_id)
) STRICT, WITHOUT ROWID;`;
/**
 * The icon falls through three values: with icon '' and settings {"logo_url":"a.png"}, nullif
 * gives null and the result is "a.png"; with neither, ''. The invited user is left-joined because
 * user_id may be null, and an inner join would drop those invitations.
 */
const INVITATION_DETAILS = `CREATE VIEW invitation_details AS
  SELECT invitations.*, organizations.name AS organization_name, 
    coalesce(nullif(organizations.icon, ''), json_extract(settings, '$.logo_url'), '') AS organization_icon,
    inviter.nickname AS inviter_name, invited.nickname AS user_nickname
  FROM invitations
  JOIN organizations ON organizations.id = organization_id
  JOIN users AS inviter ON inviter.id = invited_by
  LEFT JOIN users AS invited ON invited.id = user_id;`;

/**
 * NOCASE on the name also governs UNIQUE (owner_id, name) and the comparison in requireFreeName:
 * an owner of "Acme" can't have "acme" as well. json_insert only adds a missing key, so a stored
 * false for allow_member_yolo survives the second step.
 */
export const ORGANIZATION_MIGRATIONS: readonly MigrationStep[] = [
  `CREATE TABLE organizations (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL COLLATE NOCASE,
    description TEXT NOT NULL DEFAULT '',
    icon TEXT NOT NULL DEFAULT '',
    type TEXT NOT NULL CHECK (type IN ('personal', 'team')),
    owner_id TEXT NOT NULL REFERENCES users (id),
    settings TEXT NOT NULL DEFAULT '{}',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    UNIQUE (owner_id, name)
  ) STRICT;
  CREATE TABLE members (
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    id TEXT NOT NULL UNIQUE,
    role TEXT NOT NULL CHECK (role IN ('owner', 'admin', 'editor', 'viewer')),
    nickname TEXT,
    joined_at TEXT NOT NULL,
    PRIMARY KEY (organization_id, user_id)
  ) STRICT;
  CREATE INDEX members_by_user ON members (user_id);
  ${FORMER_MEMBERS}
  CREATE TABLE invitations (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    invite_type TEXT NOT NULL CHECK (invite_type IN ('email', 'link', 'direct', 'phone')),
    role TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'pending',
    invited_by TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    email TEXT,
    phone TEXT,
    user_id TEXT REFERENCES users (id) ON DELETE CASCADE,
    token_hash TEXT UNIQUE,
    use_count INTEGER NOT NULL DEFAULT 0,
    max_uses INTEGER,
    created_at TEXT NOT NULL,
    expires_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX invitations_by_organization ON invitations (organization_id, status);
  ${INVITATION_DETAILS}`,
  `UPDATE organizations SET settings = json_insert(settings, '$.allow_member_yolo', json('true'))
    WHERE type = 'personal';`,
  // the very first data lacks both of them; nothing for those who left by themselves
  (isThere) =>
    `${isThere("former_members") ? "" : FORMER_MEMBERS + INVITATION_DETAILS}
    ALTER TABLE former_members ADD COLUMN put_out_at TEXT;`,
];
