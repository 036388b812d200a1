import type { SlidePreset } from "#protocol/slides/model.ts";
import type { Database } from "../core/database.ts";

/** What the storage calls a deck as the owner of files. */
export const FILE_CONTEXT = "slide";

export const SLIDE_MIGRATIONS = [
  `CREATE TABLE slide_projects (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    space_id TEXT,
    owner_id TEXT NOT NULL,
    name TEXT NOT NULL,
    preset TEXT NOT NULL,
    canvas_width REAL NOT NULL,
    canvas_height REAL NOT NULL,
    theme TEXT NOT NULL,
    fonts TEXT NOT NULL DEFAULT '{}',
    status TEXT NOT NULL DEFAULT 'active',
    preview TEXT NOT NULL DEFAULT '',
    picture TEXT NOT NULL DEFAULT '',
    version INTEGER NOT NULL DEFAULT 1,
    is_sealed INTEGER NOT NULL DEFAULT 0,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    trashed_at TEXT
  ) STRICT;
  CREATE INDEX slide_projects_by_organization ON slide_projects (organization_id);

  CREATE TABLE slide_pages (
    project_id TEXT NOT NULL REFERENCES slide_projects (id) ON DELETE CASCADE,
    page_id TEXT NOT NULL,
    place INTEGER NOT NULL,
    record TEXT NOT NULL,
    plaintext TEXT NOT NULL,
    PRIMARY KEY (project_id, page_id)
  ) STRICT, WITHOUT ROWID;`,

  // which of them say what their pages were, and since when
  `ALTER TABLE slide_pages ADD COLUMN is_behind INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE slide_projects ADD COLUMN stored_version INTEGER NOT NULL DEFAULT 0;`,

  // files of other programs that somebody looks at: the storage has their pictures for a day
  `CREATE TABLE slide_previews (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    created_at TEXT NOT NULL
  ) STRICT;
  CREATE INDEX slide_previews_by_user ON slide_previews (user_id);`,
];

export interface SlideProjectRow {
  id: string;
  organization_id: string;
  space_id: string | null;
  owner_id: string;
  name: string;
  preset: SlidePreset;
  canvas_width: number;
  canvas_height: number;
  theme: string;
  /** The deck's fonts, as `fonts` of its shared document. */
  fonts: string;
  status: "active" | "archived";
  /** The first words. */
  preview: string;
  /** The file that shows the deck's first page. */
  picture: string;
  /** Whoever is told a version seals it: the next edit makes it one higher, further ones don't. */
  version: number;
  is_sealed: number;
  /** The version of the pages in `slide_pages`. */
  stored_version: number;
  created_at: string;
  updated_at: string;
  trashed_at: string | null;
}

export const findProject = (db: Database, id: string) =>
  db.get<SlideProjectRow>`SELECT * FROM slide_projects WHERE id = ${id}`;
