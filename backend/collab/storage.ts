import { type Doc, applyUpdate } from "yjs";
import type { CollabKind } from "#protocol/collab.ts";
import type { Database } from "../core/database.ts";
import { organizationOf } from "./rights.ts";

const ORGANIZATION_ID = `organization_id TEXT REFERENCES organizations (id) ON DELETE CASCADE
  AS (CASE WHEN name GLOB 'org/[^/]*/?*' THEN substr(name, 5, instr(substr(name, 5), '/') - 1) END)`;

export const COLLAB_MIGRATIONS = [
  `CREATE TABLE collab_documents (
    kind TEXT NOT NULL,
    name TEXT NOT NULL,
    state BLOB NOT NULL,
    PRIMARY KEY (kind, name)
  ) STRICT;
  CREATE TABLE collab_edits (
    id INTEGER PRIMARY KEY,
    kind TEXT NOT NULL,
    name TEXT NOT NULL,
    edit BLOB NOT NULL
  ) STRICT;
  CREATE INDEX collab_edits_by_document ON collab_edits (kind, name);`,
  // documents named "org/<organization id>/…" go with their organisation
  `ALTER TABLE collab_documents ADD COLUMN ${ORGANIZATION_ID};
  ALTER TABLE collab_edits ADD COLUMN ${ORGANIZATION_ID};
  DELETE FROM collab_documents WHERE organization_id NOT IN (SELECT id FROM organizations);
  DELETE FROM collab_edits WHERE organization_id NOT IN (SELECT id FROM organizations);
  CREATE INDEX collab_documents_by_organization ON collab_documents (organization_id);
  CREATE INDEX collab_edits_by_organization ON collab_edits (organization_id);`,
];

/** The documents of one kind: a state for each, and the edits that came after it. */
export function createDocumentStorage(db: Database, kind: CollabKind) {
  return {
    /** Puts into this document what is stored under the name. */
    load(name: string, document: Doc) {
      const pieces = db.all<{ piece: Uint8Array }>`
        SELECT state AS piece, 0 AS id FROM collab_documents WHERE kind = ${kind} AND name = ${name}
        UNION ALL SELECT edit, id FROM collab_edits WHERE kind = ${kind} AND name = ${name} ORDER BY id`;
      // merging thousands of edits beforehand takes longer than all the rest
      document.transact(() => pieces.forEach(({ piece }) => applyUpdate(document, piece)));
    },

    /** The size of a document's last whole state, in bytes. */
    sizeOf(name: string): number {
      const row = db.get<{ size: number }>`SELECT length(state) AS size FROM collab_documents
        WHERE kind = ${kind} AND name = ${name}`;
      return row?.size ?? 0;
    },

    editsOf: (name: string) =>
      db.get<{ count: number; size: number }>`SELECT count(*) AS count, coalesce(sum(length(edit)), 0) AS size
        FROM collab_edits WHERE kind = ${kind} AND name = ${name}`!,

    /** What happens `alongside` is stored with the edit or not at all. */
    append(name: string, edit: Uint8Array, alongside: () => void) {
      if (hasLostOrganization(name)) return;
      db.transaction(() => {
        db.run`INSERT INTO collab_edits (kind, name, edit) VALUES (${kind}, ${name}, ${edit})`;
        alongside();
      });
    },

    /** Puts one state in the place of everything stored so far. */
    replace(name: string, state: Uint8Array, alongside: () => void) {
      if (hasLostOrganization(name)) return;
      db.transaction(() => {
        db.run`INSERT OR REPLACE INTO collab_documents (kind, name, state) VALUES (${kind}, ${name}, ${state})`;
        db.run`DELETE FROM collab_edits WHERE kind = ${kind} AND name = ${name}`;
        alongside();
      });
    },

    remove(name: string) {
      db.run`DELETE FROM collab_documents WHERE kind = ${kind} AND name = ${name}`;
      db.run`DELETE FROM collab_edits WHERE kind = ${kind} AND name = ${name}`;
    },
  };

  /** Such a document may still be open for a moment: what is written then is no longer kept. */
  function hasLostOrganization(name: string): boolean {
    const id = organizationOf(name);
    return id !== undefined && !db.get`SELECT 1 FROM organizations WHERE id = ${id}`;
  }
}

export type DocumentStorage = ReturnType<typeof createDocumentStorage>;
