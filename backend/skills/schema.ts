import type { SkillFile, SkillPackage, SkillVisibility } from "#protocol/api/skills.ts";
import type { SkillDescription } from "#protocol/skills/describe.ts";

/** What the storage calls the owner of skills' files: each skill has its own. */
export const FILE_CONTEXT = "skill";

export const SKILL_MIGRATIONS = [
  `CREATE TABLE skills (
    id TEXT PRIMARY KEY,
    skill_key TEXT NOT NULL UNIQUE,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    slug TEXT NOT NULL,
    category TEXT,
    visibility TEXT NOT NULL DEFAULT 'private',
    description TEXT NOT NULL,
    quick_use TEXT,
    import_source_url TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    UNIQUE (organization_id, user_id, slug)
  ) STRICT;
  CREATE TABLE skill_versions (
    skill_id TEXT NOT NULL REFERENCES skills (id) ON DELETE CASCADE,
    seq INTEGER NOT NULL,
    label TEXT NOT NULL,
    note TEXT NOT NULL,
    visibility TEXT NOT NULL,
    is_draft INTEGER NOT NULL,
    files TEXT NOT NULL,
    bundle_sha256 TEXT NOT NULL,
    doc_content TEXT NOT NULL,
    published_at TEXT NOT NULL,
    PRIMARY KEY (skill_id, seq)
  ) STRICT;
  CREATE TABLE skill_settings (
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    skill_key TEXT NOT NULL,
    enabled INTEGER,
    acquired INTEGER NOT NULL DEFAULT 0,
    version_seq INTEGER,
    content_hash TEXT,
    credential_id TEXT,
    values_id TEXT,
    PRIMARY KEY (user_id, organization_id, skill_key)
  ) STRICT;
  CREATE TABLE agent_skills (
    agent_id TEXT NOT NULL REFERENCES agents (id) ON DELETE CASCADE,
    skill_key TEXT NOT NULL,
    user_id TEXT NOT NULL,
    state TEXT NOT NULL CHECK (state IN ('on', 'off', 'gone')),
    PRIMARY KEY (agent_id, skill_key, user_id)
  ) STRICT;`,
  `ALTER TABLE skill_versions ADD COLUMN is_copy INTEGER NOT NULL DEFAULT 0;`,
];

export interface SkillRow {
  id: string;
  skill_key: string;
  organization_id: string;
  user_id: string;
  slug: string;
  category: string | null;
  visibility: SkillVisibility;
  /** What SKILL.md says of the skill, as JSON. */
  description: string;
  quick_use: string | null;
  import_source_url: string | null;
  created_at: string;
  updated_at: string;
}

export interface VersionRow {
  skill_id: string;
  seq: number;
  label: string;
  note: string;
  /** Who could see the skill when the version was published: what was private then stays so. */
  visibility: SkillVisibility;
  is_draft: number;
  /** Whether the version is a copy of another skill of its author, who wrote nothing in it. */
  is_copy: number;
  files: string;
  bundle_sha256: string;
  doc_content: string;
  published_at: string;
}

/** A person's word on a skill, from wherever it comes. */
export interface SettingsRow {
  skill_key: string;
  /** Whether the person has the skill on; null when they have said nothing. */
  enabled: number | null;
  acquired: number;
  /** The version that they use. */
  version_seq: number | null;
  /** A mark of the text that the person has switched on, for a skill of a working folder. */
  content_hash: string | null;
  credential_id: string | null;
  /** The entry of the vault with the values that they have typed. */
  values_id: string | null;
}

export type StoredFile = Omit<SkillPackage["files"][number], "download_url"> & { file_id: string };
export type StoredDescription = SkillDescription;
export type GivenFiles = readonly SkillFile[];
