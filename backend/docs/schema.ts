/*
 * Defines how documents are stored and how a row is read back. The main table holds a document's
 * settings; its text, tables and pictures lie in tables of their own, which lose their rows with
 * the document by cascade. The row type repeats the main table's columns by hand, so a change of
 * one needs the other.
 */
import type { DocumentStatus } from "#protocol/api/document.ts";
import type { Database } from "../core/database.ts";

/** What the storage calls a document as the owner of files. */
export const FILE_CONTEXT = "document";

/**
 * Deleting an organization deletes its documents too. The index on import_source_key covers only
 * rows that have one and isn't unique, so it doesn't prevent duplicates.
 */
export const DOCUMENT_MIGRATIONS = [
  `CREATE TABLE documents (
    id TEXT PRIMARY KEY,
    organization_id TEXT NOT NULL REFERENCES organizations (id) ON DELETE CASCADE,
    space_id TEXT,
    owner_id TEXT NOT NULL,
    title TEXT NOT NULL,
    icon TEXT NOT NULL DEFAULT '',
    cover_image TEXT NOT NULL DEFAULT '',
    cover_position REAL NOT NULL DEFAULT 50,
    properties TEXT NOT NULL DEFAULT '{}',
    tags TEXT NOT NULL DEFAULT '[]',
    status TEXT NOT NULL DEFAULT 'active',
    preview TEXT NOT NULL DEFAULT '',
    version INTEGER NOT NULL DEFAULT 1,
    is_sealed INTEGER NOT NULL DEFAULT 0,
    import_source_key TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    trashed_at TEXT
  ) STRICT;
  CREATE INDEX documents_by_organization ON documents (organization_id);
  CREATE INDEX documents_by_source ON documents (organization_id, import_source_key)
    WHERE import_source_key IS NOT NULL;

  CREATE TABLE document_contents (
    document_id TEXT PRIMARY KEY REFERENCES documents (id) ON DELETE CASCADE,
    version INTEGER NOT NULL,
    json TEXT NOT NULL,
    plaintext TEXT NOT NULL
  ) STRICT;
  CREATE TABLE document_tables (
    document_id TEXT NOT NULL REFERENCES documents (id) ON DELETE CASCADE,
    table_id TEXT NOT NULL,
    added_by TEXT NOT NULL,
    PRIMARY KEY (document_id, table_id)
  ) STRICT, WITHOUT ROWID;
  CREATE TABLE document_pictures (
    document_id TEXT NOT NULL REFERENCES documents (id) ON DELETE CASCADE,
    file_id TEXT NOT NULL,
    width INTEGER,
    height INTEGER,
    PRIMARY KEY (document_id, file_id)
  ) STRICT, WITHOUT ROWID;`,
];

export interface DocumentRow {
  id: string;
  organization_id: string;
  space_id: string | null;
  owner_id: string;
  title: string;
  icon: string;
  cover_image: string;
  /**
   * A percentage from the top for placing the cover picture; the default of 50 centres it.
   */
  cover_position: number;
  /**
   * JSON as text, like the tags below; the defaults are an empty object and an empty list.
   */
  properties: string;
  tags: string;
  status: DocumentStatus;
  /** The first words. */
  preview: string;
  /**
   * Whoever is told a version seals it: the next edit makes it one higher, further ones don't. So a version finds every
   * edit that came after it, without counting letters.
   */
  version: number;
  /**
   * A number used as a flag, 0 by default, since SQLite's strict tables have no boolean type.
   */
  is_sealed: number;
  import_source_key: string | null;
  created_at: string;
  updated_at: string;
  trashed_at: string | null;
}

/**
 * Doesn't filter by status, so trashed documents are found too; callers have to handle a missing
 * row.
 */
export const findDocument = (db: Database, id: string) =>
  db.get<DocumentRow>`SELECT * FROM documents WHERE id = ${id}`;
