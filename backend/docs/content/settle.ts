/*
 * Copies the live shared document into rows that can be read without it: JSON and plain text in
 * `document_contents`, a preview in `documents`. `readContent` calls `settle` first, and `settle`
 * rebuilds the rows when the stored version differs from the document's. Its database writes share
 * one transaction; the save event waits for the commit.
 */
import { DOCUMENT_EVENT, type DocumentSavePayload, documentTopic } from "#protocol/api/document.ts";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentToPlaintext } from "#protocol/docs/plaintext.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { findDocument } from "../schema.ts";
import { nameOf, readBody } from "./body.ts";
import { forgetTables } from "./embedded.ts";
import type { DocumentWrite } from "./writeBlocks.ts";

const PREVIEW_LENGTH = 300;

export interface StoredContent {
  version: number;
  json: DocumentNode;
  plaintext: string;
}

interface ContentRow {
  version: number;
  json: string;
  plaintext: string;
}

/** The text as it is now, and the version that says so. */
export function readContent(backend: Backend, documentId: string): StoredContent {
  settle(backend, documentId);
  const row = backend.db.get<ContentRow>`SELECT * FROM document_contents WHERE document_id = ${documentId}`;
  if (!row) throw failure("NOT_FOUND");
  return { ...row, json: JSON.parse(row.json) as DocumentNode };
}

/**
 * Brings what lists, search and agents read up to date with the shared document, and tells the windows. Nothing
 * happens when nobody has edited since: storing the text seals its version.
 */
export function settle(backend: Backend, documentId: string, write?: DocumentWrite) {
  const { db, events, collaboration, resources, search } = backend;
  const document = findDocument(db, documentId);
  // A missing document ends here silently, and `readContent` then finds no row. With no row stored
  // yet, the version is undefined, which differs from a number, so the text is built.
  if (!document || storedVersion(backend, documentId) === document.version) return;
  const json = collaboration.documents("docs").read(nameOf(document), readBody);
  const plaintext = documentToPlaintext(json);

  db.transaction(() => {
    db.run`INSERT OR REPLACE INTO document_contents (document_id, version, json, plaintext)
      VALUES (${documentId}, ${document.version}, ${JSON.stringify(json)}, ${plaintext})`;
    // The slice counts UTF-16 units and may cut a surrogate pair in two; `toWellFormed` replaces
    // the lone half.
    db.run`UPDATE documents SET is_sealed = 1, preview = ${plaintext.slice(0, PREVIEW_LENGTH).toWellFormed()}
      WHERE id = ${documentId}`;
    forgetTables(db, documentId, json);
    // Without a `write`, the document's owner counts as the one who changed it, and no run is
    // named.
    resources.changed("kivdoc", documentId, {
      by: write?.who.userId ?? document.owner_id,
      run: write?.who.run,
      change: "updated",
    });
    search.changed("resource", `kivdoc/${documentId}`);
  });

  const payload: DocumentSavePayload = {
    latest_version: document.version,
    updated_at: document.updated_at,
    metadata: write ? { remote_apply_version: document.version } : {},
  };
  // Windows that fetch on this event must find the new version, so it goes out after the commit.
  db.afterCommit(() =>
    events.publish({
      type: DOCUMENT_EVENT.SAVE,
      payload,
      audience: { topic: documentTopic(documentId) },
      organizationId: document.organization_id,
    }),
  );
}

const storedVersion = ({ db }: Pick<Backend, "db">, documentId: string) =>
  db.get<{ version: number }>`SELECT version FROM document_contents WHERE document_id = ${documentId}`
    ?.version;
