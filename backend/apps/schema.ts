/*
 * Holds the tables for Nimlets, their installs and extension events, together with the row types
 * for the first two. SQLite keeps lists and settings as JSON text and booleans as numbers, and the
 * row types show them in that raw form; sitesOf and installedOf turn them into what clients get.
 */
import type { NimletStatus, NimletTexts } from "#protocol/api/nimlet.ts";

/**
 * Deleting an organization takes its Nimlets along, and these their installs. A deleted user loses
 * their installs and events, while the Nimlets they made stay.
 */
export const APP_MIGRATIONS = [
  `CREATE TABLE nimlets (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    maker_id TEXT REFERENCES users (id) ON DELETE SET NULL,
    name TEXT NOT NULL,
    description TEXT NOT NULL,
    icon_url TEXT,
    status TEXT NOT NULL,
    -- a JSON list
    sites TEXT NOT NULL,
    panel_html TEXT NOT NULL,
    content_script TEXT NOT NULL,
    background_script TEXT NOT NULL,
    agent_instructions TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX nimlets_by_organization ON nimlets (organization_id, created_at);
  CREATE TABLE nimlet_instances (
    id TEXT PRIMARY KEY,
    nimlet_id TEXT NOT NULL REFERENCES nimlets (id) ON DELETE CASCADE,
    workspace_id TEXT NOT NULL REFERENCES workspaces (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    pinned INTEGER NOT NULL DEFAULT 0,
    is_enabled INTEGER NOT NULL DEFAULT 1,
    variables TEXT NOT NULL DEFAULT '{}',
    allowed TEXT NOT NULL DEFAULT '{"tables":{},"automations":{}}',
    -- of the texts that the person has seen
    accepted_hash TEXT NOT NULL,
    created_at TEXT NOT NULL,
    UNIQUE (nimlet_id, workspace_id, user_id)
  ) STRICT;
  CREATE INDEX nimlet_instances_by_workspace ON nimlet_instances (workspace_id, user_id);
  CREATE TABLE extension_events (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    extension_id TEXT NOT NULL,
    extension_name TEXT NOT NULL,
    event_type TEXT NOT NULL,
    status TEXT NOT NULL,
    detail TEXT NOT NULL,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX extension_events_by_user ON extension_events (user_id, organization_id, id);`,
];

export interface NimletRow extends NimletTexts {
  id: string;
  organization_id: string;
  /**
   * Becomes null when the maker's account is deleted, so code that compares it has to expect that.
   */
  maker_id: string | null;
  name: string;
  description: string;
  icon_url: string | null;
  status: NimletStatus;
  /**
   * JSON text; hashOf wants the parsed list, so go through sitesOf first.
   */
  sites: string;
  created_at: string;
  updated_at: string;
}

/**
 * One person's install of a Nimlet in one workspace; the UNIQUE constraint allows no second one.
 */
export interface InstanceRow {
  id: string;
  nimlet_id: string;
  workspace_id: string;
  user_id: string;
  /**
   * 0 or 1, as STRICT tables have no boolean type; installedOf compares with 1.
   */
  pinned: number;
  is_enabled: number;
  variables: string;
  allowed: string;
  /**
   * Compared with the present texts_hash to set is_changed. It also stands in as the hash when a
   * withdrawn Nimlet is shown without its texts, so that this doesn't look like a change.
   */
  accepted_hash: string;
  created_at: string;
}
