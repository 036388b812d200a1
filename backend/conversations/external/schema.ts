export const EXTERNAL_CONTACT_MIGRATIONS = [
  // Each of the two has a row of their own, which stays when they part: a block outlasts that.
  `CREATE TABLE external_contacts (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    peer_user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    peer_organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    is_blocked INTEGER NOT NULL DEFAULT 0,
    is_parted INTEGER NOT NULL DEFAULT 0,
    UNIQUE (user_id, organization_id, peer_user_id, peer_organization_id)
  ) STRICT;
  CREATE TABLE external_invitations (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    invited_user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    number TEXT NOT NULL,
    note TEXT NOT NULL,
    UNIQUE (user_id, organization_id, invited_user_id)
  ) STRICT;
  CREATE INDEX external_invitations_received ON external_invitations (invited_user_id);`,
];

export interface InvitationRow {
  id: string;
  user_id: string;
  organization_id: string;
  invited_user_id: string;
  /** The address or number as whoever invites typed it. */
  number: string;
  note: string;
}
