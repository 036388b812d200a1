/**
 * SQL steps for the agent tables, meant to run in array order, since the second alters what the
 * first creates. The first also gives the organizations that exist at that moment a default agent,
 * dated like the organization itself, and its partial unique index lets an organization have at
 * most one row with is_default = 1. The second adds a template_id that is null for existing rows,
 * and renames just those default agents that still carry the first step's name.
 */
export const AGENT_MIGRATIONS = [
  `CREATE TABLE agents (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT REFERENCES users (id) ON DELETE SET NULL,
    name TEXT NOT NULL,
    description TEXT NOT NULL DEFAULT '',
    avatar TEXT NOT NULL DEFAULT '',
    is_default INTEGER NOT NULL DEFAULT 0,
    is_active INTEGER NOT NULL DEFAULT 1,
    agent_config TEXT NOT NULL DEFAULT '{}',
    custom_rules TEXT NOT NULL DEFAULT '',
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX agents_by_organization ON agents (organization_id);
  CREATE UNIQUE INDEX default_agents ON agents (organization_id) WHERE is_default = 1;
  CREATE TABLE agent_preferences (
    agent_id TEXT NOT NULL REFERENCES agents (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    personal_rules TEXT NOT NULL DEFAULT '',
    preferred_model_id TEXT,
    PRIMARY KEY (agent_id, user_id)
  ) STRICT, WITHOUT ROWID;
  INSERT INTO agents (id, organization_id, name, is_default, created_at, updated_at)
    SELECT lower(hex(randomblob(4)) || '-' || hex(randomblob(2)) || '-4' || substr(hex(randomblob(2)), 2) || '-a' ||
      substr(hex(randomblob(2)), 2) || '-' || hex(randomblob(6))), id, 'Norvane', 1, created_at, created_at
    FROM organizations;`,
  // the organisations' own agents have got another name, except where somebody gave them one
  `ALTER TABLE agents ADD COLUMN template_id TEXT;
  UPDATE agents SET name = 'Pellor' WHERE is_default = 1 AND name = 'Norvane';`,
];
