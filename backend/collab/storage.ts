import { mergeUpdates } from "yjs";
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
    load(name: string): Uint8Array | undefined {
      const state = db.all<{ state: Uint8Array }>`SELECT state FROM collab_documents
        WHERE kind = ${kind} AND name = ${name}`.map((row) => row.state);
      const edits = db.all<{ edit: Uint8Array }>`SELECT edit FROM collab_edits
        WHERE kind = ${kind} AND name = ${name} ORDER BY id`.map((row) => row.edit);
      const pieces = [...state, ...edits];
      return pieces.length > 0 ? mergeUpdates(pieces) : undefined;
    },

    /** Of the state alone, in bytes. */
    sizeOf(name: string): number {
      const row = db.get<{ size: number }>`SELECT length(state) AS size FROM collab_documents
        WHERE kind = ${kind} AND name = ${name}`;
      return row?.size ?? 0;
    },

    append(name: string, edit: Uint8Array) {
      if (hasLostOrganization(name)) return;
      db.run`INSERT INTO collab_edits (kind, name, edit) VALUES (${kind}, ${name}, ${edit})`;
    },

    /** Puts one state in the place of everything stored so far. */
    replace(name: string, state: Uint8Array) {
      if (hasLostOrganization(name)) return;
      db.transaction(() => {
        db.run`INSERT OR REPLACE INTO collab_documents (kind, name, state) VALUES (${kind}, ${name}, ${state})`;
        db.run`DELETE FROM collab_edits WHERE kind = ${kind} AND name = ${name}`;
      });
    },
  };

  /** Such a document may still be open for a moment: what is written then is no longer kept. */
  function hasLostOrganization(name: string): boolean {
    const id = organizationOf(name);
    return id !== undefined && !db.get`SELECT 1 FROM organizations WHERE id = ${id}`;
  }
}

export type DocumentStorage = ReturnType<typeof createDocumentStorage>;
