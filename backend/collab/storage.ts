import { mergeUpdates } from "yjs";
import type { CollabKind } from "#protocol/collab.ts";
import type { Database } from "../core/database.ts";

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
      db.run`INSERT INTO collab_edits (kind, name, edit) VALUES (${kind}, ${name}, ${edit})`;
    },

    /** Puts one state in the place of everything stored so far. */
    replace(name: string, state: Uint8Array) {
      db.transaction(() => {
        db.run`INSERT OR REPLACE INTO collab_documents (kind, name, state) VALUES (${kind}, ${name}, ${state})`;
        db.run`DELETE FROM collab_edits WHERE kind = ${kind} AND name = ${name}`;
      });
    },
  };
}

export type DocumentStorage = ReturnType<typeof createDocumentStorage>;
