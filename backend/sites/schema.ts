export const SITE_MIGRATIONS = [
  `CREATE TABLE sites (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    space_id TEXT NOT NULL,
    owner_id TEXT NOT NULL,
    name TEXT NOT NULL,
    folder TEXT NOT NULL,
    link TEXT NOT NULL UNIQUE,
    password_hash TEXT,
    is_archived INTEGER NOT NULL DEFAULT 0,
    publication TEXT,
    published_at TEXT,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX sites_by_space ON sites (space_id, created_at);
  CREATE TABLE site_files (
    site_id TEXT NOT NULL REFERENCES sites (id) ON DELETE CASCADE,
    path TEXT NOT NULL,
    file_id TEXT NOT NULL,
    PRIMARY KEY (site_id, path)
  ) STRICT, WITHOUT ROWID;`,
];

export interface SiteRow {
  id: string;
  organization_id: string;
  space_id: string;
  owner_id: string;
  name: string;
  folder: string;
  /** The end of the site's address: nobody guesses it. */
  link: string;
  password_hash: string | null;
  is_archived: number;
  /** The published copy to which the stored files belong; each copy has its own. */
  publication: string | null;
  published_at: string | null;
  created_at: string;
}

/** The context of a site's stored files; its id is the publication's. */
export const FILE_CONTEXT = "site";
